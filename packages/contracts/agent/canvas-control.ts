import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'

/** What the page shows, as far as calls of outside agents depend on it. */
export type CanvasControlState = { directory?: string | null; canvasId?: string | null }

/** The workspace and canvas that a queued call was meant for. Without `expectedCanvasId` any canvas will do. */
export type CanvasControlTarget = { directory?: string | null; expectedCanvasId?: string | null }

export function captureCanvasControlTarget(state?: CanvasControlState | null): CanvasControlTarget {
  return { directory: state?.directory ?? null, expectedCanvasId: state?.canvasId ?? null }
}

/** Refuses a call when the user has opened something else since. */
export function assertCanvasControlTarget(target: CanvasControlTarget, state: CanvasControlState) {
  const { directory, expectedCanvasId } = target
  if (directory && directory !== state.directory) throw failure('工作区已切换，请重新读取应用状态', 409)
  const { canvasId = null } = state
  if (expectedCanvasId !== undefined && expectedCanvasId !== canvasId)
    throw Object.assign(movedAway(canvasId ?? '', 'switchCanvas'), { canvasId })
}

/** Tells an agent where it would have worked. `tool` leads back. */
export const movedAway = (name: string, tool: string) =>
  failure(
    msg`用户现在打开的是“${name}”，本次操作未执行。要在这里继续，请重新调用；否则请先用 ${tool} 切换`,
    409,
  )

const STOP_NODE_FUNCTIONS: ReadonlySet<string> = new Set([
  'node:cancelGeneration',
  'node:cancelInpaint',
  'node:stopDirectorTask',
])

/** Node functions that have ffmpeg make new files. They may take minutes, in which everything else goes on. */
const MEDIA_NODE_FUNCTIONS: ReadonlySet<string> = new Set([
  'node:processVideo',
  'node:processAudio',
  'node:captureVideoFrame',
])

/** Calls that only wait for ffmpeg, and no change of a canvas for them. */
export const isMediaWork = ({ name, args }: { name: string; args?: { name?: unknown } | null }) =>
  name === 'ffmpeg' || (name === 'nodeTools' && MEDIA_NODE_FUNCTIONS.has(String(args?.name)))

/** Calls that stop running work go past the queue. */
export function isCanvasStop({ name, args }: { name: string; args?: { name?: unknown } | null }) {
  return name === 'nodeTools' && STOP_NODE_FUNCTIONS.has(String(args?.name))
}
