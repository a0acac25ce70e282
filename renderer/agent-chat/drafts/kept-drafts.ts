import { effectScope, reactive, watch } from 'vue'
import { PAGE_SAVE_MS } from '#contracts/desktop/save-limits'
import { isRecord, parseJson } from '#contracts/json'
import { uploadAttachments } from '#renderer/agent-chat/attachments/upload-attachments'
import { inputTitle } from '#renderer/agent-chat/mentions/mention-texts'
import type { QuestionDraft } from '#renderer/agent-chat/question/question-drafts'
import { createWorkspaceFileClient } from '#renderer/files'
import { forget, onPageSave, recall, recallKeys, remember } from '#renderer/page'
import { currentScopeProject } from '#renderer/scope'
import {
  createDraft,
  createInput,
  withoutFiles,
  type ConversationDraft,
  type Written,
} from './conversation-draft.ts'

// What the user has written belongs to its conversation: it outlasts the chat's components, and the page too.

type KeptDraft = {
  directory: string
  project: string
  file: string
  draft: ConversationDraft
  /** As stored, without the places of its files: that one was uploaded is nothing that the user has written. */
  words?: string
}

const kept = new Set<KeptDraft>()
const PREFIX = 'quorvex.agent-draft.'
const keyOf = ({ directory, file }: Pick<KeptDraft, 'directory' | 'file'>) => `${PREFIX}${directory}#${file}`
/** In place of a file, as long as a conversation is being created while the next one is written. */
const BEGINNING = 'beginning-'

// Files end with the page: before it goes, their projects take them, also those that were left before. A film takes a
// second or two. Nobody should have to wait for a slow disk: what isn't there by then is named later.
onPageSave(async ({ stays }) => {
  if (stays) return
  const signal = AbortSignal.timeout(PAGE_SAVE_MS)
  for (const { directory, project, draft } of kept) {
    const files = createWorkspaceFileClient(directory, project)
    const { editing, rewritten = {}, pendingInputs } = draft
    const unsent = pendingInputs.filter(({ status }) => status === 'failed')
    const setAside = [editing?.original ?? [], ...Object.values(rewritten)].flat()
    for (const message of [draft, ...setAside, ...unsent])
      await uploadAttachments(message, files, signal).catch(() => {}) // nothing else must be held up by it
    // nobody hears of a change within these
    if (editing && draft.editing === editing) draft.editing = { ...editing }
    if (draft.rewritten === rewritten) draft.rewritten = { ...rewritten }
  }
})

const keptDraft = (directory: string, file: string) =>
  [...kept].find(each => each.directory === directory && each.file === file)?.draft

/** Without a file, the draft of the conversation that is yet to begin. */
export function draftOf(directory: string, file = '') {
  const known = keptDraft(directory, file)
  if (known) return known
  const draft = restored(recall(keyOf({ directory, file })), file)
  const entry: KeptDraft = { directory, project: currentScopeProject(), file, draft }
  entry.words = wordsOf(storedForm(draft))
  kept.add(entry)
  if (!file) takeLost(entry)
  // it may be begun by a component, which goes before it does
  effectScope(true).run(() =>
    watch(
      () => storedForm(entry.draft),
      text => store(entry, text),
    ),
  )
  return entry.draft
}

/** What waits to be sent into a conversation, by its first words; empty where nothing does. */
export function unsentTitle(directory: string, file: string) {
  const draft = keptDraft(directory, file) ?? restored(recall(keyOf({ directory, file })))
  const [first = { ...draft, prompt: draft.content }] = draft.pendingInputs
  return inputTitle(first)
}

/** The conversation has its file now. */
export function moveDraft(draft: ConversationDraft, file: string) {
  const entry = [...kept].find(each => each.draft === draft)
  if (!entry || entry.file === file) return
  const written = lastWritten(entry.directory)
  if (written?.file === entry.file) noteWritten(entry.directory, { ...written, file })
  forget(keyOf(entry))
  entry.file = file
  store(entry, storedForm(draft))
}

/** Another conversation is to begin while this one gets its file. */
export function setAside(draft: ConversationDraft) {
  if ([...kept].some(each => each.draft === draft && !each.file))
    moveDraft(draft, BEGINNING + crypto.randomUUID())
}

/** Its conversation could not be created: what was written for it is with the one that is yet to begin. */
export function giveBack(directory: string, draft: ConversationDraft) {
  const entry = [...kept].find(each => each.draft === draft)
  if (!entry?.file.startsWith(BEGINNING)) return
  forgetDraft(directory, entry.file)
  addUnsent(draftOf(directory), draft)
}

