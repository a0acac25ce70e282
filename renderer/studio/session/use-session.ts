import { useEventListener, useIntervalFn } from '@vueuse/core'
import { computed, reactive, ref, shallowRef } from 'vue'
import { accountApi, type CloudSession } from '#contracts/api/account'
import { projectsApi } from '#contracts/api/projects'
import { failure, statusOf } from '#contracts/errors'
import { ask } from '#renderer/requests'
import { DEFAULT_PROJECT, setWorkspaceProject, setWorkspaceSession } from '#renderer/scope'
import type { Notices } from '#renderer/studio/notices'
import { sessionOwnerKey } from './cloud-session.ts'
import { keepLastProject, readLastProject } from './last-project.ts'

export type Session = ReturnType<typeof useSession>

/** Other windows write here when an account has changed. */
export const SESSION_CHANGE_KEY = 'quorvex.session-change'

/** The account and the project that the studio works for. Everything else in the page follows this one. */
export function useSession(notices: Notices) {
  const session = shallowRef<CloudSession>({})
  const project = ref(DEFAULT_PROJECT)
  const ready = ref(false)
  let latest = 0
  const owner = computed(() => sessionOwnerKey(session.value))
  const user = computed(() => session.value.user)

  function adopt(next: CloudSession) {
    const nextOwner = sessionOwnerKey(next)
    const isOther = !ready.value || nextOwner !== owner.value
    if (isOther) project.value = readLastProject(nextOwner)
    setWorkspaceSession(nextOwner, next.csrf, project.value)
    session.value = next
    ready.value = true
    if (isOther) void leaveRemovedProject()
  }

  function switchProject(id: string) {
    project.value = id || DEFAULT_PROJECT
    keepLastProject(owner.value, project.value)
    setWorkspaceProject(project.value)
  }

  /** `fresh` asks the cloud service again. The newest answer counts. */
  async function refresh(fresh = false): Promise<void> {
    const own = ++latest
    let found: CloudSession
    try {
      found = (await ask(accountApi.session, fresh ? { fresh } : {}, { anyAccount: true })).session
    } catch (error) {
      if (own !== latest) return
      if (fresh && statusOf(error) === 401) return refresh() // signed out by now: this device's own session
      throw failure('账号信息暂不可用，请稍后重试', statusOf(error), { cause: error })
    }
    if (own === latest) adopt(found)
  }

  /** The last project may have been removed in another window, or by another start. */
  async function leaveRemovedProject() {
    const opened = project.value
    if (opened === DEFAULT_PROJECT) return
    const list = await ask(projectsApi.list).catch(() => undefined)
    const gone = list && !list.projects.some(({ id }) => id === opened)
    if (gone && project.value === opened) switchProject(DEFAULT_PROJECT)
  }

  /** What is shown stays until an answer comes. */
  const refreshQuietly = (fresh = false) => void refresh(fresh).catch(() => undefined)
  const refreshSeen = () => !document.hidden && refreshQuietly()
  useIntervalFn(refreshSeen, 60_000)
  useEventListener(window, ['focus', 'quor-desktop-session'], refreshSeen)
  useEventListener(document, 'visibilitychange', refreshSeen)
  useEventListener(window, 'storage', ({ key }) => key === SESSION_CHANGE_KEY && refreshQuietly())
  useEventListener(window, 'quorvex:points', event => {
    const { points } = (event as CustomEvent<{ points?: unknown }>).detail
    if (Number.isFinite(points) && points !== user.value?.points) refreshQuietly(true)
  })

  refresh().catch(error => {
    notices.showError(error)
    ready.value = true // signed out, until one of the next answers tells more
  })

  return reactive({
    session,
    owner,
    user,
    project,
    ready,
    signedIn: computed(() => Boolean(user.value?.email)),
    adopt,
    refresh,
    switchProject,
  })
}
