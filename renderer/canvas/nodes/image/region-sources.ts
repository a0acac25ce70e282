/*
 * Describes the two ways in which part of a picture comes to be painted anew, the user's marks and
 * a canvas prepared for extension, in one shape that a caller can treat alike. Settings start from
 * `initial`, `allows` narrows the models, and `request` yields what is added to the order once
 * `exists` holds. The marks are read at the moment of each call, whereas the prepared canvas keeps
 * the revisions it was made with and refuses files that differ.
 */
import { failure } from '#contracts/errors'
import type { ImageModel } from '#contracts/models/media-models'
import type { CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { regionRequest, resizeMask, sizeOf } from '#renderer/canvas/tools/image-tools/marks/region-request'
import {
  assertOutpaintPng,
  assertOutpaintUploadFits,
  outpaintSizeForModel,
} from '#renderer/canvas/tools/image-tools/outpaint/outpaint-layout'
import {
  isOutpaintPrompt,
  NO_OUTPAINT_MODEL,
} from '#renderer/canvas/tools/image-tools/outpaint/prepare-outpaint'
import { isPreparedOutpaint } from '#renderer/canvas/tools/image-tools/outpaint/prepared-outpaint'
import type { Picture, RegionConfig } from '#renderer/canvas/tools/image-tools/picture'
import { readDataUrl } from '#renderer/files'
import type { ImageRequest } from '#renderer/generation'
import { isCancellation } from '#renderer/kit'

/** Which part of a node's picture a model is to paint. */
export type RegionSource = {
  kind: 'redraw' | 'outpaint'
  /** The settings to begin with. */
  initial?: RegionConfig
  /** The size that the result has in any case, and the one in which a model makes it. */
  fixed?: { size: string; ordered: (model: ImageModel) => string }
  allows: (model: ImageModel) => boolean
  /** Whether there is anything to paint yet. */
  exists: () => boolean
  /** What an order has beside its settings. */
  request: (model: ImageModel, config: RegionConfig, work: CanvasWork) => Promise<Partial<ImageRequest>>
  /** Keeps the settings with the node. */
  remember?: (config: RegionConfig) => void
}

/** What the user has drawn. */
export function redrawRegion({ tool, image, keep }: Picture, erasing?: RegionConfig): RegionSource {
  const { written } = keep<Partial<RegionConfig>>('prompt for a redraw', {})
  return {
    kind: 'redraw',
    get initial() {
      // Settings for erasing win over kept ones, and kept ones count only once they name a model.
      return erasing ?? (written.modelId ? (written as RegionConfig) : undefined)
    },
    allows: () => true,
    exists: () => tool.value?.marks?.hasMarks.value ?? false,
    async request({ regionEdit }, { size }, work) {
      const marks = tool.value?.marks
      // The tool may have been closed or switched since the order was begun.
      if (marks?.mode !== 'inpaint') throw failure('请先进入局部重绘', 409)
      return work.step(regionRequest(image()!, marks, regionEdit, size))
    },
    remember: config => Object.assign(written, config),
  }
}

/** The clear part of a picture that was prepared to be extended, for as long as the node shows that one. */
export function outpaintRegion({ node, image, files }: Picture): RegionSource | undefined {
  const record = node.data.preparedOutpaint
  // A record left from an earlier picture doesn't count: the node must still show the prepared
  // one.
  if (!isPreparedOutpaint(record) || image()?.url !== record.imagePath) return
  const { geometry, imagePath, maskPath, imageRevision, maskRevision } = record
  const whole = `${geometry.width}x${geometry.height}`

  async function assertAsPrepared(work: CanvasWork) {
    // A file that can't be looked up gives `undefined`, which matches no recorded revision and so
    // counts as changed. A cancellation is passed on, so that it isn't reported as a change.
    const stat = (path: string) =>
      files()
        .stat(path, work.signal)
        .catch(error => (isCancellation(error) ? Promise.reject(error) : undefined))
    const [picture, mask] = await work.step(Promise.all([imagePath, maskPath].map(stat)))
    if (picture?.revision !== imageRevision || mask?.revision !== maskRevision)
      throw failure('扩图画布或蒙版已变化，请重新准备', 409)
  }

  return {
    kind: 'outpaint',
    get initial() {
      return record.config
    },
    fixed: { size: whole, ordered: model => outpaintSizeForModel(model, geometry) },
    allows(model) {
      try {
        // Only at the full size are the prepared files sent as they are, so only then do their
        // byte counts matter. With a canvas of 1536x1024 and a model that makes 1024x683, copies
        // are sent and this check is skipped.
        if (outpaintSizeForModel(model, geometry) === whole)
          assertOutpaintUploadFits(model, record.imageBytes, record.maskBytes)
        return true
      } catch {
        // A model for which no size can be worked out, or whose upload limit is exceeded, is
        // simply not offered.
        return false
      }
    },
    exists: () => true,
    async request(_model, { prompt, size }, work) {
      if (!isOutpaintPrompt(prompt)) throw failure(NO_OUTPAINT_MODEL)
      await assertAsPrepared(work)
      const mask = await work.step(files().read(maskPath, work.signal))
      // The first 33 bytes of a PNG are its 8-byte signature and the 25-byte IHDR chunk, enough to
      // learn size and colour type without decoding it.
      assertOutpaintPng(new Uint8Array(await mask.slice(0, 33).arrayBuffer()), geometry, true)
      // The second look covers the time of reading: a mask replaced in between would otherwise go
      // out unnoticed.
      await assertAsPrepared(work)
      // Mask and picture get the same size, since the mask has to cover the picture exactly;
      // `undefined` leaves both as they are.
      const copy = size === whole ? undefined : sizeOf(size)
      const sent = copy ? await work.step(resizeMask(mask, copy)) : new Blob([mask], { type: 'image/png' })
      const edit = { mask: await work.step(readDataUrl(sent)) }
      const images = [{ path: imagePath, mimeType: 'image/png', size: copy }]
      return { count: 1, format: 'png', background: 'opaque', images, edit }
    },
    // Written into the node's own record, from which `initial` reads it again.
    remember: config => (record.config = config),
  }
}
