/*
 * Defines what a search is asked, what it counts and what it answers. The walk fills a fresh
 * `nothingFound` in place, and `searchResult` turns that, or the last progress known at a timeout,
 * into the answer.
 */
import { searchAdvice } from '#adapters/computer/tool-texts'

export type SearchRequest = {
  tool: 'find' | 'grep'
  /** An absolute path. */
  root: string
  /**
   * A glob for `find`; for `grep` a regular expression, or plain text with `literal`.
   */
  pattern: string
  limit: number
  maxEntries: number
  ignoreCase: boolean
  literal: boolean
  /**
   * Narrows the files of a `grep`; empty lets every file through.
   */
  glob: string
}

export type SearchProgress = {
  root: string
  results: string[]
  scanned: number
  skipped: Record<'directories' | 'unreadable' | 'large' | 'binary' | 'symlinks', number>
}

export type StopReason = 'scanLimit' | 'resultLimit' | null
export type SearchResult = ReturnType<typeof searchResult>

export const SEARCH_TIME_MS = 10_000

export const nothingFound = (root: string): SearchProgress => ({
  root,
  results: [],
  scanned: 0,
  skipped: { directories: 0, unreadable: 0, large: 0, binary: 0, symlinks: 0 },
})

/** Only a search that has left out nothing proves that there is no more. */
export function searchResult(progress: SearchProgress, stopReason: StopReason) {
  const complete = !stopReason && !Object.values(progress.skipped).some(Boolean)
  return {
    ...progress,
    complete,
    stopReason,
    limitReached: stopReason === 'resultLimit',
    ...(!complete && { nextStep: searchAdvice }),
  }
}
