import { nextTick } from 'vue'
import { failure } from '#contracts/errors'
import type { Size } from '#renderer/canvas/core/graph/box'
import type { CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { assertLocalImageSize, fitsLocalLimits } from '#renderer/canvas/node-kit/media/image-limits'
import type { Picture } from '#renderer/canvas/tools/image-tools/picture'
import { newPicture, orFail } from '#renderer/canvas/tools/image-tools/source-picture'
import { translateUi } from '#renderer/i18n'
import {
  assertStroke,
  createMarks,
  NOTHING_DRAWN,
  type ImageMarkStroke,
  type MarkMode,
  type Marks,
} from './marks.ts'
import { keepTextInside, markedPicture } from './paint-marks.ts'

type NewMarks = (mode: MarkMode, size: Size) => Marks

/** What the user draws is kept; an agent begins with an empty picture. A region of each kind is kept for itself. */
export const keptMarks =
  ({ keep, regionEdit }: Picture): NewMarks =>
  (mode, size) => {
    const kind = mode === 'inpaint' ? ` ${regionEdit() ?? 'mask'}` : ''
    return createMarks(mode, size, keep(`image:${mode}${kind}`, NOTHING_DRAWN).written)
  }

const isAgents = ({ tool }: Picture) => tool.value?.newMarks === createMarks

export async function openMarks(
  picture: Picture,
  work: CanvasWork,
  mode: MarkMode,
  newMarks: NewMarks = createMarks,
) {
  const reading = picture.files().readImageSize(picture.image()!.url, work.signal)
  const { width, height } = await work.step(orFail(reading, '原图无法读取，请下载后重新上传'))
  if (mode === 'inpaint' && !fitsLocalLimits(width, height))
    throw failure('图片超过局部编辑上限（单边 8192 像素、合计 3600 万像素）')
  assertLocalImageSize(width, height)
  const marks = newMarks(mode, { width, height })
  picture.open({ id: `image:${mode}`, marks, newMarks })
  return marks
}

/** A copy of the picture with the marks on it becomes a node beside it. */
export const saveMarks = (picture: Picture, work: CanvasWork, marks: Marks) =>
  picture.withSource(work, async image => {
    const png = await work.step(markedPicture(marks, image))
    const { nodeIds, paths } = await picture.addMedia(work, {
      media: [newPicture(picture.node, translateUi('标记'), png, marks.size)],
      beside: picture.node,
      untidy: '标记临时文件清理失败',
    })
    // an agent's marks leave the drawing alone that the user has begun
    if (isAgents(picture)) picture.dismiss()
    else picture.end()
    return { nodeId: nodeIds[0]!, path: paths[0]! }
  })

export type MarksCall = {
  mode: MarkMode
  action: 'set' | 'append' | 'undo' | 'redo' | 'clear' | 'save' | 'cancel'
  strokes: ImageMarkStroke[]
}

/** What an agent draws. All strokes are checked before the first is drawn. */
export async function editMarks(picture: Picture, { mode, action, strokes }: MarksCall, signal: AbortSignal) {
  if (picture.busy.value) throw failure('图片正在处理，请稍后重试', 409)
  const open = picture.tool.value?.marks
  if (action === 'cancel') {
    if (open) picture.close()
    return { editing: false }
  }
  const options = { signal, refusal: '图片编辑器尚未就绪，请确认原图已加载' }
  // what takes away the user's strokes begins another drawing, and theirs is kept
  const isReplaced = (action === 'set' || action === 'clear') && !isAgents(picture)
  const marks =
    open?.mode === mode && !isReplaced
      ? open
      : await picture.work(work => openMarks(picture, work, mode), options)
  await nextTick() // the functions of a redraw come with its bar
  const regionEdit = picture.regionEdit() ?? 'mask'
  for (const stroke of strokes) assertStroke(stroke, marks, regionEdit)

  if (action === 'save') {
    if (mode !== 'mark' || !marks.hasMarks.value)
      throw failure('请先添加标记，蒙版模式通过节点生成工具另行提交')
    return picture.work(work => saveMarks(picture, work, marks), options)
  }
  if (action === 'set') marks.clear()
  if (action === 'set' || action === 'append')
    marks.commit(...strokes.map(stroke => keepTextInside(stroke, marks.size)))
  else marks[action]()
  return {
    mode,
    ...marks.size,
    strokeCount: marks.position.value,
    historyLength: marks.history.value.length,
    regionEdit,
  }
}
