import { computed, onScopeDispose, reactive, shallowRef, watch } from 'vue'
import { libraryImportApi } from '#contracts/api/library'
import { createScopedWorkspaceFileClient } from '#renderer/files'
import { translateUi } from '#renderer/i18n'
import {
  clearLibraryHandoff,
  LIBRARY_PROMPT_LIMIT,
  readLibraryHandoff,
  type LibraryHandoff,
} from '#renderer/library'
import type { PendingCanvasInsert } from '#renderer/page'
import { ask } from '#renderer/requests'
import {
  getWorkspaceScope,
  onWorkspaceScopeReset,
  workspaceStorageKey,
  type WorkspaceScope,
} from '#renderer/scope'
import type { Inserts } from '#renderer/studio/inserts'
import type { Navigation } from '#renderer/studio/navigation/use-navigation'
import type { Notices } from '#renderer/studio/notices'
import type { Session } from '#renderer/studio/session/use-session'
import { importLibraryReference, referenceCandidates } from './import-library-media.ts'

type Services = { session: Session; notices: Notices; inserts: Inserts; navigation: Navigation }

const arrived: Record<string, string> = { text: '已带入提示词', image: '已带入参考图', video: '已带入视频' }

/** Outlives the studio, which is built anew for each account. */
let wasSignedIn = false

/** Brings what the user chose in the inspiration library onto the canvas. The choice is kept until it is saved there. */
export function useLibraryHandoff({ session, notices, inserts, navigation }: Services) {
  const running = shallowRef<{ handoff: LibraryHandoff; scope: WorkspaceScope; ending: AbortController }>()

  async function take() {
    const handoff = readLibraryHandoff()
    if (!handoff) return
    running.value?.ending.abort()
    const run = (running.value = { handoff, scope: getWorkspaceScope(), ending: new AbortController() })
    const { signal } = run.ending
    const stillHere = navigation.mark()
    notices.clear()
    try {
      const insert = await insertFor(handoff, run.scope, signal)
      signal.throwIfAborted()
      inserts.add(insert, run.scope)
      if (stillHere()) navigation.show('look')
    } catch (error) {
      const fallback = handoff.type === 'video' ? '视频读取失败' : '参考图无法读取，请重试'
      if (!signal.aborted) notices.showError(error instanceof TypeError ? fallback : error)
    } finally {
      if (running.value === run) running.value = undefined
    }
  }

  function cancel() {
    if (!running.value) return
    running.value.ending.abort()
    clearLibraryHandoff(running.value.handoff.handoffId)
  }

  watch([() => session.ready, () => session.signedIn], ([, signedIn]) => {
    if (signedIn) void take()
    else if (wasSignedIn) clearLibraryHandoff(readLibraryHandoff()?.handoffId)
    wasSignedIn = signedIn
  })
  onScopeDispose(() => running.value?.ending.abort())
  onScopeDispose(
    onWorkspaceScopeReset(() => {
      const sameAccount = running.value?.scope.owner === getWorkspaceScope().owner
      if (sameAccount) notices.showError('工作区已切换，请重新从案例选择参考图')
      cancel()
    }),
  )

  return reactive({
    take,
    cancel,
    importsVideo: computed(() => running.value?.handoff.type === 'video'),
    /** The canvas has placed an insert, and saved. */
    acknowledge(id: string, kind: string, scope: WorkspaceScope) {
      inserts.acknowledge(id, scope)
      const handoffId = readLibraryHandoff()?.handoffId
      if (id !== `${handoffId}-${kind}`) return
      const inSight = scope.owner === session.owner && scope.project === session.project
      try {
        clearLibraryHandoff(handoffId)
        if (inSight) notices.showDone(translateUi(arrived[kind]!))
      } catch {
        if (inSight) notices.showError('选择已带入，但交接记录未清理')
      }
    },
  })
}

async function insertFor(
  handoff: LibraryHandoff,
  { owner, project }: WorkspaceScope,
  signal: AbortSignal,
): Promise<PendingCanvasInsert> {
  const id = handoff.handoffId
  if (handoff.type === 'prompt')
    return { id: `${id}-text`, kind: 'text', text: String(handoff.text ?? '').slice(0, LIBRARY_PROMPT_LIMIT) }
  if (handoff.type === 'video') {
    const { sources = [] } = handoff
    const video = await ask(libraryImportApi.video, { sources }, { query: { project }, signal })
    return { id: `${id}-video`, kind: 'video', ...video }
  }
  const [image] = (handoff.type === 'reference' && handoff.images) || []
  const files = createScopedWorkspaceFileClient(workspaceStorageKey(owner, project))
  const picture = await importLibraryReference(referenceCandidates(image), files, signal)
  return { id: `${id}-image`, kind: 'image', ...picture }
}
