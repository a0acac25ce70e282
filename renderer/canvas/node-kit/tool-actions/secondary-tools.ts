import { useEventListener } from '@vueuse/core'
import {
  computed,
  inject,
  onScopeDispose,
  provide,
  shallowRef,
  watch,
  type InjectionKey,
  type Ref,
  type ShallowRef,
} from 'vue'
import type { CanvasViewport } from '#creative-core/canvas-document'
import { isChosen, useCanvasGraph, type CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { inDocumentView } from '#renderer/canvas/core/graph/document-views'
import { perCanvas } from '#renderer/canvas/core/graph/per-canvas'
import { toolSteps, type Steps } from '#renderer/canvas/core/history/tool-steps'
import {
  openEditors,
  type ClosingReason,
  type SecondaryTool,
} from '#renderer/canvas/editing/placing/open-editors'
import { nodeElement, showNodes } from '#renderer/canvas/editing/placing/show-nodes'
import { openTools } from '#renderer/canvas/node-kit/frame/place-tools'
import { isModalOpen } from '#renderer/kit'

export type SecondaryToolGroup = {
  /** The node's card. */
  anchor: () => HTMLElement | undefined
  /** Until the calling component goes. */
  register: (tool: SecondaryTool) => void
  /** What can be undone in the one that is open. */
  steps: ShallowRef<(() => Steps | undefined) | undefined>
}

const groupKey: InjectionKey<SecondaryToolGroup> = Symbol('node-secondary-tools')

/** The button of a node's toolbar that was pressed last. */
const lastPressed = perCanvas('pressedTool', () => ({
  now: undefined as { nodeId: string; button: HTMLElement } | undefined,
}))

/** In a node's body: at most one of its tools is open at a time. */
export function useNodeSecondaryTools(nodeId: string): SecondaryToolGroup {
  const graph = useCanvasGraph()
  const [open, pressed] = [openEditors(graph), lastPressed(graph)]
  const steps: SecondaryToolGroup['steps'] = shallowRef()

  function enter(tool: SecondaryTool) {
    closeTools(graph, nodeId)
    open.set(tool, nodeId)
    const button = pressed.now?.nodeId === nodeId ? pressed.now.button : undefined
    button?.setAttribute('data-secondary-node', nodeId)
    const leave = [keepInView(graph, nodeId, tool), takeUndo(graph, nodeId, () => steps.value?.())]
    return () => {
      leave.forEach(end => end())
      open.delete(tool)
      button?.removeAttribute('data-secondary-node')
    }
  }

  const group: SecondaryToolGroup = {
    steps,
    anchor: () => nodeElement(graph, nodeId)?.querySelector<HTMLElement>('.content-card') ?? undefined,
    register(tool) {
      watch(tool.open, (open, _, onCleanup) => open && onCleanup(enter(tool)), {
        immediate: true,
        flush: 'sync',
      })
    },
  }
  provide(groupKey, group)
  return group
}

/** While its node is the one that is chosen, undo is for the open tool, also when that has nothing to undo. */
function takeUndo(graph: CanvasGraph, nodeId: string, steps: () => Steps | undefined) {
  const node = graph.findNode(nodeId)!
  const inFront = toolSteps(graph)
  const own: Steps = {
    canUndo: computed(() => steps()?.canUndo.value === true),
    canRedo: computed(() => steps()?.canRedo.value === true),
    undo: () => steps()?.undo(),
    redo: () => steps()?.redo(),
  }
  const leave = () => inFront.value === own && (inFront.value = undefined)
  const unwatch = watch(
    () => isChosen(graph, node),
    chosen => (chosen ? (inFront.value = own) : leave()),
    { immediate: true, flush: 'sync' },
  )
  return () => {
    unwatch()
    leave()
  }
}

/** In the view of an open tool: what undo and redo are for. */
export function provideToolSteps(steps: () => Steps | undefined) {
  const shown = inject(groupKey)!.steps
  shown.value = steps
  onScopeDispose(() => shown.value === steps && (shown.value = undefined))
}

/** All that a panel has whose content is yet to come. */
const PANEL_BORDERS = 2

/**
 * Brings the node and the panel below it into view together when a tool opens, and again when the panel grows, until
 * the user looks elsewhere.
 */
function keepInView(graph: CanvasGraph, nodeId: string, { frame }: SecondaryTool) {
  const node = graph.findNode(nodeId)!
  let left: CanvasViewport | undefined
  const panelHeight = () => {
    const { panel } = openTools(graph)
    return isChosen(graph, node) && !inDocumentView(graph, node) && panel ? panel.height : 0
  }
  return watch(
    panelHeight,
    async height => {
      if (height <= PANEL_BORDERS || (left && left !== graph.viewport.value)) return
      left = undefined
      await showNodes(graph, [nodeId], { gently: true, frame: frame?.() })
      left = graph.viewport.value
    },
    { immediate: true, flush: 'post' },
  )
}

/**
 * In a component inside a node's body; the body itself registers with the group that it has made. Gives what closes
 * the tool, unless it is busy.
 */
export function registerSecondaryTool(shown: Ref<boolean>, busy: () => boolean, onClosed: () => void) {
  function close() {
    if (busy()) return
    shown.value = false
    onClosed()
  }
  inject(groupKey, undefined)?.register({ open: () => shown.value, close })
  return close
}

/** Around the view of a tool that is registered as a whole: its panels and dialogs are no tools of their own. */
export const provideWholeTool = () => provide(groupKey, { ...inject(groupKey)!, register() {} })

export const useSecondaryToolAnchor = () => inject(groupKey, undefined)?.anchor

/** A list or a text that is being written takes an Escape for itself, as a dialog does. */
const OWN_ESCAPE = '.popup, .el-popper, [aria-expanded=true], [data-own-escape]'

/** In a canvas view: the tools of its nodes close when the user turns to something else. */
export function useSecondaryToolClosing(graph: CanvasGraph, active: () => boolean) {
  const [open, pressed] = [openEditors(graph), lastPressed(graph)]

  function onPress({ target, defaultPrevented }: PointerEvent) {
    // the second half of the double click that has opened a tool isn't meant for the canvas
    if (defaultPrevented || !(target instanceof Element) || !active()) return
    if (target.matches('.vue-flow__pane')) return closeTools(graph, undefined, 'canvas')
    const button = target.closest<HTMLElement>('.topSlot:not(.is-replaced) :is(button, [role=button])')
    const nodeId = button?.closest<HTMLElement>('.vue-flow__node')?.dataset.id
    if (!button || !nodeId) return
    if (button !== pressed.now?.button) closeTools(graph, nodeId)
    pressed.now = { nodeId, button }
  }

  function onKey(event: KeyboardEvent) {
    if (event.key !== 'Escape' || !active()) return
    const [nodeId] = open.values()
    if (nodeId) void returnFocus(nodeId)
    if (isModalOpen() || (event.target as Element).closest?.(OWN_ESCAPE)) return
    closeTools(graph)
    if (nodeId && !open.size) event.preventDefault() // one Escape, one step back
  }

  /** What had it may go with its tool, and the next key would mean nothing. */
  async function returnFocus(nodeId: string) {
    await new Promise(requestAnimationFrame)
    if (document.activeElement === document.body && !open.size)
      nodeElement(graph, nodeId)?.focus({ preventScroll: true })
  }

  useEventListener(document, 'pointerdown', onPress, { capture: true })
  useEventListener(document, 'keydown', onKey, { capture: true })
  graph.onMoveStart(() => closeTools(graph, undefined, 'view'))
  graph.onNodeDragStart(() => closeTools(graph, undefined, 'canvas'))
  watch(active, now => now || closeTools(graph, undefined, 'canvas'))
}

/** Closes the tools of one node, or of all. */
function closeTools(graph: CanvasGraph, nodeId?: string, reason?: ClosingReason) {
  for (const [tool, owner] of [...openEditors(graph)]) if (owner === (nodeId ?? owner)) tool.close(reason)
}
