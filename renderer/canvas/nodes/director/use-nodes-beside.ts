/*
 * Places nodes next to a stage and runs the life of an export target. An image's node is made only
 * when its file is finished, while a video's node is made by `open` and waits, claimed, for its
 * file. The shared `waiting` record tells `finish` and `close` which case they are in. `takenOver`
 * aborts when the waiting node is changed from outside, and then the node is left alone.
 */
import { watch } from 'vue'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import type { Size } from '#renderer/canvas/core/graph/box'
import { useCanvasGraph, type GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { canAddNode, findNodeKind } from '#renderer/canvas/core/kinds/node-kinds'
import { newNodeAssetPath } from '#renderer/canvas/core/node/node-asset-paths'
import { nodeEventsOf } from '#renderer/canvas/core/node/node-events'
import { useCanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { nodeBox, occupiedBoxes, placeBeside } from '#renderer/canvas/editing/placing/place-beside'
import { showNodes } from '#renderer/canvas/editing/placing/show-nodes'
import { imageFrameSize, videoFrameSize } from '#renderer/canvas/node-kit/media/media-size'
import { nodeChangeSignature } from '#renderer/canvas/node-kit/media/node-media'
import { claimMediaExport } from '#renderer/canvas/tools/video/export-claim'
import type { ExportKind, ExportTarget } from '#renderer/director'

/**
 * Handed over as the fallback size for boxes, and used as the size of a new sibling stage.
 */
const UNMEASURED = { width: 320, height: 300 }
const TITLE_HEIGHT = 48

/**
 * For example, 'image' gives `remote-imageNode`.
 */
export const typeOfExport = (kind: ExportKind) => `remote-${kind}Node`

/** With its border and its title. */
function exportSize(kind: ExportKind, aspect: number): Size {
  // The aspect goes in as a width over a height of 1, so 16:9 arrives as about 1.78 by 1.
  const { width, height } = (kind === 'image' ? imageFrameSize : videoFrameSize)({ width: aspect, height: 1 })
  const border = kind === 'image' ? 2 : 0
  return { width: width + border, height: height + border + TITLE_HEIGHT }
}

/** Puts new nodes beside a stage's own: its exports, and further stages. */
export function useNodesBeside(stage: GraphNode) {
  const graph = useCanvasGraph()
  const beginWork = useCanvasWork()
  const batch = useCanvasService('batchCanvasHistory')
  const workspaceFiles = useCanvasService('workspaceFiles')

  function add(type: string, size: Size, data: JsonRecord, id: string = crypto.randomUUID()) {
    const position = placeBeside(nodeBox(stage, UNMEASURED), size, occupiedBoxes(graph, UNMEASURED), {
      step: 32,
    })
    // `data` is spread last, so handles given by a caller would replace those of the node kind.
    graph.addNodes({ id, type, position, data: { handles: findNodeKind(type)?.ports, ...data } })
    return graph.findNode(id)!
  }

  function exportTarget(kind: ExportKind, aspect: number): ExportTarget {
    // The id is chosen before any node exists, so that `write` can build the file's path from it.
    const [nodeId, type, size] = [crypto.randomUUID(), typeOfExport(kind), exportSize(kind, aspect)]
    // `open` and `finish` both check this work before they add or fill a node.
    const work = beginWork({
      nodes: [stage],
      unchanged: () => canAddNode(type),
      message: '画布节点已变化，请重新导出',
    })
    const takenOver = new AbortController()
    const addNode = (label: string, outputs: JsonRecord) =>
      batch(() => add(type, size, { label, outputs, directorExportSize: size }, nodeId))
    /** A video's node, while it waits for its file. */
    let waiting: { node: GraphNode; release(): void } | undefined

    function release() {
      // `waiting` is cleared first, so a second call finds nothing. After `finish` has released a
      // video's node, `close` therefore gets undefined and doesn't remove it.
      const released = waiting
      waiting = undefined
      released?.release()
      return released?.node
    }

    return {
      nodeId,
      takenOver: takenOver.signal,

      async open(label, progress) {
        if (kind !== 'video') return
        work.check()
        const node = await addNode(label, {})
        const claim = claimMediaExport(node, progress)
        const end = nodeEventsOf(graph, nodeId).on('leave', () => 'free')
        // The value changes when the node is gone or replaced, the claim is lost, or the node's
        // media signature differs. Running synchronously, it aborts `takenOver` at the very
        // change.
        const stop = watch(
          () => graph.findNode(nodeId) === node && claim.owns() && nodeChangeSignature(node),
          () => takenOver.abort(failure('导出节点已变化，原素材已保留', 409)),
          { flush: 'sync' },
        )
        // The watcher is stopped before the claim is finished, so that the export's own ending
        // isn't taken for an outside change.
        waiting = { node, release: () => [stop(), end(), claim.finish()] }
      },

      async write(file, signal) {
        const path = newNodeAssetPath(nodeId, file.name)
        await workspaceFiles().write(path, file, true, signal)
        return path
      },

      async finish(file, url) {
        work.check()
        const dataType = kind === 'image' ? ('IMAGE' as const) : ('VIDEO' as const)
        // An image gives `{ image: { dataType: 'IMAGE', value: { url, mimeType } } }`.
        const outputs = { [kind]: { dataType, value: { url, mimeType: file.type } } }
        // `release()` runs before the assignment, so the watcher is already stopped when the
        // outputs change. Without a waiting node a new one is added, labelled with the file name
        // minus its last extension: "shot.final.png" becomes "shot.final".
        if (waiting) release()!.data.outputs = outputs
        else await addNode(file.name.replace(/\.[^.]*$/, ''), outputs)
      },

      close() {
        // A node still waiting here never got its file and is removed, unless a change from
        // outside has taken it over.
        const empty = release()
        if (empty && !takenOver.signal.aborted) graph.removeNodes([empty])
      },
    }
  }

  function removeEmptyTarget(nodeId: string) {
    const node = graph.findNode(nodeId)
    // A node with at least one output stays; an unknown id does nothing.
    if (node && !Object.keys(node.data.outputs ?? {}).length) graph.removeNodes([node])
  }

  return {
    exportTarget,
    removeEmptyTarget,
    async addSibling(label: string) {
      const node = await batch(() => add(stage.type, UNMEASURED, { label }))
      await showNodes(graph, [node.id], { gently: true })
    },
  }
}
