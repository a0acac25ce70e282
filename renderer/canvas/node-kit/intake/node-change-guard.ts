import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { useCanvasWork, type CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { userErrorText } from '#renderer/i18n'
import { holdsMedia, nodeChangeSignature } from '#renderer/canvas/node-kit/media/node-media'

export type NodeChangeGuard = CanvasWork & {
  /** The check before a stored file goes into the node: where it fails, it says where the file has stayed. */
  checkSaved: (path: string) => void
}

const CHANGED = '节点素材或生成任务已变化，请重新操作'

/**
 * In a node's body: begins work whose result goes into the node, and which ends when the node gets other media or
 * another job meanwhile. A `strict` one is for a node that has neither yet.
 */
export function useNodeChangeGuard(node: GraphNode) {
  const beginWork = useCanvasWork()
  return ({ strict, signal }: { strict?: boolean; signal?: AbortSignal } = {}): NodeChangeGuard => {
    if (strict && holdsMedia(node)) throw failure(CHANGED, 409)
    const work = beginWork({
      nodes: [node],
      unchanged: () => nodeChangeSignature(node),
      message: CHANGED,
      signal,
    })
    return {
      ...work,
      checkSaved(savedPath) {
        work.signal.throwIfAborted()
        try {
          work.check()
        } catch (error) {
          throw failure(msg`${userErrorText(error)}；素材已保留：${savedPath}`, 409, { savedPath })
        }
      },
    }
  }
}
