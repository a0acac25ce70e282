/** What was said, as all three protocols mean it. */
export type Turn = { who: 'user' | 'model' | 'tool'; text: string }

type Content = string | { text?: string }[] | null | undefined
type Item = { role?: string; type?: string; content?: Content; output?: Content }

/** Reads the messages of a chat, or the items of a response; what is neither (such as reasoning) is the model's. */
export function readTurns(items: unknown): Turn[] {
  if (typeof items === 'string') return [{ who: 'user', text: items }]
  if (!Array.isArray(items)) return []
  return (items as Item[]).flatMap((item): Turn | [] => {
    if (item.role === 'system' || item.role === 'developer') return []
    if (item.role === 'user') return { who: 'user', text: textOf(item.content) }
    if (item.role === 'tool' || item.role === 'toolResult') return { who: 'tool', text: textOf(item.content) }
    if (item.type?.endsWith('_output')) return { who: 'tool', text: textOf(item.output) }
    return { who: 'model', text: textOf(item.content) }
  })
}

const textOf = (content: Content): string =>
  typeof content === 'string' ? content : (content ?? []).flatMap(part => part.text ?? []).join('\n')
