import type { Box } from '#renderer/canvas/core/graph/box'
import type { ElementCut } from '#renderer/canvas/node-kit/element-pick/element-pick'
import { regionInPixels, renderImagePng } from '#renderer/canvas/tools/image-tools/geometry/image-geometry'
import { newPicture, readSource } from '#renderer/canvas/tools/image-tools/source-picture'
import type { WorkspaceFileClient } from '#renderer/files'
import { translateUi } from '#renderer/i18n'

/** Makes a picture of a region, which is given in fractions of the whole. */
export const cutElement =
  (files: () => WorkspaceFileClient, region: Box): ElementCut =>
  async (source, picture, work) => {
    const image = await readSource(files(), picture, work)
    const crop = regionInPixels(region, image)
    const png = await work.step(renderImagePng(image, { crop }, picture).finally(() => image.close()))
    return newPicture(source, translateUi('局部元素'), png, crop)
  }
