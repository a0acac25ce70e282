import { createReadStream } from 'node:fs'
import { failure } from '#contracts/errors'
import { AS_JPEG } from '#contracts/media/film-colours'
import { colourFilter } from './colour-filter.ts'
import { imageOrientation, orientationFilters } from './pictures/image-orientation.ts'
import { withStill } from './pictures/still-picture.ts'
import { localMediaInputOptions } from './media-input.ts'
import { ffmpegPath, runTool } from './run-tool.ts'

export const MEDIA_PREVIEW_MIME = 'image/jpeg'
/** Part of the names and addresses of previews: raised when they are made differently. */
export const MEDIA_PREVIEW_VERSION = 3

export type PreviewOptions = { video?: boolean; maxDimension?: number; signal?: AbortSignal }

const TIMEOUT = 20_000
/** A JPEG has no clear parts, and without a ground the colours that those hide would show. */
const ON_GROUND = [
  'format=rgba,split[picture][copy]',
  '[copy]lutrgb=r=220:g=220:b=220:a=255[ground]',
  '[ground][picture]overlay=format=rgb',
].join(';')
/** A video's may be wider than high, which a browser doesn't see in a JPEG. */
const SQUARE_PIXELS = 'scale=iw*sar:ih'

/** A small JPEG of an image, turned upright, or of a video's first frame. */
export const createMediaPreview = (path: string, options: PreviewOptions = {}) =>
  withStill(path, readable => previewOf(readable, options), options.signal)

async function previewOf(path: string, { video = false, maxDimension = 320, signal }: PreviewOptions) {
  const upright = async () => orientationFilters(await imageOrientation(path).catch(() => 1))
  const filters = video
    ? [await colourFilter(path, signal), SQUARE_PIXELS, `${fitInto(maxDimension)}:${AS_JPEG}`]
    : [...(await upright()), fitInto(maxDimension), ON_GROUND]
  const render = (piped: boolean) => {
    const args = [
      ...['-v', 'error', '-threads', '1', ...localMediaInputOptions('image')],
      ...[...(video ? [] : ['-noautorotate']), '-i', piped ? 'pipe:0' : path],
      ...['-vf', filters.join(), '-frames:v', '1'],
      ...['-f', 'image2pipe', '-c:v', 'mjpeg', '-q:v', '7', 'pipe:1'],
    ]
    return runTool(ffmpegPath(), args, {
      signal,
      timeout: TIMEOUT,
      input: piped ? createReadStream(path) : undefined,
    })
  }
  // from a pipe, the bytes alone tell the format, whatever the file is called; but a GIF's reader has to seek
  let result = await render(!video)
  if (!video && !result.timedOut && (result.code !== 0 || !result.stdout.length)) result = await render(false)
  const { code, timedOut, stdout, stderr } = result
  if (timedOut) throw failure(video ? '生成视频首帧超时' : '生成图片缩略图超时', 504)
  if (code === 0 && stdout.length) return stdout
  const reason = stderr.trim().slice(0, 240)
  throw failure(reason || (video ? 'ffmpeg 生成视频首帧失败' : 'ffmpeg 生成图片缩略图失败'))
}

/** Limits the longer side, never enlarges, and leaves the other side even. */
const fitInto = (size: number) =>
  `scale='if(gt(iw,ih),min(iw,${size}),-2)':'if(gt(iw,ih),-2,min(ih,${size}))'`
