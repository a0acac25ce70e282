import { effectScope, reactive, watch } from 'vue'
import { PAGE_SAVE_MS } from '#contracts/desktop/save-limits'
import { isRecord, parseJson } from '#contracts/json'
import { uploadAttachments } from '#renderer/agent-chat/attachments/upload-attachments'
import type { QuestionDraft } from '#renderer/agent-chat/question/question-drafts'
import { createWorkspaceFileClient } from '#renderer/files'
import { forget, onPageSave, recall, remember } from '#renderer/page'
import { currentScopeProject } from '#renderer/scope'
import { createDraft, createInput, withoutFiles, type ConversationDraft } from './conversation-draft.ts'

// What the user has written belongs to its conversation: it outlasts the chat's components, and the page too.

type KeptDraft = { directory: string; project: string; file: string; draft: ConversationDraft }

const kept = new Set<KeptDraft>()
const PREFIX = 'quorvex.agent-draft.'
const keyOf = ({ directory, file }: Pick<KeptDraft, 'directory' | 'file'>) => `${PREFIX}${directory}#${file}`

// Files end with the page: before it goes, their projects take them, also those that were left before. A film takes a
// second or two. Nobody should have to wait for a slow disk: what isn't there by then is named later.
onPageSave(async ({ stays }) => {
  if (stays) return
  const signal = AbortSignal.timeout(PAGE_SAVE_MS)
  for (const { directory, project, draft } of kept) {
    const files = createWorkspaceFileClient(directory, project)
    for (const message of [draft, ...draft.pendingInputs.filter(({ status }) => status === 'failed')])
      await uploadAttachments(message, files, signal).catch(() => {}) // nothing else must be held up by it
  }
})

/** Without a file, the draft of the conversation that is yet to begin. */
export function draftOf(directory: string, file = '') {
  const known = [...kept].find(each => each.directory === directory && each.file === file)
  if (known) return known.draft
  const draft = restored(recall(keyOf({ directory, file })))
  const entry = { directory, project: currentScopeProject(), file, draft }
  kept.add(entry)
  // it may be begun by a component, which goes before it does
  effectScope(true).run(() =>
    watch(
      () => storedForm(entry.draft),
      text => store(entry, text),
    ),
  )
  return entry.draft
}

/** The conversation has its file now, or another one is to begin while this one gets its own. */
export function moveDraft(draft: ConversationDraft, file: string) {
  const entry = [...kept].find(each => each.draft === draft)
  if (!entry || entry.file === file) return
  forget(keyOf(entry))
  entry.file = file
  store(entry, storedForm(draft))
}

export function forgetDraft(directory: string, file: string) {
  for (const entry of kept) if (entry.directory === directory && entry.file === file) kept.delete(entry)
  forget(keyOf({ directory, file }))
}

/** The file of the conversation in which something was written last, if that was after `since`. */
export function lastWrittenIn(directory: string, since = '') {
  const written = parseJson(recall(PREFIX + directory) ?? '') as { file: string; at: string } | undefined
  return written && written.at > since && recall(keyOf({ directory, file: written.file }))
    ? written.file
    : undefined
}

function store(entry: KeptDraft, text: string) {
  if (!kept.has(entry)) return
  if (!text) return forget(keyOf(entry))
  remember(keyOf(entry), text)
  const { directory, file } = entry
  remember(PREFIX + directory, JSON.stringify({ file, at: new Date().toISOString() }))
}

/** Empty where there is nothing to keep. */
function storedForm(draft: ConversationDraft) {
  const { content, mentions, attachments, pendingInputs, editing, choice } = draft
  const unsent = pendingInputs
    .filter(({ submissionId, status }) => submissionId === undefined && status !== 'cancelled')
    .map(({ id, prompt, mentions, attachments, mode, resendFrom, resumeInputId, error }) => ({
      ...{ id, prompt, mentions, mode, resendFrom, resumeInputId, error },
      attachments: withoutFiles(attachments),
    }))
  const written = { content, mentions, attachments: withoutFiles(attachments) }
  const answers = [...draft.questionDrafts].flatMap(([id, { selected, text, values, callId, ...end }]) => {
    const isOpen = end.answered === undefined && !end.skipped && !end.reply
    const isBegun = selected || text || Object.keys(values).length
    return isOpen && isBegun ? [[id, { selected, text, values, callId }] as const] : []
  })
  const isEmpty =
    !content.trim() && !written.attachments.length && !unsent.length && !editing && !answers.length
  if (isEmpty) return ''
  const { message, original } = editing ?? {}
  return JSON.stringify({
    ...written,
    choice,
    unsent,
    answers,
    editing: message && {
      message: { id: message.id, entryId: message.entryId, role: message.role, content: '' },
      original: { ...original, attachments: withoutFiles(original!.attachments) },
    },
  })
}

function restored(text: string | null) {
  const stored = parseJson(text ?? '')
  if (!isRecord(stored)) return createDraft()
  const { unsent, answers, ...written } = stored as Partial<ConversationDraft> & {
    unsent: ConversationDraft['pendingInputs']
    answers?: [string, QuestionDraft][]
  }
  const draft = createDraft()
  for (const [id, answer] of answers ?? []) draft.questionDrafts.set(id, reactive(answer))
  return Object.assign(draft, written, {
    // one that was on its way may have arrived; sent again, it is the same message
    pendingInputs: unsent.map(input =>
      createInput({ ...input, status: 'failed', error: input.error ?? '消息状态待确认，可重试' }),
    ),
  })
}
