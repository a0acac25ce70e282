/*
 * Asks ffprobe about a file and reduces its JSON to container, duration in seconds and shown size.
 * `probeImportedVideo` runs the tool within limits of time and output, and `describeVideo` picks
 * the stream and refuses what lacks a usable value.
 */
import { failure } from '#contracts/errors'
import { localMediaInputOptions } from './media-input.ts'
import { ffprobePath, runTool } from './run-tool.ts'

type Stream = {
  codec_type?: string
  width?: number
  height?: number
  duration?: string
  disposition?: { attached_pic?: number }
  side_data_list?: { rotation?: number }[]
  tags?: { rotate?: string }
}
type Format = { format_name?: string; duration?: string; tags?: { major_brand?: string } }
export type VideoProbe = { streams?: Stream[]; format?: Format }

/** What a downloaded file really is; fails unless it is a video that a node can play. */
export async function probeImportedVideo(file: string, signal: AbortSignal) {
  const input = [...localMediaInputOptions('video'), '-i', file]
  const { code, stdout } = await runTool(
    ffprobePath(),
    ['-v', 'error', ...input, '-show_streams', '-show_format', '-of', 'json'],
    { signal, timeout: 30_000, maxOutput: 1024 * 1024 },
  )
  // A failed run becomes an empty probe, which has no video stream and so ends in the same failure
  // as an unsuitable file.
  return describeVideo(code === 0 ? JSON.parse(stdout.toString()) : {})
}

/** The size is the one that is shown: phones store an upright video on its side. */
function describeVideo({ streams = [], format = {} }: VideoProbe) {
  // Cover art is also listed as a video stream.
  const video = streams.find(
    ({ codec_type, disposition }) => codec_type === 'video' && !disposition?.attached_pic,
  )
  const { width = 0, height = 0 } = video ?? {}
  // Without either duration this is NaN, which the `> 0` test below refuses too.
  const duration = Number(format.duration ?? video?.duration)
  const container = containerOf(format)
  if (!video || !container || !(duration > 0 && width > 0 && height > 0)) throw failure('视频读取失败')
  const rotation = video.side_data_list?.find(data => 'rotation' in data)?.rotation ?? video.tags?.rotate ?? 0
  // -90 and 270 both give 90, so 1920x1080 is shown as 1080x1920; 180 gives 0 and keeps the size.
  const onItsSide = Math.abs(Number(rotation)) % 180 === 90
  return { ...container, duration, ...(onItsSide ? { width: height, height: width } : { width, height }) }
}

function containerOf({ format_name = '', tags }: Format) {
  if (/matroska|webm/.test(format_name)) return { extension: 'webm', mimeType: 'video/webm' }
  if (!/mov|mp4/.test(format_name)) return undefined
  // ffprobe names the whole MP4 and QuickTime family alike, so the brand decides; it is padded
  // with spaces to four characters.
  if (tags?.major_brand?.trim() === 'qt') return { extension: 'mov', mimeType: 'video/quicktime' }
  return { extension: 'mp4', mimeType: 'video/mp4' }
}
