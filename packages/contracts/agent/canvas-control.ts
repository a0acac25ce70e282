import { failure } from '#contracts/errors'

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
  const moved = Boolean(directory) && directory !== state.directory
  const otherCanvas = expectedCanvasId !== undefined && expectedCanvasId !== (state.canvasId ?? null)
  if (moved || otherCanvas) throw failure('工作区已切换，请重新读取应用状态', 409)
}

export const STOP_NODE_FUNCTIONS: ReadonlySet<string> = new Set([
  'node:cancelGeneration',
  'node:cancelInpaint',
  'node:stopDirectorTask',
])

/** Calls that stop running work go past the queue. */
export function isCanvasStop({ name, args }: { name: string; args?: { name?: unknown } | null }) {
  return name === 'nodeTools' && STOP_NODE_FUNCTIONS.has(String(args?.name))
}
