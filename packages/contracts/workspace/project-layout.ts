import { isConversationPath } from '#contracts/agent/conversation-ids'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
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

/** Refuses a new place of the user's or an agent's there, where a list of the user's files may not show it. */
export function assertOpenPlace(path: string) {
  if (isSystemPath(path))
    throw failure(
      msg`“${path.split('/')[0]!}”是应用存放自己文件的地方，里面的内容可能不会显示，请换一个名称`,
      403,
    )
}

/** What a mask is called when it is stored. Only its node reads it. */
export const OUTPAINT_MASK = 'outpaint-mask.png'

/**
 * What the app keeps for itself beside the conversations, `*` being any text: settings, the saved characters, a stage with
 * its records, and what a remake has cut and copied. These files are in no list and no count of the user's; what users
 * have put beside them is.
 */
export const APP_FILES = [
  'settings/agents.md',
  'settings/memory.md',
  'settings/system.md',
  'settings/providers.json',
  'assets/characters.json',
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
  appFiles.test(path) ||
  isConversationPath(path) ||
  (originalName === OUTPAINT_MASK && nodeOf(path) !== undefined)

/** Where a node keeps its own files. */
export const nodeFolder = (id: string) => `assets/${id}`

/** Where a text node keeps its text. */
export const nodeTextFile = (id: string) => `${nodeFolder(id)}/content.md`

/**
 * Whether a file was kept for a node of the canvas, so that nobody needs it once that has gone. What conversations and
 * documents keep beside those isn't.
 */
export const mayBeLeft = (path: string) => leavings.test(path) && !appFiles.test(path)
const leavings = /^assets\/([\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}\/.+|[^/]+\.[^./]+)$/i

/** The id of the node in whose folder a file lies. The folder itself is asked for with "/" at its end. */
export const nodeOf = (path: string) => /^assets\/([^/]+)\//i.exec(path)?.[1]
