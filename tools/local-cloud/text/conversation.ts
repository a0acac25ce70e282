// i18n-ignore-file

/** What was said, as all three protocols mean it. */
export type Turn = { who: 'user' | 'model' | 'tool'; text: string; pictures?: number }

type Content = string | { type?: string; text?: string }[] | null | undefined
type Item = { role?: string; type?: string; content?: Content; output?: Content }

/** Reads the messages of a chat, or the items of a response; what is neither (such as reasoning) is the model's. */
export function readTurns(items: unknown): Turn[] {
  if (typeof items === 'string') return [{ who: 'user', text: items }]
  if (!Array.isArray(items)) return []
  return (items as Item[]).flatMap((item): Turn | [] => {
    if (item.role === 'system' || item.role === 'developer') return []
    if (item.role === 'user') {
      const text = textOf(item.content)
      return FROM_SUB_AGENT.test(text) ? [] : { who: 'user', text, pictures: picturesIn(item.content) }
    }
    if (item.role === 'tool' || item.role === 'toolResult') return { who: 'tool', text: textOf(item.content) }
    if (item.type?.endsWith('_output')) return { who: 'tool', text: textOf(item.output) }
    return { who: 'model', text: textOf(item.content) }
  })
}

/** A sub-agent's report or update comes in the user's role, but asks for nothing. */
const FROM_SUB_AGENT = /^(子任务上报（|子 Agent 的后续任务更新（)/

/** What a chat says before its first message. */
export const readInstructions = (items: unknown[]) =>
  (items as Item[])
    .flatMap(({ role, content }) => (role === 'system' || role === 'developer' ? textOf(content) : []))
    .join('\n')

const picturesIn = (content: Content) =>
  Array.isArray(content) ? content.filter(({ type }) => type?.includes('image')).length : 0

const textOf = (content: Content): string =>
  typeof content === 'string' ? content : (content ?? []).flatMap(part => part.text ?? []).join('\n')
