import { computed, reactive, ref, shallowRef } from 'vue'
import { failure } from '#contracts/errors'
import { listOf } from '#contracts/json'
import { msg } from '#renderer/i18n'
import { tellPage } from '#renderer/page'
import { requestJson } from '#renderer/requests'
import { thisDevice } from '#renderer/studio/page/this-device'
import { useReading } from '#renderer/studio/page/use-reading'
import type { Studio } from '#renderer/studio/studio'
import type { FeedbackDraft, FeedbackEntry, FeedbackStatus, FeedbackThread } from './feedback-thread.ts'

export type Feedback = ReturnType<typeof useFeedback>

const ROUTE = '/api/imagine/feedback'
const emptyDraft = (): FeedbackDraft => ({ kind: 'bug', title: '', body: '', screenshots: [] })

/** The user's threads with the team, the one that is open, and the one being written. */
export function useFeedback({ session, notices }: Studio) {
  const view = ref<'list' | 'new' | 'thread'>('list')
  const tab = ref<FeedbackStatus>('open')
  const open = shallowRef<FeedbackThread>()
  const draft = reactive(emptyDraft())
  const busy = ref(false)

  const list = useReading(async signal => {
    const { items } = await requestJson(`${ROUTE}?status=all`, {
      signal,
      failed: () => msg`反馈读取失败，请重试`,
    })
    tellPage('quor-feedback-read') // the rail counts what is unread
    return listOf(items) as FeedbackEntry[]
  })
  if (session.signedIn) void list.load()

  /** One request at a time; what it changes shows in the list as well. */
  async function act(work: () => Promise<unknown>) {
    if (busy.value) return false
    busy.value = true
    notices.clear()
    try {
      await work()
      void list.load()
      return true
    } catch (error) {
      notices.showError(error)
      return false
    } finally {
      busy.value = false
    }
  }

  const post = async (path: string, body: object) =>
    (await requestJson(ROUTE + path, {
      method: 'POST',
      body: JSON.stringify(body),
      failed: () => msg`提交失败，请重试`,
    })) as FeedbackThread

  const setStatus = (id: string, status: FeedbackStatus) => post(`/${id}/status`, { status })

  return reactive({
    view,
    tab,
    open,
    draft,
    busy,
    list,
    entries: computed(() => list.value ?? []),

    write(kind = draft.kind) {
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
        open.value = (await requestJson(`${ROUTE}/${id}`, {
          failed: () => msg`反馈读取失败，请重试`,
        })) as FeedbackThread
        list.value = list.value?.map(entry => (entry.id === id ? { ...entry, unread: false } : entry))
        view.value = 'thread'
      }),
    send: () =>
      act(async () => {
        const { kind: category, title, body, screenshots } = draft
        if (!title.trim() || !body.trim()) throw failure('请填写标题和描述')
        const { appVersion, platform, system } = thisDevice()
        const context = { appVersion, platform, os: system || navigator.platform, locale: navigator.language }
        const attachments = screenshots.map(({ name, mime, data }) => ({ name, mime, data }))
        open.value = await post('', { title, body, category, context, attachments })
        Object.assign(draft, emptyDraft())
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
        const replied = await post(`/${id}/comments`, { body })
        open.value = replied.status === 'closed' ? await setStatus(id, 'open') : replied
      }),
    /** Fails with what went wrong: the question stays open. */
    async remove(id: string) {
      busy.value = true
      try {
        const { ok } = await requestJson(`${ROUTE}/${encodeURIComponent(id)}`, {
          method: 'DELETE',
          failed: () => msg`删除失败，请重试`,
        })
        if (ok !== true) throw failure('删除失败，请重试', 502)
        list.value = list.value?.filter(entry => entry.id !== id)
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
