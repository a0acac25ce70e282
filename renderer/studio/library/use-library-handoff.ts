/*
 * Takes choices from the library, imports each into the project that was open when it arrived, and
 * queues it as an insert for that project's canvas. A choice is first a run, which can be aborted,
 * and then waits in a map until the canvas acknowledges the insert; only then is its record
 * cleared. Failed runs hand the choice back, while cancelled ones clear it. Signing in starts the
 * taking, and a reset of the workspace scope cancels what still runs.
 */
import { computed, onScopeDispose, reactive, shallowReactive, watch } from 'vue'
import { libraryImportApi } from '#contracts/api/library'
import { failure, messageOf } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { createScopedWorkspaceFileClient } from '#renderer/files'
import { translateUi } from '#renderer/i18n'
import {
  clearLibraryHandoff,
  LIBRARY_PROMPT_LIMIT,
  returnLibraryHandoff,
  takeLibraryHandoffs,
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

/**
 * For a TypeError, which is what fetch throws when the network fails; its own text would tell the
 * user little.
 */
const UNREADABLE = { video: '视频读取失败', reference: '参考图无法读取，请重试', prompt: '' }
/**
 * By the kind of the insert, not the type of the choice: a reference arrives as an image.
 */
const arrived: Record<string, string> = { text: '已带入提示词', image: '已带入参考图', video: '已带入视频' }

/** Outlives the studio, which is built anew for each account. */
let wasSignedIn = false

type Run = { id: string; isVideo: boolean; scope: WorkspaceScope; ending: AbortController }

/** Brings what the user chose in the inspiration library onto the canvas. The choice is kept until it is saved there. */
export function useLibraryHandoff({ session, notices, inserts, navigation }: Services) {
  const running = shallowReactive(new Set<Run>())
  /** What waits for its canvas to save it: the ids of the choices, by those of the inserts. */
  const brought = new Map<string, string>()

  /** The new choice, and in a new page all that the last one hasn't brought. */
  function take() {
    // Taking may happen again while a choice is being imported or waits for its canvas; without
    // this it would be brought twice.
    const known = [...[...running].map(({ id }) => id), ...brought.values()]
    for (const handoff of takeLibraryHandoffs()) if (!known.includes(handoff.handoffId)) void bring(handoff)
  }

  async function bring(handoff: LibraryHandoff) {
    const { handoffId: id, type, title } = handoff
    // The scope is fixed here, so the import and the insert go to the same project even if the
    // user opens another meanwhile.
    const run = { id, isVideo: type === 'video', scope: getWorkspaceScope(), ending: new AbortController() }
    running.add(run)
    const { signal } = run.ending
    // The canvas comes up at the end only if the user hasn't moved since this point.
    const stillHere = navigation.mark()
    notices.clear()
    try {
      const insert = await insertFor(handoff, run.scope, signal)
      // An abort may come just as the import ends, and its result must then not reach the canvas.
      signal.throwIfAborted()
      // Noted before the insert is handed over, so that an acknowledgement finds the choice it
      // belongs to.
      brought.set(insert.id, id)
      inserts.add(insert, run.scope)
      if (stillHere()) navigation.show('look')
    } catch (error) {
      // Whoever aborted has already dealt with the choice, so it is neither reported nor handed
      // back; the run is still removed below.
      if (signal.aborted) return
      const reason = error instanceof TypeError ? UNREADABLE[type!] : messageOf(error)
      // another one may be on its way as well
      notices.showError(title ? failure(msg`${title}：${translateUi(reason)}`) : error)
      returnLibraryHandoff(id)
    } finally {
      running.delete(run)
    }
  }

  function cancel() {
    // Choices that already wait for their canvas aren't touched.
    for (const { id, ending } of running) {
      ending.abort()
      clearLibraryHandoff(id)
    }
  }

  watch([() => session.ready, () => session.signedIn], ([, signedIn]) => {
    // This runs when the session becomes ready as well as on signing in; choices already known are
    // skipped.
    if (signedIn) take()
    else if (wasSignedIn) clearLibraryHandoff()
    wasSignedIn = signedIn
  })
  // Unlike cancel, this leaves the choices uncleared when the scope is disposed.
  const stop = () => running.forEach(({ ending }) => ending.abort())
  onScopeDispose(stop)
  onScopeDispose(
    onWorkspaceScopeReset(() => {
      const sameAccount = [...running].some(({ scope }) => scope.owner === getWorkspaceScope().owner)
      if (sameAccount) notices.showError('工作区已切换，请重新从案例选择参考图')
      cancel()
    }),
  )

  return reactive({
    take,
    cancel,
    importsVideo: computed(() => [...running].some(({ isVideo }) => isVideo)),
    /** The canvas has placed an insert, and saved. */
    acknowledge(id: string, kind: string, scope: WorkspaceScope) {
      inserts.acknowledge(id, scope)
      const handoffId = brought.get(id)
      // Inserts from elsewhere, such as the prompt of a play, are acknowledged here too but have
      // no choice to clear.
      if (!handoffId) return
      brought.delete(id)
      // The user is told only while looking at the account and project that the insert went to.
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
  // The insert's id is the choice's with a suffix, so a choice "a1" becomes "a1-text", "a1-video"
  // or "a1-image".
  const id = handoff.handoffId
  if (handoff.type === 'prompt')
    return { id: `${id}-text`, kind: 'text', text: String(handoff.text ?? '').slice(0, LIBRARY_PROMPT_LIMIT) }
  if (handoff.type === 'video') {
    const { sources = [] } = handoff
    const video = await ask(libraryImportApi.video, { sources }, { query: { project }, signal })
    return { id: `${id}-video`, kind: 'video', ...video }
  }
  // Only the first image is taken. Without one, the candidates are sought in an empty image.
  const [image] = (handoff.type === 'reference' && handoff.images) || []
  // Bound to the account and project of the run, not to those open by now.
  const files = createScopedWorkspaceFileClient(workspaceStorageKey(owner, project))
  const picture = await importLibraryReference(referenceCandidates(image), files, signal)
  return { id: `${id}-image`, kind: 'image', ...picture }
}
