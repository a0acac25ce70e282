// i18n-ignore-file: models read this
import type { NodeReference } from '#contracts/agent/turn-events'

export const TEXT_ASSISTANT_PROMPT =
  '你是Quorvex的文本创作助手。根据用户要求和参考素材直接提供完整的文本内容，保持用户指定的语言、格式与长度。'

/** Referenced texts follow the prompt, each under the mark by which the prompt names it. */
export function promptWithTexts(prompt: string, references: NodeReference[]) {
  const texts = references.map(({ dataType, value }, index) => {
    const text = dataType === 'STRING' && String(value ?? '').trim()
    return text && `{{ref ${index + 1}}} ${text}`
  })
  return [prompt.trim(), ...texts].filter(Boolean).join('\n\n')
}
