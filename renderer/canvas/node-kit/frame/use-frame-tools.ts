/*
 * Registers two functions on a node: one brings it into view and reports the resulting viewport,
 * the other writes one of its outputs to a project path. Both check the signal after their first
 * wait, so a call aborted meanwhile reports no success and starts no write.
 */
import { failure } from '#contracts/errors'
import { assertAgentMayWrite } from '#contracts/workspace/workspace-path'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { inDocumentView } from '#renderer/canvas/core/graph/document-views'
import { nodeEventsOf } from '#renderer/canvas/core/node/node-events'
import { showNodes } from '#renderer/canvas/editing/placing/show-nodes'
import { useNodeTools } from '#renderer/canvas/node-kit/functions/node-tools'
import { savableOutputs } from '#renderer/canvas/node-kit/media/savable-outputs'
import { saveOutputAsFile } from '#renderer/canvas/node-kit/media/save-output'
import { announceNameChange, type WorkspaceFileClient } from '#renderer/files'
import { getWorkspaceScope, workspaceStorageKey } from '#renderer/scope'
import { focusNodeTool, saveOutputTool } from './frame-tools.ts'

/** The functions that every node offers, whatever its kind. */
export function useFrameTools(graph: CanvasGraph, node: GraphNode, files: () => WorkspaceFileClient) {
  const { register } = useNodeTools(node.id, graph)

  register({
    ...focusNodeTool,
    async execute(_, { signal }) {
      // A node whose body is lent to a document isn't on the canvas, so showNodes is not even
      // tried. The duration of 0 avoids an animation, during which the viewport read below would
      // be a passing one.
      const shown = !inDocumentView(graph, node) && (await showNodes(graph, [node.id], { duration: 0 }))
      if (!shown) throw failure('请先切回画布并等待节点显示', 409)
      signal.throwIfAborted()
      const { x, y, zoom } = graph.viewport.value
      return { nodeId: node.id, viewport: { x, y, zoom } }
    },
  })

  register({
    ...saveOutputTool,
    async execute({ handleId, path }, { signal }) {
      // Comes first, so that a refused path doesn't make the node save.
      assertAgentMayWrite(path)
      // Listeners may still replace or add outputs, so the lookup has to wait for them.
      await nodeEventsOf(graph, node.id).emit('save')
      signal.throwIfAborted()
      // Matched by identity with the output now held under that port. A port without one gives
      // undefined, which no savable output equals.
      const savable = savableOutputs(node).find(({ output }) => output === node.data.outputs?.[handleId])
      if (!savable) throw failure('没有可保存的输出，请先读取节点 outputs/ports')
      await saveOutputAsFile(files(), savable, path, signal)
      const { owner, project } = getWorkspaceScope()
      // Reached only after the write has succeeded, since a failure throws past it.
      announceNameChange({ directory: workspaceStorageKey(owner, project), path })
      return { path, dataType: savable.output.dataType }
    },
  })
}
