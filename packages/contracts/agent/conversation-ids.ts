import { failure } from '#contracts/errors'

/** The project folder that holds one file for each conversation. */
export const CONVERSATION_FOLDER = 'agent'

/** The stored name of a conversation until its first message names it; worded where it is shown. */
export const NEW_CONVERSATION_NAME = '新对话'

export const isConversationPath = (path: string) => /^agent\/[\w-]{6,80}\.json$/.test(path)

/** The conversation file that a request names. */
export function agentConversationPath(given: unknown) {
  const path = String(given ?? '').trim()
  if (!isConversationPath(path)) throw failure('对话文件无效')
  return path
}

export const newConversationPath = () => `${CONVERSATION_FOLDER}/${crypto.randomUUID()}.json`

/** The form of the ids that the page makes for its inputs and observers. */
export const isUuidShaped = (id: unknown): id is string =>
  typeof id === 'string' && /^[\da-f-]{36}$/i.test(id)

export function positiveId(given: unknown) {
  const id = typeof given === 'string' || typeof given === 'number' ? Number(given) : NaN
  if (!Number.isSafeInteger(id) || id < 1) throw failure('编号无效')
  return id
}

/** A fork shares entry numbers with its source; the timeline tells whose message is meant. */
export type EntryPlace = { timelineId: string; entryId: number; index: number }

export const entryId = (timelineId: string | undefined, entry: number) =>
  timelineId ? `e:${timelineId}:${entry}` : `e:${entry}`

/** The id of the model message at `index` of a log entry. */
export const entryMessageId = (timelineId: string | undefined, entry: number, index: number) =>
  `${entryId(timelineId, entry)}:${index}`

export function parseEntryMessageId(id: string): EntryPlace | undefined {
  const match = /^e:(?:([^:]+):)?(\d+):(\d+)$/.exec(id)
  return match
    ? { timelineId: match[1] ?? '', entryId: Number(match[2]), index: Number(match[3]) }
    : undefined
}

/** The id under which a durable conversation expects the answer to a question. */
export const questionCallId = (conversationId: number, taskId: number) => `q:${conversationId}:${taskId}`

export function parseQuestionCallId(id: unknown) {
  const match = /^q:([1-9]\d*):([1-9]\d*)$/.exec(String(id))
  return match ? { conversationId: Number(match[1]), taskId: Number(match[2]) } : undefined
}
