import { BACKGROUND_CONTEXT } from '@earendil-works/chord/context'
import type { Message } from '@earendil-works/pi-ai'
import type {
  Conversation,
  ConversationId,
  ConversationQuery,
  Cursor,
  EntryId,
  EntryRecord,
  Harness,
  InboxItem,
  LiveState,
  Page,
  Tx,
} from '@earendil-works/pi-durable'
import { textOf } from '#agent-core/message-text'
import type { AgentInputData } from '#contracts/agent/chat-message'

/** Nothing that was asked of a store is cancelled because the one who asked has left. */
export const background = BACKGROUND_CONTEXT

/** An input that waits in a conversation's inbox; the other items are entries that wait to be written. */
export type InboxInput = Exclude<InboxItem, { mode: 'write' }>

export const inputsIn = (inbox?: { readonly items: readonly unknown[] }) =>
  ((inbox?.items ?? []) as InboxItem[]).filter(item => item.mode !== 'write')

export const inputData = (item: InboxInput) => item.entry?.data as AgentInputData | undefined

/** What the user wrote, else what the model would read. */
export const inputText = (item: InboxInput) => inputData(item)?.content ?? textOf(item.content, '\n')

/** Instructions aren't part of what was said. */
export const isSpoken = ({ role }: Message) =>
  role === 'user' || role === 'assistant' || role === 'toolResult'

export const isBusy = (live?: LiveState) => Boolean(live?.run || live?.compactions?.length)

/** The call of `askUser` that waits for its answer. */
export const openQuestion = (live?: LiveState) =>
  live?.tools?.findLast(({ name, status }) => name === 'askUser' && status !== 'done')

export async function allPages<Item>(read: (cursor?: Cursor) => Promise<Page<Item, Cursor>>) {
  const items: Item[] = []
  let cursor: Cursor | undefined
  do {
    const page = await read(cursor)
    items.push(...page.items)
    cursor = page.next
  } while (cursor)
  return items
}

/** A conversation's log, oldest first: what came after `after`, up to `last`. */
export const readEntries = (
  conversation: Conversation,
  { after = 0, last }: { after?: number; last?: EntryId } = {},
) =>
  allPages(cursor =>
    conversation.entries(
      { minEntryId: (after + 1) as EntryId, maxEntryId: last, order: 'ascending' },
      500,
      cursor,
      background,
    ),
  )

/** A context's entries without those that an edit of the history has taken out of it. */
export function keptEntries(entries: readonly EntryRecord[]) {
  const omitted = new Set(entries.flatMap(({ edits = [] }) => edits.map(({ target }) => target)))
  return entries.filter(({ id }) => !omitted.has(id))
}

export async function conversationIds(tx: Tx, query: ConversationQuery = {}) {
  const records = await allPages(cursor =>
    tx.scanConversations({ ...query, order: 'ascending' }, 200, cursor),
  )
  return records.map(({ id }) => id)
}

export async function newestTask(harness: Harness, conversationId: ConversationId, kind?: string) {
  const query = { conversationId, kind, order: 'descending' } as const
  return (await harness.commit(tx => tx.scanTasks(query, 1), background)).items[0]
}

/** 0 for an empty log. */
export const newestEntryId = async (harness: Harness, id: ConversationId) =>
  (await harness.commit(tx => tx.latestEntryId(id), background)) ?? 0
