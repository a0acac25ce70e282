export type RevisionTracker = ReturnType<typeof createRevisionTracker>

/**
 * Follows the revisions that this page writes, one upon the other. A list that still shows an earlier one of them is
 * then read as the latest, and the page's own saves aren't taken for somebody else's. What others write ends a chain.
 */
export function createRevisionTracker() {
  const written = new Map<string, string>()
  return {
    written(previous: string, next: string) {
      if (next !== previous) written.set(previous, next)
    },
    /** What a revision has become. */
    resolve(revision: string) {
      while (written.has(revision)) revision = written.get(revision)!
      return revision
    },
  }
}
