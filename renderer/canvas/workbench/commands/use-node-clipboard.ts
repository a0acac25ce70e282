import { until, useEventListener } from '@vueuse/core'
import type { Ref } from 'vue'
import { isRecord } from '#contracts/json'
import type { CanvasPoint } from '#creative-core/canvas-document'
import type { OpenCanvas } from '#renderer/canvas/core/commands/canvas-command'
import { runAlone } from '#renderer/canvas/core/commands/run-alone'
import { findCommand, runCommand } from './canvas-commands.ts'
import { canAddNode } from '#renderer/canvas/core/kinds/node-kinds'
import { isForCanvas } from '#renderer/keys'
import { isModalOpen, readPageClipboardText, showErrorToast, TEXT_ENTRY } from '#renderer/kit'
import { isNodeMarker } from '#renderer/canvas/editing/copying/clipboard-record'
import { copiesUnderWay } from '#renderer/canvas/editing/copying/copy-nodes'
import { pasteNodes } from '#renderer/canvas/editing/copying/paste-nodes'
import { pasteAsText } from '#renderer/canvas/editing/copying/paste-texts'
import { unreadableClipboard } from '#renderer/canvas/node-kit/intake/clipboard-media'

export type NodeClipboardOptions = {
  canvas: OpenCanvas
  element: Readonly<Ref<HTMLElement | null>>
  /** The user works on this canvas now. */
  active: Readonly<Ref<boolean>>
  /** Takes what is on the clipboard and isn't nodes. */
  pasteFiles: (at: CanvasPoint, text: string) => Promise<unknown>
}

/**
 * Copied nodes travel as a short text on the system's clipboard, by the keys and menus of the system as well. Comes
 * before whoever takes pasted texts.
 */
export function useNodeClipboard({ canvas, element, active, pasteFiles }: NodeClipboardOptions) {
  const isMeant = (event: Event) => active.value && isForCanvas(event, element.value)
  const copy = findCommand('copy')!
  const isCopying = () => copiesUnderWay.value > 0 || canvas.settings.busyWith === copy.id
  const copies = (event: Event) => isMeant(event) && copy.applies!(canvas)

  useEventListener(document, 'beforecopy' as 'copy', event => copies(event) && event.preventDefault())
  useEventListener(document, 'copy', event => {
    if (!copies(event)) return
    event.preventDefault()
    void runCommand(canvas, copy)
  })
  // a press on a node would leave words marked, and these would be copied in its place; its own are for its controls
  const unmark = ({ target }: PointerEvent) => {
    const node = (target as Element).closest('.vue-flow__node')
    const marked = getSelection()
    if (!node || marked?.isCollapsed !== false) return
    const isOnControl = (target as Element).closest('.nodrag') !== null
    if (!isOnControl || !node.contains(marked.anchorNode)) marked.removeAllRanges()
  }
  useEventListener(canvas.graph.vueFlowRef, 'pointerdown', unmark, { capture: true })
  let isHeld = false
  const noteKey = ({ type, repeat }: KeyboardEvent) => (isHeld = type === 'keydown' && repeat)
  useEventListener(window, ['keydown', 'keyup'], noteKey, { capture: true })
  // nodes are for the canvas, also from within a field, unless they are texts: their marker would say nothing there
  const pasteMarker = async (event: ClipboardEvent) => {
    const text = event.clipboardData?.getData('text/plain') ?? ''
    const isForNodes = isNodeMarker(text)
    // what is being copied isn't on the clipboard yet
    const comesEarly = isCopying() && (isForNodes || isMeant(event))
    // a key that is held repeats words, and pastes anything else once
    const isAgain = isHeld && (isForNodes || isMeant(event))
    if (!comesEarly && !isForNodes && !isAgain) return
    event.preventDefault()
    event.stopPropagation()
    const at = canvas.pointer()
    const isInField = (event.target as Element).closest(TEXT_ENTRY) !== null && !isMeant(event)
    if (isInField && isForNodes && (await pasteAsText(event, text))) return
    if (!isAgain && !isModalOpen()) await pasteOrTell(at, comesEarly ? undefined : text, isInField)
  }
  useEventListener(document, 'paste', pasteMarker, { capture: true })

  async function paste(at: CanvasPoint, text?: string, unselected?: boolean) {
    const marker = text ?? (await readPageClipboardText())
    if (!isNodeMarker(marker)) return pasteFiles(at, marker).catch(explainRefusal)
    const signal = canvas.signal()
    const target = { directory: canvas.directory(), at, canAddNode, unselected, signal }
    await canvas.history.batch(() => pasteNodes(canvas.graph, marker, target))
  }

  /** Whether anything was pasted. Who writes in a field goes on there, and has nothing selected. */
  async function pasteOrTell(at: CanvasPoint, text?: string, isInField?: boolean) {
    const signal = canvas.signal()
    if (!active.value) return false // nor when it comes to the front meanwhile
    await until(isCopying).toBe(false)
    if (!active.value || signal.aborted || canvas.settings.busyWith) return false
    try {
      await runAlone(canvas, 'paste', () => paste(at, text, isInField))
      return !signal.aborted
    } catch (error) {
      if (!signal.aborted) showErrorToast(error, '节点粘贴失败')
      return false
    }
  }

  return { paste, pasteOrTell }
}

function explainRefusal(error: unknown): never {
  throw isRecord(error) && error.name === 'NotAllowedError' ? unreadableClipboard() : error
}
