import type { Message } from '@earendil-works/pi-ai'
import type { EntryRecord } from '@earendil-works/pi-durable'
import { isSpoken, keptEntries } from './reading.ts'

/**
 * What a model reads, with the words of replies that were stopped or broke off. The library leaves those out, but the
 * chat shows them, and "go on" means from there. An attempt that was repeated has no user's message after it.
 */
export function withBrokenReplies(messages: readonly Message[], entries: readonly EntryRecord[]): Message[] {
  const said = keptEntries(entries)
    .flatMap(({ model = [] }) => model)
    .filter(({ role }) => role !== 'system')
  const broken = new Map<number, Message>()
  for (const [index, { role, timestamp }] of said.entries()) {
    const reply = role === 'user' && said[index - 1] && wordsOf(said[index - 1]!)
    if (reply) broken.set(timestamp, reply)
  }
  return messages.flatMap(message => {
    const reply = message.role === 'user' && broken.get(message.timestamp)
    if (!reply) return message
    broken.delete(message.timestamp)
    return [reply, message]
  })
}

/** What somebody else's model has to know to go on from here: the last reply, too, if it was stopped. */
export function saidSoFar(messages: readonly Message[], entries: readonly EntryRecord[]): Message[] {
  const last = keptEntries(entries)
    .flatMap(({ model = [] }) => model)
    .findLast(isSpoken)
  const broken = last && wordsOf(last)
  return [...withBrokenReplies(messages, entries).filter(isSpoken), ...(broken ? [broken] : [])]
}

/** Its thoughts and calls would be valid only if they were whole. */
function wordsOf(said: Message): Message | undefined {
  if (said.role !== 'assistant' || (said.stopReason !== 'aborted' && said.stopReason !== 'error')) return
  const content = said.content.flatMap(part =>
    part.type === 'text' && part.text.trim() ? { type: part.type, text: part.text } : [],
  )
  return content.length ? { ...said, content, stopReason: 'stop' } : undefined
}
