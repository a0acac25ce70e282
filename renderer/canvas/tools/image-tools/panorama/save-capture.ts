import { msg } from '#contracts/i18n/message'
import type { CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import type { Picture } from '#renderer/canvas/tools/image-tools/picture'
import { derivedLabel, newPicture } from '#renderer/canvas/tools/image-tools/source-picture'
import { translateUi } from '#renderer/i18n'
import type { PanoramaPreview } from '#renderer/canvas/tools/image-stages/panorama-view'

/** What the preview sees becomes nodes that are joined to the picture; several lie in a group. */
export async function savePanoramaCapture(picture: Picture, work: CanvasWork, preview: PanoramaPreview) {
  const { node } = picture
  const { images, columns, count } = await work.step(preview.capture())
  const { nodeIds, groupId = null } = await picture.addMedia(work, {
    media: images.map(image => newPicture(node, image.label, image.blob, image)),
    beside: node,
    connectFrom: 'image',
    untidy: '全景截图中断，临时图片清理失败',
    ...(images.length > 1 && { columns, group: derivedLabel(node, translateUi(msg`全景 ${count} 宫格`)) }),
  })
  return { nodeIds, groupId, count }
}
