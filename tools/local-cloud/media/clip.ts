import { colorField, drawCaption, drawClock } from './look.ts'
import { cover } from './picture.ts'

/** A stretch of a clip: a still picture, a whole video, or what follows after a video's end. */
export type Scene = { file: string; part: 'still' | 'whole' | 'end'; seconds: number }

/** What a video request asks for, with all its choices made. */
export type ClipPlan = {
  kind: 'video'
  width: number
  height: number
  seconds: number
  scenes: Scene[]
  sound: boolean
  /** A file whose sound is heard; a plain tone otherwise. */
  soundtrack: string | null
  format: 'mp4' | 'mov'
  caption: string
  /** All its colours are turned over, so that every frame differs from its source. */
  edited?: boolean
  /** What is kept of the reserved credits; all when absent. */
  chargedShare?: number
}

const rate = 24

/** The arguments that make the clip of a plan. */
export async function clipArguments(plan: ClipPlan, salt: string, target: string) {
  const { width, height, seconds, scenes, sound, soundtrack } = plan
  const caption = await drawCaption({ text: plan.caption, width, height, place: 'bottom' })
  const field = colorField(`${plan.caption} ${salt}`, width, height, `:speed=0.03:r=${rate}:d=${seconds}`)
  const pictures = scenes.length
    ? scenes.flatMap(({ file, part }) => [...(part === 'end' ? ['-sseof', '-0.3'] : []), '-i', file])
    : ['-f', 'lavfi', '-i', field]
  const tone = `sine=frequency=${220 + (plan.caption.length % 12) * 20}:duration=${seconds},volume=0.2`
  const heard = soundtrack ? ['-i', soundtrack] : ['-f', 'lavfi', '-i', tone]

  const steps = scenes.length
    ? [
        ...scenes.map((scene, index) => `[${index}:v]${showScene(scene, plan)}[scene${index}]`),
        `${scenes.map((_scene, index) => `[scene${index}]`).join('')}concat=n=${scenes.length}[flat]`,
      ]
    : [`[0:v]scale=${width}:${height}:flags=bilinear[flat]`]
  steps.push(
    `[flat]${plan.edited ? 'negate,' : ''}${caption},${await drawClock(height)},format=yuv420p[picture]`,
  )
  if (sound) steps.push(`[${Math.max(1, scenes.length)}:a]apad[sound]`)

  return [
    ...['-threads', '2', '-filter_complex_threads', '2', ...pictures, ...(sound ? heard : [])],
    ...['-filter_complex', steps.join(';'), '-map', '[picture]', ...(sound ? ['-map', '[sound]'] : [])],
    ...[
      '-t',
      String(seconds),
      '-r',
      String(rate),
      '-c:v',
      'libx264',
      '-preset',
      'ultrafast',
      '-crf',
      '25',
      '-g',
      String(2 * rate),
    ],
    ...['-threads', '2', '-c:a', 'aac', '-movflags', '+faststart', target],
  ]
}

/** Stills drift slowly to one side; videos that are too short stop at their last frame. */
function showScene({ part, seconds }: Scene, { width, height }: ClipPlan) {
  const timed = `trim=duration=${seconds},setpts=PTS-STARTPTS,format=yuv420p`
  if (part !== 'still')
    return `fps=${rate},${cover(width, height)},tpad=stop_mode=clone:stop_duration=${seconds},${timed}`
  const drift = `crop=${width}:${height}:x='(iw-ow)*min(1,t/${seconds})'`
  return (
    `${cover(Math.round(width * 1.1), Math.round(height * 1.1))},fps=${rate},` +
    `loop=loop=-1:size=1,setpts=N,${drift},${timed}`
  )
}
