import { withoutExtension } from './media-path.ts'
import { positive, type Probe, type ProbeStream } from './probe.ts'

/** A file to write: `format` is ffmpeg's name of the container. */
export type MediaOutputTarget = { path: string; format: string; mimeType: string; codec: string }

const containers = {
  mp4: { format: 'mp4', mimeType: 'video/mp4' },
  mov: { format: 'mov', mimeType: 'video/quicktime' },
  webm: { format: 'webm', mimeType: 'video/webm' },
  mkv: { format: 'matroska', mimeType: 'video/x-matroska' },
  weba: { format: 'webm', mimeType: 'audio/webm' },
  m4a: { format: 'ipod', mimeType: 'audio/mp4' },
  mp3: { format: 'mp3', mimeType: 'audio/mpeg' },
  opus: { format: 'opus', mimeType: 'audio/ogg' },
  ogg: { format: 'ogg', mimeType: 'audio/ogg' },
  flac: { format: 'flac', mimeType: 'audio/flac' },
  wav: { format: 'wav', mimeType: 'audio/wav' },
}
type Extension = keyof typeof containers

/** The containers that take a sound as it is. */
const containersByCodec: [RegExp, Extension][] = [
  [/^(aac|alac)$/, 'm4a'],
  [/^mp3$/, 'mp3'],
  [/^opus$/, 'opus'],
  [/^vorbis$/, 'ogg'],
  [/^flac$/, 'flac'],
  [/^pcm_(u8|s16le|s24le|s32le|f32le|f64le)$/, 'wav'],
]
const webmCodecs: Record<string, RegExp> = { video: /^(vp8|vp9|av1)$/, audio: /^(opus|vorbis)$/ }

/** The extension decides the container, and takes the place of the path's own. */
export const mediaOutputTarget = (path: string, extension: Extension, codec = 'copy'): MediaOutputTarget => ({
  path: `${withoutExtension(path)}.${extension}`,
  ...containers[extension],
  codec,
})

/** With `copy`, the container that fits the sound; else a WAV that loses nothing of it. */
export function audioOutputTarget(path: string, stream: ProbeStream, copy: boolean, probe: Probe) {
  const codec = stream.codec_name ?? ''
  const fromWebm = webmCodecs.audio!.test(codec) && formatNames(probe).includes('webm')
  const fitting = fromWebm ? 'weba' : containersByCodec.find(([codecs]) => codecs.test(codec))?.[1]
  return copy && fitting ? mediaOutputTarget(path, fitting) : mediaOutputTarget(path, 'wav', pcmCodec(stream))
}

/** For a picture that is copied as it is. */
export function videoOutputTarget(path: string, source: string, probe: Probe) {
  const names = formatNames(probe)
  if (names.includes('mov') || names.includes('mp4'))
    return mediaOutputTarget(path, /\.mov$/i.test(source) ? 'mov' : 'mp4')
  const fitsWebm = probe.streams.every(
    ({ codec_type = '', codec_name = '' }) => webmCodecs[codec_type]?.test(codec_name) ?? true,
  )
  return mediaOutputTarget(path, names.includes('webm') && fitsWebm ? 'webm' : 'mkv')
}

/** Puts a file's index at its beginning, where it has one, so that it plays before all of it is read. */
export const fastStart = ({ format }: MediaOutputTarget) =>
  ['mp4', 'mov', 'ipod'].includes(format) ? ['-movflags', '+faststart'] : []

const formatNames = ({ format }: Probe) => format?.format_name?.split(',') ?? []

function pcmCodec({ sample_fmt: samples = '', bits_per_raw_sample, bits_per_sample }: ProbeStream) {
  const bits = positive(bits_per_raw_sample) ?? positive(bits_per_sample) ?? Number(/\d+/.exec(samples)?.[0])
  if (/^[su]\d/.test(samples)) return bits > 16 ? 'pcm_s32le' : 'pcm_s16le'
  return samples.includes('dbl') ? 'pcm_f64le' : 'pcm_f32le'
}
