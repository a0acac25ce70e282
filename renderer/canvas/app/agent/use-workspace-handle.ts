import { onScopeDispose } from 'vue'
import { assertCanvasControlTarget, isCanvasStop } from '#contracts/agent/canvas-control'
import { isCanvasReadTool, isPanelTool } from '#contracts/agent/canvas-schemas'
import { failure, type StatusError } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { parseJson, recordOf, recordsOf } from '#contracts/json'
import { untilAborted } from '#contracts/until-aborted'
import { isWorkspacePath } from '#contracts/workspace/workspace-path'
import type { useOpenCanvases } from '#renderer/canvas/app/use-open-canvases'
import type { AgentCanvasContext, CanvasToolCall } from '#renderer/canvas/core/services/canvas-services'
import { provideCanvasServices } from '#renderer/canvas/core/services/use-canvas-service'
import type { CanvasList } from '#renderer/canvas/workbench/canvas-list/use-canvas-list'
import { createScopedWorkspaceFileClient } from '#renderer/files'
import { workInScope } from '#renderer/scope'
import { useAgentCanvasTools } from './canvas-context.ts'
import { setActiveCanvasHandle, type WorkspaceCanvasHandle } from './control/active-canvas-handle.ts'
import { retainedPathsOf } from './control/retained-paths.ts'
import { waitFor } from './control/wait-for.ts'
import { callPanelTool, type WorkspacePanels } from './control/workspace-panels.ts'

export type WorkspaceHandleOptions = {
  directory: string
  canvases: ReturnType<typeof useOpenCanvases>
  list: CanvasList
  panels: WorkspacePanels
}

/** Lets agents, and components that act like them, drive the project of the calling component. */
export function useWorkspaceHandle({ directory, canvases, list, panels }: WorkspaceHandleOptions) {
  const { step } = workInScope()
  const closed = new AbortController()
  onScopeDispose(() => closed.abort(failure('工作区已关闭', 409)))
  const contextOf = useAgentCanvasTools({ list, open, workspaceSignal: closed.signal })

  const readyView = (canvasId: string) =>
    canvases.views().find(view => canvasId && view.canvas.id() === canvasId)

  async function open(canvasId: string | undefined, own: AbortSignal) {
    const signal = AbortSignal.any([own, closed.signal])
    const ready = readyView(canvasId ?? canvases.shown.value)
    if (ready) return ready
    const front = await waitFor(() => {
      if (list.loadError.value) throw failure(list.loadError.value, 409)
      return readyView(canvases.shown.value)
    }, signal)
    if (!canvasId) return front
    await step(list.operations.findCanvas(canvasId))
    await untilAborted(canvases.openBehind(canvasId), signal)
    return waitFor(() => readyView(canvasId), signal)
  }

  /** Who clicks is to see what changes. An agent's call leaves the user where they are: they may be typing. */
  async function showCanvasFor(call: CanvasToolCall) {
    if (isCanvasReadTool(call.name) || isCanvasStop(call)) return
    if (!(await step(panels.switchTo('canvas')))) throw failure('画布面板无法打开', 409)
  }

  /** A node that isn't on the canvas in front may be on one that the user has left. */
  async function lookElsewhere(error: StatusError, signal: AbortSignal): Promise<never> {
    const id = error.missingNode as string | undefined
    if (id === undefined) throw error
    const files = createScopedWorkspaceFileClient(directory)
    // the file also names the nodes that were deleted there
    async function isStoredOn(path: string) {
      const text = await step(files.readText(path, undefined, signal)).catch(() => '')
      return (
        text.includes(JSON.stringify(id)) &&
        recordsOf(recordOf(parseJson(text)).nodes).some(node => node.id === id)
      )
    }
    for (const canvas of list.canvases.value) {
      const view = readyView(canvas.id)
      const isThere = view ? view.canvas.graph.findNode(id) : await isStoredOn(canvas.id)
      if (isThere) throw failure(msg`节点 ${id} 在画布“${canvas.id}”上；请先用 switchCanvas 切换到那里`, 409)
    }
    throw error
  }

  const dispatchWorkspaceCall: WorkspaceCanvasHandle['call'] = async (call, own) => {
    const signal = AbortSignal.any([own, closed.signal])
    signal.throwIfAborted()
    if (isPanelTool(call.name))
      return { result: await step(callPanelTool(panels, call.name, call.args ?? {}, signal)) }
    // what is to be stopped may run on a canvas that the user has left since
    const left = isCanvasStop(call) && readyView(call.expectedCanvasId ?? '')
    const context = contextOf(left || (await open(undefined, signal)))
    if (!isCanvasStop(call)) assertCanvasControlTarget(call, { directory, canvasId: context.id })
    const result = (await context.call(call, signal).catch(error => lookElsewhere(error, signal))) ?? null
    return { result, canvasId: context.id }
  }

  function getRetainedPaths() {
    const paths = [
      ...canvases.open.value.map(({ path }) => path).filter(isWorkspacePath),
      ...canvases.views().flatMap(view => retainedPathsOf(view.look(), view.retainedNodes)),
      // one path that is none would get the whole state refused
      ...(panels.documents()?.getRetainedPaths().filter(isWorkspacePath) ?? []),
    ]
    return [...new Set(paths)]
  }

  const shownState = () => ({
    directory,
    canvasId: canvases.shown.value || null,
    panel: panels.current(),
    document: panels.documents()?.state(),
  })

  setActiveCanvasHandle({
    getState: () => ({ ...shownState(), retainedPaths: getRetainedPaths() }),
    stateRevision: () =>
      JSON.stringify([
        shownState(),
        canvases.open.value,
        canvases.views().map(view => view.changes),
        panels.documents()?.getRetainedPaths(),
      ]),
    agentCanvas: async (canvasId, signal) => contextOf(await open(canvasId, signal)),
    call: dispatchWorkspaceCall,
    async flushSave() {
      await step(Promise.resolve(panels.documents()?.flushSave()))
      await step(canvases.saveAll())
    },
  })

  function resolveCanvasContext(canvasId: string) {
    const view = readyView(canvasId)
    return view && contextOf(view)
  }

  const inView = (context: AgentCanvasContext): AgentCanvasContext => ({
    get id() {
      return context.id
    },
    getNodeLabel: context.getNodeLabel,
    fork: () => inView(context.fork()),
    call: (call, signal) => showCanvasFor(call).then(() => context.call(call, signal)),
  })

  provideCanvasServices({
    resolveCanvasContext,
    canvas() {
      const context = resolveCanvasContext(canvases.shown.value)
      return context && inView(context)
    },
  })
}
