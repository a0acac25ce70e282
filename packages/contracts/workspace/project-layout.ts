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

/** What a mask is called when it is stored. Only its node reads it. */
export const OUTPAINT_MASK = 'outpaint-mask.png'

/**
 * What the app keeps for itself, `*` being any text: conversations and settings, a stage with its records, and what a
 * remake has cut and copied. These files are in no list and no count of the user's.
 */
export const APP_FILES = [
  'agent/*',
  'settings/*',
  'assets/*/model.json',
  'assets/*/journal/*',
  'assets/*/asset-index.json',
  'assets/*/external-assets.json',
  'assets/*/segment-remake/*/original.*',
  'assets/*/segment-remake/*/references/*',
  'assets/*/segment-remake/*/input.mp4',
]
const appFiles = new RegExp(
  `^(${APP_FILES.map(glob => glob.replaceAll('.', '\\.').replaceAll('*', '.*')).join('|')})$`,
  'i',
)

export const isAppFile = ({ path, originalName }: { path: string; originalName?: string }) =>
  appFiles.test(path) || (originalName === OUTPAINT_MASK && nodeOf(path) !== undefined)

/** Where a node keeps its own files. */
export const nodeFolder = (id: string) => `assets/${id}`

/** Where a text node keeps its text. */
export const nodeTextFile = (id: string) => `${nodeFolder(id)}/content.md`

/** The id of the node in whose folder a file lies. The folder itself is asked for with "/" at its end. */
export const nodeOf = (path: string) => /^assets\/([^/]+)\//i.exec(path)?.[1]