/** The page has gone while their conversations were being created. */
function takeLost(entry: KeptDraft) {
  const held = new Set([...kept].map(keyOf))
  const lost = recallKeys(keyOf({ ...entry, file: BEGINNING })).filter(key => !held.has(key))
  for (const key of lost) addUnsent(entry.draft, restored(recall(key)))
  if (lost.length) store(entry, storedForm(entry.draft)) // the page may go again before anything else is written
  lost.forEach(forget)
}

/** As messages that weren't sent: somebody may be writing in the input. */
function addUnsent(
  draft: ConversationDraft,
  { pendingInputs, content, mentions, attachments }: ConversationDraft,
) {
  const written = content.trim() || attachments.length
  const last = written ? [createInput({ prompt: content, mentions, attachments, status: 'failed' })] : []
  draft.pendingInputs = [...draft.pendingInputs, ...pendingInputs, ...last]
}

export function forgetDraft(directory: string, file: string) {
  for (const entry of kept) if (entry.directory === directory && entry.file === file) kept.delete(entry)
  forget(keyOf({ directory, file }))
}

type LastWritten = { file: string; at: string }
const lastWritten = (directory: string) =>
  parseJson(recall(PREFIX + directory) ?? '') as LastWritten | undefined
const noteWritten = (directory: string, written: LastWritten) =>
  remember(PREFIX + directory, JSON.stringify(written))

/** The file of the conversation in which something was written last, if that was after `since`. */
export function lastWrittenIn(directory: string, since = '') {
  const written = lastWritten(directory)
  return written && written.at > since && recall(keyOf({ directory, file: written.file }))
    ? written.file
    : undefined
}

function store(entry: KeptDraft, text: string) {
  if (!kept.has(entry)) return
  const { words, directory, file } = entry
  entry.words = wordsOf(text)
  if (!text) return forget(keyOf(entry))
  remember(keyOf(entry), text)
  if (entry.words !== words) noteWritten(directory, { file, at: new Date().toISOString() })
}

const wordsOf = (stored: string) => stored.replaceAll(/"path":"[^"]*"/g, '')

/** Empty where there is nothing to keep. */
function storedForm(draft: ConversationDraft) {
  const { content, attachments, pendingInputs, editing, rewritten, choice } = draft
  const unsent = pendingInputs
    .filter(({ submissionId, status }) => submissionId === undefined && status !== 'cancelled')
    .map(({ id, prompt, mentions, attachments, mode, resendFrom, resumeInputId, error }) => ({
      ...{ id, prompt, mentions, mode, resendFrom, resumeInputId, error },
      attachments: withoutFiles(attachments),
    }))
  const stored = ({ content, mentions, attachments }: Written) => ({
    ...{ content, mentions },
    attachments: withoutFiles(attachments),
  })
  const written = stored(draft)
  const answers = [...draft.questionDrafts].flatMap(([id, { selected, text, values, callId, ...end }]) => {
    const isOpen = end.answered === undefined && !end.skipped && !end.reply
    const isBegun = selected || text || Object.keys(values).length
    return isOpen && isBegun ? [[id, { selected, text, values, callId }] as const] : []
  })
  const isEmpty =
    !content.trim() && !attachments.length && !unsent.length && !editing && !rewritten && !answers.length
  if (isEmpty) return ''
  const { message, original } = editing ?? {}
  return JSON.stringify({
    ...written,
    choice,
    unsent,
    answers,
    editing: message && {
      message: { id: message.id, entryId: message.entryId, role: message.role, content: '' },
      original: stored(original!),
    },
    rewritten:
      rewritten && Object.fromEntries(Object.entries(rewritten).map(([id, text]) => [id, stored(text)])),
  })
}

function restored(text: string | null, file = '') {
  const stored = parseJson(text ?? '')
  if (!isRecord(stored)) return createDraft()
  const { unsent, answers, ...written } = stored as Partial<ConversationDraft> & {
    unsent: ConversationDraft['pendingInputs']
    answers?: [string, QuestionDraft][]
  }
  const draft = createDraft()
  for (const [id, answer] of answers ?? []) draft.questionDrafts.set(id, reactive(answer))
  return Object.assign(draft, written, {
    // one that was on its way into a conversation may have arrived; sent again, it is the same message
    pendingInputs: unsent.map(input =>
      createInput({
        ...input,
        status: 'failed',
        error: input.error ?? (file ? '消息状态待确认，可重试' : undefined),
      }),
    ),
  })
}
