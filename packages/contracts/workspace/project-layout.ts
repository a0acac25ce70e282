import { isProtectedWorkspacePath, isWithin } from './workspace-path.ts'

/** Canvases lie where the user wants them, but never among conversations, nodes' files or keys. */
export function mayBeCanvas(path: string) {
  const lower = path.toLowerCase()
  return (
    lower.endsWith('.json') &&
    !isWithin(lower, 'agent') &&
    !isWithin(lower, 'assets') &&
    !isProtectedWorkspacePath(lower)
  )
}

/** The app's features keep their own files there; nodes' files in `assets` are another matter. */
export const isSystemPath = (path: string) => /^(agent|settings|skills)(\/|$)/i.test(path)

/** Where a node keeps its own files. */
export const nodeFolder = (id: string) => `assets/${id}`

/** Where a text node keeps its text. */
export const nodeTextFile = (id: string) => `${nodeFolder(id)}/content.md`

/** The id of the node in whose folder a file lies. The folder itself is asked for with "/" at its end. */
export const nodeOf = (path: string) => /^assets\/([^/]+)\//i.exec(path)?.[1]
