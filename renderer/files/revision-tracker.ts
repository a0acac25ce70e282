/**
 * Follows the revisions that one view has written, one upon the other. A list that still shows an earlier one of them
 * is then read as the latest, and the view's own saves aren't taken for somebody else's.
 */
export function createRevisionTracker() {
  let latest = ''
  let chain = new Set<string>()

  function reset(revision?: string | null) {
    latest = revision || ''
    chain = new Set(latest ? [latest] : [])
  }

  return {
    reset,
    written(previous: string | null | undefined, next: string) {
      if (!next || !previous || previous !== latest) return reset(next)
      latest = next
      chain.add(next)
    },
    resolve: (revision: string) => (chain.has(revision) ? latest : undefined),
  }
}
