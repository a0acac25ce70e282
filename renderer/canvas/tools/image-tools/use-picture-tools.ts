import { nextTick, ref, watch } from 'vue'
import { failure } from '#contracts/errors'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import { useCanvasToolAction } from '#renderer/canvas/node-kit/tool-actions/use-tool-action'
import { assertNobodyWrites } from '#renderer/keys'
import { setImagePreviewTool } from './function-texts.ts'
import { canRunPictureAction, runPictureAction } from './picture-actions.ts'
import { pictureFunctions } from './picture-functions.ts'
import { usePicture, type PictureHost } from './picture.ts'

export type PictureTools = ReturnType<typeof usePictureTools>

/** In the body of a node with a picture: all tools for it, for the palette, for agents and for `PictureFrame`. */
export function usePictureTools(context: NodeContext, host: PictureHost) {
  const { node, nodeTools, nodeEvent } = context
  const picture = usePicture(context, host)

  useCanvasToolAction(node, {
    available: id => canRunPictureAction(picture, id),
    run: id => runPictureAction(picture, id),
  })
  for (const told of pictureFunctions)
    nodeTools.register({ ...told, execute: (args, { signal }) => told.execute(picture, args, signal) })

  /** The picture is shown as large as the window. */
  const preview = ref(false)
  nodeTools.register({
    ...setImagePreviewTool,
    async execute({ open }, { signal }) {
      if (open && !host.image()) throw failure('节点尚无可预览图片')
      if (open) assertNobodyWrites()
      preview.value = open
      await nextTick()
      signal.throwIfAborted()
      return { open: preview.value }
    },
  })

  // what was drawn stays: an agent draws on nodes that aren't selected, and the user may come back
  watch(
    () => node.selected,
    selected => selected || picture.tool.value?.marks || picture.close(),
  )
  // a region that was drawn for one kind of model means nothing to the other
  watch(
    () => host.regionEdit() ?? 'mask',
    () => {
      const { marks, newMarks } = picture.tool.value ?? {}
      if (marks?.mode === 'inpaint') picture.note({ marks: newMarks!('inpaint', marks.size) })
    },
  )
  nodeEvent.on('leave', () => {
    if (picture.working.value && picture.tool.value) throw failure('图片处理中，请稍后删除节点', 409)
  })

  return { ...picture, preview }
}
