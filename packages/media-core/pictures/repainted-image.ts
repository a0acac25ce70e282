import { failure } from '#contracts/errors'
import { placeInOrder } from '#contracts/media/picture-place'
import { localMediaInputOptions } from '#media-core/media-input'
import { ffmpegPath, runTool } from '#media-core/run-tool'
import { measureImage, type ImageMeasure } from './image-measure.ts'
import { orientationFilters } from './image-orientation.ts'
import { withStill } from './still-picture.ts'

/** Where a picture has been painted anew: the clear part of a mask, or boxes in fractions of its sides. */
export type PaintedRegion = { mask: string } | { boxes: [number, number, number, number][] }

export type Repaint = {
  /** The picture as it was. */
  original: string
  /** What a model has made of it. */
  answer: string
  region: PaintedRegion
  /** Nothing of the result is to be clear: an extended picture, whose own clear parts are painted with the rest. */
  opaque?: boolean
  /** A JPEG at best quality in place of a PNG. */
  jpeg: boolean
  target: string
}

const TIMEOUT = 120_000
/** A model may crop what it can't bend: more than that, and its answer doesn't lie on the picture. */
const MOST_BENT = 0.02

/**
 * The picture in its own size, with the answer's pixels only where it was to be painted. False where the answer stays as
 * it is: in another shape, or as an extended picture in the right size, whose old and new parts the model has matched.
 */
export const keepOriginal = (repaint: Repaint, signal?: AbortSignal) =>
  withStill(repaint.original, original => layOver({ ...repaint, original }, signal), signal)

async function layOver(repaint: Repaint, signal?: AbortSignal) {
  const { original, answer, region, opaque = false, jpeg, target } = repaint
  const [before, after] = await Promise.all([original, answer].map(path => measureImage(path, signal)))
  // the picture went out in the size of its mask
  const sent = 'mask' in region ? await measureImage(region.mask, signal) : before!
  const isBent = Math.abs(shapeOf(after!) / shapeOf(sent) - 1) > MOST_BENT
  if (isBent || (opaque && isSameSize(before!, after!))) return false

  const inputs = [original, answer, ...('mask' in region ? [region.mask] : [])]
  const args = [
    ...['-v', 'error', '-threads', '1', '-filter_complex_threads', '1'],
    ...inputs.flatMap(path => [...localMediaInputOptions('picture'), '-noautorotate', '-i', path]),
    ...['-filter_complex', graph(before!, sent, region, opaque), '-map', '[done]'],
    ...['-frames:v', '1', '-map_metadata', '-1'],
    ...(jpeg ? ['-c:v', 'mjpeg', '-qmin', '1', '-q:v', '1', '-pix_fmt', 'yuvj444p'] : ['-c:v', 'png']),
    ...['-f', 'image2', '-update', '1', '-y', target],
  ]
  const { code, stderr } = await runTool(ffmpegPath(), args, { signal, timeout: TIMEOUT })
  if (code !== 0) throw failure('图片处理失败', 500, { cause: stderr.trim().slice(0, 240) })
  return true
}

const shapeOf = ({ width, height }: ImageMeasure) => width / height
const isSameSize = (one: ImageMeasure, other: ImageMeasure) =>
  one.width === other.width && one.height === other.height

/** How much of the answer's colour a pixel gets: x says how far it was to be painted, y how opaque it was. */
const COLOUR = {
  /** What was clear has no colour of its own, which would darken the border. */
  kept: 'if(x,255*x/(x+(255-x)*y/255),0)',
  /** The picture lies on the answer. */
  opaque: '255-y*(255-x)/255',
}

function graph(
  { width, height, orientation }: ImageMeasure,
  sent: ImageMeasure,
  region: PaintedRegion,
  opaque: boolean,
) {
  const size = `${width}:${height}`
  const place = placeInOrder({ width, height }, sent)
  const crop = `crop=${place.width}:${place.height}:${place.x}:${place.y}:exact=1`
  const white =
    'mask' in region
      ? `[2:v]format=rgba,alphaextract,negate,${crop}`
      : `${boxes(region.boxes, width, height)}`
  /** The border fades outwards, where both pictures show the same. */
  const fade = `gblur=sigma=${Math.max(1, Math.round(Math.max(width, height) / 800))},lut=y='min(255,val*2)'`
  return [
    `[0:v]${[...orientationFilters(orientation), 'format=gbrap'].join(',')},split[old][shown]`,
    `[1:v]format=gbrap,scale=${sent.width}:${sent.height}:flags=lanczos,${crop},scale=${size}:flags=lanczos[new]`,
    `${white},scale=${size},format=gray,${fade},split[painted][w]`,
    `[w]${opaque ? 'lut=y=255' : 'null'}[alpha]`,
    `[shown]extractplanes=a[opacity];[painted][opacity]lut2=c0='${opaque ? COLOUR.opaque : COLOUR.kept}',split=3[g][b][r]`,
    '[g][b][r][alpha]mergeplanes=0x00102030:gbrap[where]',
    '[old][new][where]maskedmerge[done]',
  ].join(';')
}

function boxes(regions: [number, number, number, number][], width: number, height: number) {
  const drawn = regions.map(([left, top, right, bottom]) => {
    const [x, y] = [Math.round(left * width), Math.round(top * height)]
    const [across, down] = [Math.round(right * width) - x, Math.round(bottom * height) - y]
    return `drawbox=${x}:${y}:${across}:${down}:white:fill`
  })
  return [`color=black:s=${width}x${height}:d=1:r=1`, 'format=gray', ...drawn].join(',')
}
