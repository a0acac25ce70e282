import type { RevisionTracker, WorkspaceFileClient } from '#renderer/files'
import { workInScope } from '#renderer/scope'
import type { DocumentHost } from './document-host.ts'

/** What all parts of one project's panel work with. */
export type DocumentScope = {
  directory: string
  files: WorkspaceFileClient
  host: DocumentHost
  /** What documents have written here. It outlives their tabs, as the tree may have been read before. */
  revisions: RevisionTracker
  /** Aborts when the panel goes away. */
  signal: AbortSignal
}

/** Work that waits: `await step(…)` stops it once the panel has gone, the project is another, or `own` has aborted. */
export function beginWork(scope: DocumentScope, own?: AbortSignal) {
  const signal = own ? AbortSignal.any([scope.signal, own]) : scope.signal
  const inScope = workInScope()
  signal.throwIfAborted()
  return {
    signal,
    async step<Result>(waiting: Result) {
      const result = await inScope.step(Promise.resolve(waiting))
      signal.throwIfAborted()
      return result as Awaited<Result>
    },
  }
}
