/*
 * Cuts a picture into rows and columns and saves each tile as a PNG node. The tile boxes are
 * worked out in full before anything is encoded, so a bad grid fails without leaving nodes behind.
 * The tiles then go to the picture as an async stream, rendered one at a time as they are asked
 * for.
 */
import { failure } from '#contracts/errors'
import type { Box, Size } from '#renderer/canvas/core/graph/box'
import type { CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { encodeSurface } from '#renderer/canvas/tools/drawing-surface'
import { hasAlpha, renderImageGeometry } from '#renderer/canvas/tools/image-tools/geometry/image-geometry'
import type { Picture } from '#renderer/canvas/tools/image-tools/picture'
import { newPicture } from '#renderer/canvas/tools/image-tools/source-picture'

export type Grid = { rows: number; columns: number }

export const GRID_REFUSAL = '图片尚未就绪或切分参数无效'

/** Row by row. They meet exactly, and differ by at most a pixel. */
export function gridTiles({ width, height }: Size, { rows, columns }: Grid): Box[] {
  // A single tile would just be a copy of the picture.
  if (rows * columns < 2) throw failure(GRID_REFUSAL)
  // With fewer pixels than tiles on an axis, some tiles would be empty.
  if (width < columns || height < rows) throw failure('图片尺寸小于切分行列数')
  const spans = (length: number, count: number) =>
    Array.from({ length: count }, (_, index) => {
      // A tile ends where the same formula starts the next one, so rounding leaves no gap or
      // overlap. A length of 5 in 2 gives 0 to 2 and 2 to 5.
      const start = Math.floor((index * length) / count)
      return [start, Math.floor(((index + 1) * length) / count) - start] as const
    })
  return spans(height, rows).flatMap(([y, down]) =>
    spans(width, columns).map(([x, across]) => ({ x, y, width: across, height: down })),
  )
}

/** Each tile becomes a node, all of them in one block beside the picture. */
export const splitIntoGrid = (
  picture: Picture,
  work: CanvasWork,
  { rows, columns }: Grid,
  onSaved?: (count: number) => void,
) =>
  picture.withSource(work, async image => {
    const tiles = gridTiles(image, { rows, columns })
    const alpha = hasAlpha(picture.image()!.mimeType)
    async function* media() {
      // The label is row and column counted from one: with three columns, index 4 becomes 2-2.
      for (const [index, crop] of tiles.entries()) {
        const png = await encodeSurface(renderImageGeometry(image, { crop }, alpha), '图片切分失败')
        yield newPicture(
          picture.node,
          `${Math.floor(index / columns) + 1}-${(index % columns) + 1}`,
          png,
          crop,
        )
        // Runs when the consumer comes back for the next tile, not when this one is handed over.
        // The last count is therefore reported only if the stream is read to its end.
        onSaved?.(index + 1)
      }
    }
    const block = { media: media(), beside: picture.node, columns, untidy: '切分中断，部分临时图片清理失败' }
    const { nodeIds } = await picture.addMedia(work, block)
    return { nodeIds, rows, columns }
  })
