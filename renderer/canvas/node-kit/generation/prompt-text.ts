// i18n-ignore-file: models read it
import { documentText } from '#creative-core/document-text'
import type { TargetInputValue } from '#renderer/canvas/core/ports/data-flow'

/** The prompt as it is sent: the node's own, then the texts that are connected, under the numbers of their markers. */
export const promptWithTexts = (prompt: string, references: readonly TargetInputValue[]) =>
  [
    prompt.trim(),
    ...references.map(({ value }, index) =>
      typeof value === 'string' && value.trim() ? `参考 ${index + 1}：\n${documentText(value).trim()}` : '',
    ),
  ]
    .filter(Boolean)
    .join('\n\n')
