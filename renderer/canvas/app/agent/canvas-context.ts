import { until } from '@vueuse/core'
import { nextTick } from 'vue'
import { isCanvasStop, isMediaWork } from '#contracts/agent/canvas-control'
import { isCanvasReadTool, isPanelTool } from '#contracts/agent/canvas-schemas'
import { failure, messageOf } from '#contracts/errors'
import { untilAborted } from '#contracts/until-aborted'
import { folderOf } from '#contracts/workspace/workspace-path'
import type { OpenCanvas } from '#renderer/canvas/core/commands/canvas-command'
import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { GROUP_TYPE } from '#renderer/canvas/core/groups/group-frames'
import { canAddNode, nodeKinds } from '#renderer/canvas/core/kinds/node-kinds'
import { pluginKindsSettled } from '#renderer/canvas/core/kinds/plugin-kinds'
import { lateBodies, waitForNodeBody } from '#renderer/canvas/core/node/node-bodies'
import type { AgentCanvasContext, CanvasToolCall } from '#renderer/canvas/core/services/canvas-services'
import type { CanvasSaving } from '#renderer/canvas/editing/saving/use-canvas-saving'
import { isUploading } from '#renderer/canvas/node-kit/intake/upload-entries'
import type { CanvasList } from '#renderer/canvas/workbench/canvas-list/use-canvas-list'
import { createScopedWorkspaceFileClient } from '#renderer/files'
import { translateUi } from '#renderer/i18n'
import { inUsersHands } from '#renderer/keys'
import { getWorkspaceScope } from '#renderer/scope'
import { getActiveCanvasHandle } from './control/active-canvas-handle.ts'
import { runSerialPerProject } from './control/run-serial-per-project.ts'
import { findOperation, runOperation } from './operations/run-operation.ts'
import { historyOf, viewOf } from './operations/view-operations.ts'
import { createCanvasReadTools } from './reading/read-tools.ts'

/** One open canvas, as agents need it. */
export type DrivenCanvas = { canvas: OpenCanvas; flushSave: CanvasSaving['flushSave'] }

export type AgentCanvasToolsOptions = {
  list: CanvasList
  /** Opens a canvas behind the one in front, unless it is open. */
  open: (canvasId: string, signal: AbortSignal) => Promise<DrivenCanvas>
  /** Aborts when the project closes. */
  workspaceSignal: AbortSignal
}

/** Makes the contexts through which a project's canvases are driven. Each begins on one canvas and follows its calls. */
export function useAgentCanvasTools({ list, open, workspaceSignal }: AgentCanvasToolsOptions) {
  const project = getWorkspaceScope()
  const readers = new WeakMap<CanvasGraph, ReturnType<typeof createCanvasReadTools>>()

  async function read(canvas: OpenCanvas, call: CanvasToolCall, signal: AbortSignal) {
    const { graph } = canvas
    await nextTick()
    const nodeIds = call.name === 'getNodeTools' && call.args?.nodeIds
    if (Array.isArray(nodeIds)) for (const id of nodeIds) await waitForNodeBody(graph, String(id), signal)
    if (!readers.has(graph)) readers.set(graph, createCanvasReadTools({ graph, ...listsOf(list) }))
    const answer = await readers.get(graph)!(call, canvas.id(), signal)
    if (call.name !== 'getCanvas') return answer
    canvas.history.commit()
    return { ...answer, view: viewOf(canvas.settings), history: historyOf(canvas) }
  }

  function operate(canvas: OpenCanvas, call: CanvasToolCall, signal: AbortSignal) {
    const files = createScopedWorkspaceFileClient(canvas.directory())
    return runOperation({ canvas, graph: canvas.graph, list, files, signal }, call)
  }

  return function contextOf(start: DrivenCanvas): AgentCanvasContext {
    let followed = start

    /** `ofProject` leaves out the canvas's own signal: an operation may close that canvas itself. */
    async function run(call: CanvasToolCall, ofProject: AbortSignal) {
      const { canvas, flushSave } = followed
      lateBodies(canvas.graph).calls.value++ // one that has rested behind others gets its bodies back meanwhile
      const signal = AbortSignal.any([ofProject, canvas.signal()])
      // an agent is told of all kinds of node, also right after the project has opened
      if (!isCanvasStop(call))
        await untilAborted(until(pluginKindsSettled).toBe(true, { timeout: 30_000 }), signal)
      signal.throwIfAborted()
      if (isCanvasReadTool(call.name)) return read(canvas, call, signal)
      if (isPanelTool(call.name)) return callPanel(call, signal)
      if (isCanvasStop(call)) return operate(canvas, call, signal)
      if (isInUsersHands(canvas)) throw inUsersHands()

      const { leads, unsaved } = findOperation(call.name)
      // a file on its way into one node is no reason to refuse a change of another
      const save = async () => unsaved || flushSave(undefined, ({ id }) => isUploading(id))
      const answer = await operate(canvas, call, leads ? ofProject : signal).catch(async error => {
        await save().catch(() => undefined) // the operation's own failure says more; the canvas shows this one
        throw isUnexplained(error) ? failure('用户停止了这项操作，或移除了它的节点', 409) : error
      })
      if (leads) followed = await open(answer as string, workspaceSignal)
      await save()
      ofProject.throwIfAborted()
      return leads ? read(followed.canvas, { name: 'getCanvas' }, ofProject) : answer
    }

    return {
      get id() {
        return followed.canvas.id()
      },
      fork: () => contextOf(followed),
      getNodeLabel(nodeId) {
        const label = followed.canvas.graph.findNode(nodeId)?.data.label
        return typeof label === 'string' && label.trim() ? label : undefined
      },
      call(call, own) {
        const signal = own ? AbortSignal.any([workspaceSignal, own]) : workspaceSignal
        // what is to be stopped may be the very call that holds the queue
        const isBeside = isCanvasStop(call) || isMediaWork(call)
        return isBeside ? run(call, signal) : runSerialPerProject(project, () => run(call, signal))
      },
    }
  }
}

/** Whoever stops work on the page has no need of a reason. */
const isUnexplained = (error: unknown) => messageOf(error) === messageOf(AbortSignal.abort().reason)

const isInUsersHands = ({ graph, settings }: OpenCanvas) =>
  Boolean(settings.busyWith) || graph.nodes.value.some(node => node.dragging || node.resizing)

async function callPanel(call: CanvasToolCall, signal: AbortSignal) {
  const handle = getActiveCanvasHandle()
  if (!handle) throw failure('工作台尚未就绪', 409)
  return (await handle.call(call, signal)).result
}

const listsOf = ({ canvases, folders }: CanvasList) => ({
  canvases: () => canvases.value.map(({ id, name }) => ({ id, name })),
  folders: () =>
    [...new Set([...folders.value, ...canvases.value.map(({ id }) => folderOf(id))])].filter(Boolean).sort(),
  nodeTypes: () =>
    [...nodeKinds.value.filter(({ type }) => canAddNode(type)), { type: GROUP_TYPE, label: '分组' }].map(
      ({ type, label }) => ({ type, label: translateUi(label) }),
    ),
})
