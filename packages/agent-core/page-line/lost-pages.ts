import { type CanvasFileView, toolWorkspaceStatePaths } from '#contracts/agent/canvas-messages'
import type { PageConnection, PageIdentity } from './page-connection.ts'

/** What names a page also after it has connected anew. */
export type PageView = Pick<PageIdentity, 'owner' | 'project' | 'viewId'>

type LostPage = {
  page: PageIdentity
  /** The files that it may still write. */
  paths: string[]
  /** Calls of which nobody knows whether they have ended. */
  calls: Set<string>
  /** It had not told what it holds. */
  silent: boolean
  /** 0 once it has left by itself: then nothing is waited for but its calls. */
  since: number
}

/** A page that lives connects again within seconds. */
const MOST_MS = 30_000

/**
 * What pages that have dropped may still be working on: until they are back and idle, until all their calls are told to
 * have ended, or until their document is gone.
 */
export function createLostPages() {
  const lost = new Map<string, LostPage>()
  const keyOf = ({ owner, project, viewId }: PageView) => JSON.stringify([owner, project, viewId])

  function all() {
    for (const [key, { calls, since }] of lost)
      if (!calls.size && Date.now() - since > MOST_MS) lost.delete(key)
    return [...lost.values()]
  }

  return {
    all,

    keep({ page, state, running }: PageConnection) {
      const earlier = lost.get(keyOf(page))
      const calls = new Set([...(earlier?.calls ?? []), ...running])
      const held = state?.hasLeft ? [] : [...(earlier?.paths ?? []), ...toolWorkspaceStatePaths(state)]
      // what a page leaves by itself, it has saved
      if (state?.hasLeft && !calls.size) return void lost.delete(keyOf(page))
      lost.set(keyOf(page), {
        page,
        paths: [...new Set(held)],
        calls,
        silent: !state,
        since: state?.hasLeft ? 0 : Date.now(),
      })
    },

    /** The page is back, and tells what it still runs. */
    isBack(page: PageView, running: readonly string[]) {
      const left = lost.get(keyOf(page))
      if (left && !running.some(id => left.calls.has(id))) lost.delete(keyOf(page))
    },

    settle(page: PageView, callId: string) {
      const left = lost.get(keyOf(page))
      if (left?.calls.delete(callId)) Object.assign(left, { silent: false, since: left.since && Date.now() })
    },

    forget(isMeant: (page: PageIdentity) => boolean) {
      for (const [key, { page }] of lost) if (isMeant(page)) lost.delete(key)
    },
  }
}

export const viewOfLost = ({ paths, calls, silent }: LostPage): CanvasFileView => ({
  paths,
  uncertain: silent || calls.size > 0,
  busy: false,
})
