/*
 * Renders a crop, turn or mirroring of a picture to PNG and adds it to the canvas as a node of its
 * own, leaving the source as it is.
 */
import type { CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import type { Picture } from '#renderer/canvas/tools/image-tools/picture'
import { newPicture } from '#renderer/canvas/tools/image-tools/source-picture'
import { translateUi } from '#renderer/i18n'
import { geometrySize, renderImagePng, type ImageGeometry } from './image-geometry.ts'

/**
 * Gives a translation key. Mirroring goes before turning, so a picture that is both gets the
 * mirror label; with neither, it counts as a crop.
 */
export const geometryLabel = ({ turns, flipX, flipY }: ImageGeometry) =>
  flipX || flipY ? '镜像图片' : turns ? '旋转图片' : '裁剪图片'

/** The result becomes a node beside the picture. */
export const saveGeometry = (picture: Picture, work: CanvasWork, geometry: ImageGeometry, label: string) =>
  picture.withSource(work, async image => {
    const png = await work.step(renderImagePng(image, geometry, picture.image()!))
    // The size comes from the same geometry as the pixels: after an odd number of turns, width and
    // height are swapped in both.
    const media = newPicture(picture.node, translateUi(label), png, geometrySize(image, geometry))
    const { nodeIds } = await picture.addMedia(work, { media: [media], beside: picture.node })
    return { nodeId: nodeIds[0]! }
  })
