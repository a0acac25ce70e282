// i18n-ignore-file: models read this
import { ASK_USER_FIELD_TYPES, FIELD_ID_PATTERN, type UnansweredQuestion } from '#contracts/agent/question'
import type { AgentToolDefinition } from '#contracts/agent/tool-definition'

/**
 * The minimum length refuses an empty string. Callers that need a description spread the result
 * and add it, so each use gets an object of its own.
 */
const text = (maxLength: number) => ({ type: 'string', minLength: 1, maxLength })
/**
 * Choices must differ from one another and hold 1 to 300 characters each. The limit is 8 for a
 * single question and 20 for a field of a form. No minimum is set, so an empty list fits the
 * schema.
 */
const options = (maxItems: number) => ({ type: 'array', items: text(300), maxItems, uniqueItems: true })

/** Each kind of conversation waits for the answer in its own way. */
export const ASK_USER_TOOL: AgentToolDefinition = {
  name: 'askUser',
  description:
    '向用户提问。只在缺少任何工具都无法取得、且会影响目标的关键信息，或必须由用户本人做选择时调用；常规步骤和可撤销的细节自行处理，不要先发问卷。单选用 options，多个问题用 fields。用户跳过时返回 skipped:true；用户长时间没有回复时返回 unanswered:true，此时不要替用户做决定，简短说明你在等什么，然后结束本轮。',
  parameters: {
    type: 'object',
    properties: {
      title: { ...text(100), description: '提问卡片的标题，如「选择画面风格」' },
      question: text(4000),
      options: { ...options(8), description: '单选题选项；用户也可以自行填写' },
      fields: {
        type: 'array',
        maxItems: 12,
        description: '多个问题时使用；每项是一个表单项',
        items: {
          type: 'object',
          properties: {
            id: { type: 'string', pattern: FIELD_ID_PATTERN.source },
            label: text(200),
            type: { type: 'string', enum: [...ASK_USER_FIELD_TYPES] },
            options: options(20),
            placeholder: { type: 'string', maxLength: 300 },
            required: { type: 'boolean' },
          },
          required: ['id', 'label', 'type'],
          additionalProperties: false,
        },
      },
    },
    required: ['title', 'question'],
    additionalProperties: false,
  },
}

export function unansweredQuestion(waitedMs: number): UnansweredQuestion {
  // Rounded to the nearest minute but never below 1, so that the note cannot speak of 0 minutes:
  // 20,000 ms gives 1, and 90,000 ms gives 2. The field and the note share this number and so
  // agree.
  const waitedMinutes = Math.max(1, Math.round(waitedMs / 60_000))
  return {
    unanswered: true,
    waitedMinutes,
    note: `用户 ${waitedMinutes} 分钟内没有回复这张提问卡片。不要替用户做决定，也不要继续依赖这个回答的步骤；用一两句话说明你在等什么，然后结束本轮。用户之后发来的消息就是回答。`,
  }
}
