import { nextTick, watch, type ComputedRef } from 'vue'
import type { OpenCanvas } from '#renderer/canvas/core/commands/canvas-command'
import { findNodeKind } from '#renderer/canvas/core/kinds/node-kinds'
import type { NodeData } from '#renderer/canvas/core/node/node-data'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { createScopedWorkspaceFileClient } from '#renderer/files'
import { translateUi } from '#renderer/i18n'
import { showErrorToast } from '#renderer/kit'
import type { PendingCanvasInsert } from '#renderer/page'
import { placeInView } from './place-in-view.ts'
import { showNodes } from './show-nodes.ts'

type InsertOptions = {
  canvas: OpenCanvas
  active: ComputedRef<boolean>
  save: () => Promise<unknown>
}

/** Places what another page of the studio has handed over, saves, and says so. A node that is there already stays alone. */
export function usePendingInsert({ canvas, active, save }: InsertOptions) {
  const pending = useCanvasService('pendingCanvasInsert')
  const acknowledge = useCanvasService('pendingCanvasInsertAck')

  async function place(insert: PendingCanvasInsert) {
    const { graph, history } = canvas
    const signal = canvas.signal()
    const placed = () => graph.nodes.value.some(({ data }) => data.quorvexInsertId === insert.id)
    try {
      await nextTick() // the canvas's own nodes come first
      const pixels = placed() ? undefined : await pixelsOf(insert, canvas)
      signal.throwIfAborted()
      if (!placed()) {
        const id = crypto.randomUUID()
        await history.batch(() => {
          const node = nodeFor(insert)
          const { size } = findNodeKind(node.type)!
          // it then has its proportion, and its room, from the first moment
          if (pixels) node.data.mediaPixels = pixels
          const width = pixels?.height ? (size.height * pixels.width) / pixels.height : size.width
          graph.addNodes({ id, position: placeInView(graph, { ...size, width }), ...node })
        })
        void showNodes(graph, [id])
      }
      await save()
      acknowledge(insert.id, insert.kind)
    } catch (error) {
      if (!signal.aborted) showErrorToast(error, '画布尚未就绪')
    }
  }

  watch([() => pending.value, active], ([insert, ready]) => insert && ready && void place(insert), {
    immediate: true,
    flush: 'post',
  })
}

async function pixelsOf(insert: PendingCanvasInsert, { directory, signal }: OpenCanvas) {
  if (insert.kind === 'text') return
  if (insert.kind === 'video') return { width: insert.width, height: insert.height }
  const files = createScopedWorkspaceFileClient(directory())
  return files.readImageSize(insert.path, signal()).catch(() => undefined)
}

function nodeFor(insert: PendingCanvasInsert): { type: string; data: NodeData } {
  const label = (fallback: string) => translateUi(insert.label ?? fallback)
  const data = { quorvexInsertId: insert.id }
  if (insert.kind === 'text') {
    const text = { dataType: 'STRING' as const, value: insert.text }
    return {
      type: 'remote-textNode',
      data: { ...data, label: label('案例提示词'), text: insert.text, outputs: { text } },
    }
  }
  const { path: url, mimeType } = insert
  if (insert.kind === 'image') {
    const image = { dataType: 'IMAGE' as const, value: { url, mimeType } }
    return { type: 'remote-imageNode', data: { ...data, label: label('案例参考图'), outputs: { image } } }
  }
  const video = { dataType: 'VIDEO' as const, value: { url, mimeType, duration: insert.duration } }
  return { type: 'remote-videoNode', data: { ...data, label: label('视频'), outputs: { video } } }
}
