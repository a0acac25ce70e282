/*
 * Makes a copy of a picture that keeps to the limits of an ImageFit, or tells that none is needed.
 * fitImage gets a readable still, fitReadable measures it and picks size and codecs, and render
 * runs ffmpeg once per attempt. The codecs are tried in turn, then again at three quarters of the
 * size, until the bytes fit or a failure is thrown. isPlainlyFit is the cheap check without
 * opening the file, and says no as soon as a limit other than type or bytes is set.
 */
import { stat } from 'node:fs/promises'
import { failure } from '#contracts/errors'
import type { ImageFit } from '#contracts/generation/generation-records'
import { placeInOrder } from '#contracts/media/picture-place'
import { localMediaInputOptions } from '#media-core/media-input'
import { ffmpegPath, runTool } from '#media-core/run-tool'
import { measureImage, type ImageMeasure } from './image-measure.ts'
import { orientationFilters } from './image-orientation.ts'
import { withStill } from './still-picture.ts'

/** Type and size of a file are enough to tell. */
export const isPlainlyFit = (
  file: { mime: string; size: number },
  { mimes, maxBytes = Infinity, ...others }: ImageFit,
) =>
  (mimes?.includes(file.mime) ?? true) &&
  file.size <= maxBytes &&
  Object.values(others).every(limit => !limit)

export type FittedImage = { bytes: Buffer; mime: string }

/**
 * Holds for one ffmpeg run; several attempts together may take longer.
 */
const TIMEOUT = 60_000
const codecs = {
  'image/png': ['-c:v', 'png', '-pred', 'up', '-compression_level', '3'],
  'image/jpeg': ['-c:v', 'mjpeg', '-q:v', '2', '-pix_fmt', 'yuvj444p'],
}
type Codec = keyof typeof codecs

/** An upright copy of a picture that a model can take; nothing where it can take the picture itself. */
export const fitImage = (path: string, mime: string, fit: ImageFit, signal?: AbortSignal) =>
  withStill(path, readable => fitReadable(readable, mime, fit, signal), signal)

async function fitReadable(
  path: string,
  mime: string,
  fit: ImageFit,
  signal?: AbortSignal,
): Promise<FittedImage | undefined> {
  const { mimes, maxBytes = Infinity } = fit
  const source = await measureImage(path, signal)
  // A fixed size goes before maxEdge and maxPixels, which are then not looked at.
  let size = fit.size ?? withinLimits(source, fit)
  // The measured sides are already those of the upright picture, so a turned one can match in size
  // and still needs a copy.
  const isAsWanted = size.width === source.width && size.height === source.height && source.orientation === 1
  const isTyped = fit.png ? mime === 'image/png' : (mimes?.includes(mime) ?? true)
  const isTooLarge = (await stat(path)).size > maxBytes
  if (isAsWanted && isTyped && !isTooLarge) return undefined

  // without loss where that may be enough, then as a photograph, and smaller only where the size is free
  const isTaken = (codec: Codec) => mimes?.includes(codec) ?? true
  // Too many bytes make even a PNG count as a photograph: where it is opaque and JPEG is taken,
  // PNG isn't tried at all unless fit.png asks for it.
  const isPhoto = mime === 'image/jpeg' || isTooLarge
  const lossless = fit.png || source.hasAlpha || !isPhoto || !isTaken('image/jpeg')
  const ways: Codec[] = lossless && isTaken('image/png') ? ['image/png'] : []
  // JPEG can't hold clear parts. Where a picture has them and PNG isn't taken, the list stays
  // empty and the loop below throws before rendering.
  if (isTaken('image/jpeg') && !source.hasAlpha) ways.push('image/jpeg')
  for (;;) {
    for (const codec of ways) {
      const bytes = await render(path, { source, size, codec, signal })
      if (bytes.length <= maxBytes) return { bytes, mime: codec }
    }
    // Shrinking ends once the width is below 64, so the loop can't go on for ever.
    if (fit.size || !ways.length || size.width < 64) throw failure('参考素材无法读取，请重新选择', 422)
    size = { width: Math.round(size.width * 0.75), height: Math.round(size.height * 0.75) }
  }
}

function withinLimits(
  { width, height }: ImageMeasure,
  { maxEdge = Infinity, maxPixels = Infinity }: ImageFit,
) {
  // The tighter limit wins, and 1 forbids enlarging. The root is there because the scale works on
  // both sides: a quarter of the pixels means half of each side.
  const scale = Math.min(1, maxEdge / Math.max(width, height), Math.sqrt(maxPixels / (width * height)))
  // Rounding down keeps within the limits; a very long picture still keeps one pixel of height.
  return { width: Math.max(1, Math.floor(width * scale)), height: Math.max(1, Math.floor(height * scale)) }
}

type Rendering = {
  source: ImageMeasure
  size: { width: number; height: number }
  codec: Codec
  signal?: AbortSignal
}

async function render(path: string, { source, size, codec, signal }: Rendering) {
  const { x, y, width, height } = placeInOrder(source, size)
  const [right, bottom] = [size.width - x - width, size.height - y - height]
  // a model would go on with an empty border, so the picture's own edges are drawn out
  const around = [
    `format=gbrap,pad=${size.width}:${size.height}:${x}:${y}`,
    `fillborders=${x}:${right}:${y}:${bottom}:smear`,
  ]
  const filters = [
    ...orientationFilters(source.orientation),
    `scale=${width}:${height}:flags=lanczos`,
    ...(x || y ? around : []),
  ]
  // ffmpeg's own turning is off, as the filters already do it. The metadata goes too, or a reader
  // could turn the upright copy again.
  const args = [
    ...['-v', 'error', '-threads', '1', ...localMediaInputOptions('picture'), '-noautorotate', '-i', path],
    ...['-vf', filters.join(','), '-frames:v', '1', '-map_metadata', '-1'],
    ...['-f', 'image2pipe', ...codecs[codec], 'pipe:1'],
  ]
  const { code, stdout, stderr } = await runTool(ffmpegPath(), args, { signal, timeout: TIMEOUT })
  if (code !== 0 || !stdout.length)
    throw failure('参考素材无法读取，请重新选择', 422, { cause: stderr.trim().slice(0, 240) })
  return stdout
}
