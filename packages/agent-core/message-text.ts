/** The texts of a model message's content. */
export function textOf(content: string | readonly { type: string; text?: string }[] = '', between = '\n\n') {
  if (typeof content === 'string') return content
  return content.flatMap(part => (part.type === 'text' ? (part.text ?? '') : [])).join(between)
}
