import { computed, reactive, ref, watch } from 'vue'
import { STORYBOARD_TYPE } from '#creative-core/storyboard/storyboard-document'
import { selectOnly, useCanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { canAddNode } from '#renderer/canvas/core/kinds/node-kinds'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { bringIntoView, nodeSelector } from '#renderer/canvas/editing/placing/show-nodes'
import {
  useCreateStoryboard,
  type StoryboardOptions,
} from '#renderer/canvas/editing/storyboards/use-create-storyboard'
import { preferText, textDocumentOf } from '#renderer/canvas/editing/texts/text-documents'
import { usePreviewReady } from '#renderer/canvas/node-kit/media/use-preview-ready'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import { useCanvasToolAction } from '#renderer/canvas/node-kit/tool-actions/use-tool-action'
import type { WorkspaceFileClient } from '#renderer/files'
import { awaitField, isFieldAwaited, loseField, takeTyped } from '#renderer/keys'
import { showErrorToast } from '#renderer/kit'
import { asMarkdown } from '#renderer/markdown'
import { textNodeBackgrounds } from './text-styles.ts'
import { useTextWriting } from './use-text-writing.ts'

/**
 * Nobody can read what they write at a smaller zoom. It's well below the common 0.5, as a view that moves to a new node
 * zooms out a little on its way.
 */
const SMALLEST_TEXT = 0.4

export type TextNode = ReturnType<typeof useTextNode>

/** A text node's document, what is being done to it, and how it is shown. */
export function useTextNode(context: NodeContext) {
  const { node } = context
  const graph = useCanvasGraph()
  const document = textDocumentOf(graph, node)
  const writing = useTextWriting(context, document)
  const view = reactive({ editing: false, expanded: false, fullscreen: false })
  const blank = computed(() => !/\S/.test(document.text.value))

  const inSight = usePreviewReady(node)
  watch(inSight, seen => seen && preferText(graph, node), { immediate: true })
  watch(
    () => !node.selected || writing.generating.value,
    ended => ended && (view.editing = false),
  )

  /** Of the editor in the node. */
  const place = nodeSelector(node.id)
  /** The user was faster than the editor, and has gone elsewhere. */
  function writeTyped() {
    const typed = document.loaded.value ? takeTyped(place) : []
    if (typed.length) document.edit(document.text.value + asMarkdown(typed))
  }

  // each stretch of typing is one step of undo on the canvas; within it, the editor has steps of its own
  watch(
    () => view.editing || view.expanded,
    typing => {
      if (typing) return
      writeTyped()
      document.rest('user')
    },
    { flush: 'sync' }, // before undo takes the node away
  )

  const workspaceFiles = useCanvasService('workspaceFiles')
  const uiActive = useCanvasService('canvasUiActive')
  const createStoryboardFromNode = useCreateStoryboard()
  const toStoryboard = (options?: StoryboardOptions) =>
    createStoryboardFromNode(node, node, document.text.value, options)
  const creating = ref(false)
  const canMakeStoryboard = () =>
    canAddNode(STORYBOARD_TYPE) && writing.free.value && !blank.value && !creating.value

  async function makeStoryboard() {
    if (!canMakeStoryboard()) return
    creating.value = true
    await toStoryboard().catch(error => showErrorToast(error, '生成分镜失败'))
    creating.value = false
  }
  useCanvasToolAction(node, {
    available: id => id === 'text:storyboard' && uiActive.value && canMakeStoryboard(),
    beforeOpen: () => (view.editing = false),
    run: makeStoryboard,
  })

  context.nodeEvent.on('rest', () => {
    const isOpen = view.editing || view.expanded || creating.value
    return !isOpen && writing.outcome.value === 'idle'
  })

  const expand = () => Object.assign(view, { editing: false, expanded: true, fullscreen: true })

  return {
    place,
    writeTyped,
    document,
    writing,
    view,
    blank,
    inSight,
    text: computed({ get: () => document.text.value, set: document.edit }),
    /** Made when the text is first seen, and the same from then on: a new one would build its views anew. */
    files: computed<WorkspaceFileClient | undefined>(
      made => made ?? (inSight.value ? workspaceFiles() : undefined),
    ),
    background: computed({
      get: () => textNodeBackgrounds.find(color => color === node.data.background) ?? '',
      set(color: string) {
        if (color) node.data.background = color
        else delete node.data.background
      },
    }),
    toStoryboard,
    canMakeStoryboard,
    makeStoryboard,
    expand,
    collapse: () => Object.assign(view, { expanded: false, fullscreen: false }),
    async startEditing() {
      selectOnly(graph, [node])
      awaitField(place)
      await document.ready()
      if (!node.selected || !isFieldAwaited(place)) return writeTyped()
      if (writing.generating.value) {
        takeTyped(place)
        return loseField()
      }
      if (!document.loaded.value || document.conflict.value) return void expand() // where it can be read and copied
      if (graph.viewport.value.zoom < SMALLEST_TEXT) await bringIntoView(graph, [node.id], { duration: 0 })
      view.editing = true
    },
  }
}
