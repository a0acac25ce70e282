/*
 * Holds the state of the feedback pages and the requests behind them. Most actions that reach the
 * service go through `act`, which locks with `busy`, turns a failure into a notice and answers
 * whether the work succeeded. After a success the list is read again, while `open` takes the
 * thread from the reply. The draft lives in two kept records and is forgotten only once the
 * service has taken it.
 */
import { computed, reactive, ref, shallowRef, toRefs } from 'vue'
import { feedbackApi, type FeedbackStatus, type FeedbackThread } from '#contracts/api/feedback'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { useKept } from '#renderer/kit'
import { tellPage } from '#renderer/page'
import { ask } from '#renderer/requests'
import { thisDevice } from '#renderer/studio/page/this-device'
import { useReading } from '#renderer/studio/page/use-reading'
import type { Studio } from '#renderer/studio/studio'
import type { FeedbackDraft } from './feedback-thread.ts'

export type Feedback = ReturnType<typeof useFeedback>

const unread = () => msg`反馈读取失败，请重试`
const unsent = { failed: () => msg`提交失败，请重试` }
const NO_WORDS: Pick<FeedbackDraft, 'kind' | 'title' | 'body'> = { kind: 'bug', title: '', body: '' }
const NO_PICTURES: Pick<FeedbackDraft, 'screenshots'> = { screenshots: [] }

/** The user's threads with the team, the one that is open, and the one being written. */
export function useFeedback({ session, notices }: Studio) {
  const view = ref<'list' | 'new' | 'thread'>('list')
  const tab = ref<FeedbackStatus>('open')
  const open = shallowRef<FeedbackThread>()
  // apart, as pictures are too large to be stored
  const kept = [useKept('feedback', NO_WORDS), useKept('pictures for feedback', NO_PICTURES)] as const
  // `toRefs` ties each field to its kept record, so writing to the draft writes there. Spreading
  // the records themselves would only copy their present values.
  const draft: FeedbackDraft = reactive({ ...toRefs(kept[0].written), ...toRefs(kept[1].written) })
  const busy = ref(false)

  const list = useReading(async signal => {
    // Asks for every status; `tab` plays no part in the request, so choosing another tab loads
    // nothing.
    const { items } = await ask(feedbackApi.list, { status: 'all' }, { signal, failed: unread })
    tellPage('quor-feedback-read') // the rail counts what is unread
    return items ?? []
  })
  if (session.signedIn) void list.load()

  /** One request at a time; what it changes shows in the list as well. */
  async function act(work: () => Promise<unknown>) {
    // A second click while a request runs answers false and sends nothing.
    if (busy.value) return false
    busy.value = true
    notices.clear()
    try {
      await work()
      // Not awaited: the action counts as done before the list is back.
      void list.load()
      return true
    } catch (error) {
      notices.showError(error)
      return false
    } finally {
      busy.value = false
    }
  }

  const setStatus = (id: string, status: FeedbackStatus) => ask(feedbackApi.setStatus, { id, status }, unsent)

  return reactive({
    view,
    tab,
    open,
    draft,
    busy,
    list,
    entries: computed(() => list.value ?? []),

    write(kind = draft.kind) {
      // Without an argument the draft keeps its kind.
      draft.kind = kind
      notices.clear()
      view.value = 'new'
    },
    /** What is written so far stays. */
    cancel: () => void (view.value = 'list'),
    chooseTab: (status: FeedbackStatus) => void (tab.value = status),
    backToList() {
      notices.clear()
      view.value = 'list'
      void list.load()
    },
    show: (id: string) =>
      act(async () => {
        open.value = await ask(feedbackApi.read, { id }, { failed: unread })
        // Marks the entry as read at once, without waiting for the list that `act` loads
        // afterwards.
        list.value = list.value?.map(entry => (entry.id === id ? { ...entry, unread: false } : entry))
        view.value = 'thread'
      }),
    send: () =>
      act(async () => {
        const { kind: category, title, body, screenshots } = draft
        // Thrown inside `act`, so it shows as a notice, and the view and the draft stay as they
        // are.
        if (!title.trim() || !body.trim()) throw failure('请填写标题和描述')
        const { appVersion, platform, system } = thisDevice()
        const context = { appVersion, platform, os: system || navigator.platform, locale: navigator.language }
        // `preview` stays behind, as it holds the same picture as `data` once more.
        const attachments = screenshots.map(({ name, mime, data }) => ({ name, mime, data }))
        const thread = { title, body, category, context, attachments }
        open.value = await ask(feedbackApi.begin, thread, unsent)
        // Comes after the request: if that fails, words and pictures are still there for another
        // try.
        for (const { forget } of kept) forget()
        tab.value = 'open'
        view.value = 'thread'
      }),
    toggle: ({ id, status }: FeedbackThread) =>
      act(async () => {
        open.value = await setStatus(id, status === 'closed' ? 'open' : 'closed')
      }),
    /** An answer to a closed thread opens it again. */
    reply: ({ id }: FeedbackThread, body: string) =>
      act(async () => {
        const replied = await ask(feedbackApi.reply, { id, body }, unsent)
        // Only a reply that comes back closed needs the second request; its answer then replaces
        // the first.
        open.value = replied.status === 'closed' ? await setStatus(id, 'open') : replied
      }),
    /** Fails with what went wrong: the question stays open. */
    async remove(id: string) {
      // Doesn't use `act`, which would swallow the error that the caller is waiting for.
      busy.value = true
      try {
        await ask(feedbackApi.remove, { id }, { failed: () => msg`删除失败，请重试` })
        list.value = list.value?.filter(entry => entry.id !== id)
        // The thread being shown may be the one removed, and its view would then have nothing to
        // show.
        if (open.value?.id === id) {
          open.value = undefined
          view.value = 'list'
        }
        void list.load()
      } finally {
        busy.value = false
      }
    },
  })
}
