import { useEventListener } from '@vueuse/core'
import type { Ref } from 'vue'
import { canvasTree } from '#creative-core/canvas-groups'
import { generalSettings } from '#renderer/app-settings'
import type { OpenCanvas } from '#renderer/canvas/core/commands/canvas-command'
import { selectNodes } from '#renderer/canvas/core/graph/select-nodes'
import { byTypist, hasSteppedTo, isForCanvas, turnToCanvas } from '#renderer/keys'
import { defaultCanvasShortcuts, matchesShortcut } from '#renderer/shortcuts'
import { commandForKeys, findCommand, runCommand } from './canvas-commands.ts'

/** What the system itself selects, copies, pastes and deletes by. */
const SYSTEM_SELECT_ALL = 'Ctrl+KeyA / Meta+KeyA'
const SYSTEM_COPY = 'Ctrl+KeyC / Meta+KeyC'
const SYSTEM_PASTE = 'Ctrl+KeyV / Meta+KeyV'
const SYSTEM_DELETE = 'Delete'

/** Runs commands by the user's own shortcuts, while nothing else has a claim on the keys. */
export function useCommandKeys(
  canvas: OpenCanvas,
  element: Ref<HTMLElement | null>,
  active: Readonly<Ref<boolean>>,
) {
  function commandFor(event: KeyboardEvent) {
    const shortcuts = generalSettings.value.canvasShortcuts
    const deletes =
      shortcuts.delete === defaultCanvasShortcuts.delete && matchesShortcut(event, SYSTEM_DELETE)
    return commandForKeys(event, shortcuts) ?? (deletes ? findCommand('delete') : undefined)
  }
  /** After their last press in a node, the user has dropped something, or pressed a port, a menu's entry or the like. */
  let hasGoneOn = false
  useEventListener(
    window,
    ['pointerdown', 'drop'],
    ({ type, target }) => {
      const pressed = (target as Element).closest('.vue-flow__node, .vue-flow__handle')
      hasGoneOn = type === 'drop' || !pressed?.matches('.vue-flow__node')
    },
    { capture: true },
  )
  /** Who has just watched a film in one node doesn't mean another that is selected. */
  function isInOther({ target }: Event) {
    if (hasGoneOn && !hasSteppedTo) return false // only the focus has stayed there
    const { nodes, getSelectedNodes } = canvas.graph
    const id = (target as Element).closest<HTMLElement>('.vue-flow__node')?.dataset.id
    const chosen = canvasTree(nodes.value).withMembers(getSelectedNodes.value)
    return id !== undefined && !chosen.some(node => node.id === id)
  }
  useEventListener(window, 'keydown', onKeydown)
  // panels keep their keys to themselves, but these count there too
  useEventListener(
    window,
    'keydown',
    event => commandFor(event)?.fromButtons === 'first' && onKeydown(event),
    {
      capture: true,
    },
  )

  function onKeydown(event: KeyboardEvent) {
    if (!active.value) return
    const command = commandFor(event)
    if (!isForCanvas(event, element.value, !!command?.fromButtons)) return
    const selects = !command && matchesShortcut(event, SYSTEM_SELECT_ALL)
    if (command?.id === 'delete' && !canvas.settings.cutWire && isInOther(event))
      return event.preventDefault()
    // what this selects or makes is what the next Delete is for, also from within a panel; but who has pressed something
    // among the project's files may have meant all of those
    const isOnBoard = canvas.graph.vueFlowRef.value?.contains(event.target as Element)
    if (selects ? isOnBoard : command && !command.fromButtons && command.id !== 'copy') turnToCanvas()
    const pastes = matchesShortcut(event, SYSTEM_PASTE)
    const copies = matchesShortcut(event, SYSTEM_COPY) && findCommand('copy')!.applies!(canvas)
    if (selects) {
      event.preventDefault()
      const { graph } = canvas
      const all = graph.nodes.value.filter(({ hidden }) => !hidden)
      return void selectNodes(
        graph,
        all.map(({ id }) => id),
      )
    }
    // who has other keys for these doesn't want the system's
    if (!command) return pastes || copies ? event.preventDefault() : undefined
    // the system's own keys bring the clipboard with them, as an event; and copy whatever text is selected
    if (command.id === 'paste' && pastes) return
    if (command.id === 'copy' && !command.applies?.(canvas)) return
    event.preventDefault()
    if (event.repeat) return
    if (command.id === 'delete' && canvas.settings.cutWire) return canvas.settings.cutWire()
    void byTypist(() => runCommand(canvas, command))
  }
}
