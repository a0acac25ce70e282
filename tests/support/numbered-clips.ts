import { execFileSync } from 'node:child_process'
import { makeMedia } from '#media-core/testing/media'

export type ClipRecipe = {
  size?: string
  rate?: string
  seconds?: number
  /** How long the sound is; none at 0. */
  sound?: number
  /** More filters for the picture. */
  filters?: string
  options?: string[]
  /** The numbers begin anew after so many frames; at most 256. */
  wrap?: number
}

/** A sound with a beep of 1000 Hz on every whole second. */
export const beeps = (seconds: number, length = 0.1) =>
  `aevalsrc='0.5*sin(2*PI*1000*t)*lt(mod(t,1),${length})':s=48000:d=${seconds}`

/** A clip in which each frame's colour spells its number, with such a sound. */
export function makeNumberedClip(file: string, recipe: ClipRecipe = {}) {
  const {
    size = '320x180',
    rate = '25',
    seconds = 4,
    sound = seconds,
    filters = 'null',
    options = [],
    wrap = 256,
  } = recipe
  const colours = `format=gbrp,geq=r='mod(mod(N,${wrap}),16)*16+8':g='floor(mod(N,${wrap})/16)*16+8':b=128`
  const picture = `color=s=16x16:r=${rate}:d=${seconds},${colours},scale=${size},setsar=1,${filters}`
  const graph = sound ? `${picture}[out0];${beeps(sound)}[out1]` : picture
  return makeMedia(file, graph, ['-pix_fmt', 'yuv420p', '-fps_mode', 'passthrough', ...options])
}

const decode = (file: string, options: string[]) =>
  execFileSync('ffmpeg', ['-v', 'error', '-i', file, ...options, '-'], { maxBuffer: 2 ** 28 })

/** The number that each frame of a clip or a picture spells in its middle. */
export function frameNumbers(file: string) {
  const middle = ['-vf', 'crop=8:8,scale=1:1', '-fps_mode', 'passthrough']
  const bytes = decode(file, [...middle, '-f', 'rawvideo', '-pix_fmt', 'rgb24'])
  return Array.from(
    { length: bytes.length / 3 },
    (_, at) => (bytes[3 * at]! >> 4) + 16 * (bytes[3 * at + 1]! >> 4),
  )
}

/** When each beep begins, in seconds from the file's beginning, the pitch of the first, and the loudest sample of 127. */
export function hearBeeps(file: string) {
  const bytes = decode(file, ['-af', 'aresample=8000:async=1:first_pts=0', '-ac', '1', '-f', 's8'])
  const samples = Array.from(new Int8Array(bytes))
  const loud = samples.flatMap((sample, at) => (Math.abs(sample) > 20 ? [at] : []))
  const starts = loud.filter((at, index) => index === 0 || at - loud[index - 1]! > 800)
  const first = samples.slice(starts[0], starts[0]! + 80)
  const rises = first.filter((sample, at) => at > 0 && sample > 0 && first[at - 1]! <= 0).length
  return { times: starts.map(at => at / 8000), hertz: rises * 100, peak: Math.max(...first) }
}
