import { createQueue } from '#contracts/in-turn'
import type { FileNames } from './file-client-types.ts'
import { createWatchedMap } from './watched-map.ts'

/** What this page has seen of one project's files. A revision that one client learns serves all later ones. */
type KnownFiles = ReturnType<typeof createKnownFiles>

const projects = new Map<string, KnownFiles>()

export function knownFilesOf(directory: string) {
  const known = projects.get(directory) ?? createKnownFiles()
  projects.set(directory, known)
  return known
}

function createKnownFiles() {
  /** Null for a file that this page has removed. */
  const revisions = createWatchedMap<string | null>()
  const changedAt = new Map<string, number>()
  let changes = 0
  return {
    revisions,
    /** Notes what this page has made of a file. */
    changed(path: string, revision: string | null) {
      changedAt.set(path, ++changes)
      revisions.set(path, revision)
    },
    /** Call it when a read starts; it then notes what was read, unless this page has changed the file meanwhile. */
    startReading() {
      const start = changes
      return (path: string, revision: string) => {
        if ((changedAt.get(path) ?? 0) <= start) revisions.set(path, revision)
      }
    },
    names: createWatchedMap<FileNames>(
      (a, b) =>
        a.displayName === b.displayName &&
        a.originalName === b.originalName &&
        a.nameRevision === b.nameRevision,
    ),
    /** Starts a change when the one before it has ended: it then presents the revision that that one made. */
    inTurn: createQueue(),
    /** For new files, of which nobody knows a revision: a long upload doesn't hold up what the user saves. */
    uploadInTurn: createQueue(),
  }
}

export const namesIn = ({ displayName, originalName, nameRevision }: FileNames): FileNames => ({
  displayName,
  originalName,
  nameRevision,
})
