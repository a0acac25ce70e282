/*
 * Connects one node to the canvas-wide element pick. Toggling opens the pick for the node's
 * reference pictures; a drawn box then comes back as a cut, whose result is placed beside the
 * node, wired into it and mentioned in its prompt. The pick follows the references as they change,
 * and ends when the node's selection changes or the calling scope goes.
 */
import { ElMessage } from 'element-plus'
import { computed, nextTick, onScopeDispose, watch, type Ref } from 'vue'
import { failure } from '#contracts/errors'
import { useCanvasGraph, type GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import type { TargetInputValue } from '#renderer/canvas/core/ports/data-flow'
import { encodeReferenceKey } from '#renderer/canvas/core/ports/reference-keys'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { useCanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { bringIntoView } from '#renderer/canvas/editing/placing/show-nodes'
import { useNewMediaBlock } from '#renderer/canvas/editing/use-new-media-block'
import { referencePick } from '#renderer/canvas/node-kit/reference-pick'
import { translateUi } from '#renderer/i18n'
import { showNodeErrorNotice } from '#renderer/kit'
import { elementPick, type ElementCut } from './element-pick.ts'

const CHANGED = '参考图已变化，请重新框选'

/** What the node uses, and whether its prompt speaks of it. */
type PickedReferences = {
  references: Readonly<Ref<readonly TargetInputValue[]>>
  isMentioned: (key: string) => boolean
}

/** Lets the user cut a part out of one of a node's reference pictures: it becomes a reference of its own. */
export function useElementPick(
  node: GraphNode,
  references: PickedReferences,
  insertReference: (key: string) => void,
) {
  const graph = useCanvasGraph()
  const pick = elementPick(graph)
  const beginWork = useCanvasWork()
  const addMedia = useNewMediaBlock()

  // A wire whose source has no picture yet doesn't count, so the user can't be asked to draw on
  // nothing.
  const pictures = () =>
    references.references.value.filter(({ dataType, value }) => dataType === 'IMAGE' && value)
  const sources = computed(() => pictures().map(({ source }) => source))
  const active = computed(() => pick.state.value?.targetId === node.id)

  async function add(sourceId: string, cut: ElementCut) {
    // A function, not a value: each call looks the picture up anew, so a reference that was
    // unwired or replaced in the meantime is noticed.
    const media = () => pictures().find(({ source }) => source === sourceId)?.value as MediaValue | undefined
    const source = graph.findNode(sourceId)
    // The source can have gone since the pick was opened.
    if (!source || !media()) throw failure(CHANGED, 409)
    const work = beginWork({ nodes: [node, source], unchanged: media, message: CHANGED })
    const { nodeIds } = await addMedia(work, {
      media: [await cut(source, media()!, work)],
      beside: node,
      place: { side: 'left', gap: 120 },
      connectInto: 'in',
    })
    // One picture went in, so the first new node is the one to refer to.
    const key = encodeReferenceKey({ source: nodeIds[0]!, sourceHandle: 'image' })
    // the node may speak of a new wire by itself
    await nextTick()
    // Without this check, a prompt that took up the new wire by itself would mention it twice.
    if (!references.isMentioned(key)) insertReference(key)
  }

  // Failures are shown here and go no further, so the pick stays open and the user can draw
  // another box.
  const start = () =>
    pick.start(node.id, sources.value, (sourceId, cut) =>
      add(sourceId, cut).catch(error => showNodeErrorNotice(error, '局部元素提取失败')),
    )
  const stop = () => pick.end(node.id)
  // Starting again replaces the set of sources while the pick is open. Once the last picture is
  // gone there is nothing left to draw on, and it ends.
  watch(sources, ids => active.value && (ids.length ? start() : stop()))
  // Both selecting and deselecting end it. As stop names this node, a pick that belongs to another
  // one is left alone.
  watch(() => node.selected, stop)
  onScopeDispose(stop)

  return {
    active,
    stop,
    toggle() {
      if (active.value) return stop()
      if (!sources.value.length) return void ElMessage.info(translateUi('先连上一张参考图，再框选局部元素'))
      // Drops a reference pick on this canvas, so that the two kinds of picking aren't open
      // together.
      referencePick(graph).value = undefined
      start()
      void bringIntoView(graph, sources.value.slice(0, 1), { gently: true }) // a banner leads back
    },
  }
}
