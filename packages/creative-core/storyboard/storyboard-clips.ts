import { sameJson } from '#contracts/json'
import type { StoryboardDocument, StoryboardRoute, StoryboardShot } from './storyboard-document.ts'
import { shotsOf } from './storyboard-edits.ts'

export type OutputKind = 'image' | 'video'

/** The shots that one picture or video shows. Its key is the id of the first. */
export type StoryboardClip = { key: string; shots: StoryboardShot[]; duration: number }

export function groupShotsIntoClips(shots: readonly StoryboardShot[], route: StoryboardRoute) {
  const clips: StoryboardClip[] = []
  for (const shot of shots) {
    const first = clips.at(-1)?.shots[0]
    const joins =
      route === 'direct' &&
      shot.segment.trim() &&
      first?.scene === shot.scene &&
      first.segment === shot.segment
    if (!joins) clips.push({ key: shot.id, shots: [], duration: 0 })
    const clip = clips.at(-1)!
    clip.shots.push(shot)
    clip.duration = Number((clip.duration + shot.durationSeconds).toFixed(6)) // it is rounded up later
  }
  return clips
}

/** The clips of one kind that hold any of the shots; all where none are named. */
export function storyboardClips(board: StoryboardDocument, kind: OutputKind, shotIds?: readonly string[]) {
  const wanted = new Set(shotsOf(board, shotIds))
  const clips = groupShotsIntoClips(board.shots, kind === 'image' ? 'keyframe' : board.settings.route)
  return clips.filter(({ shots }) => shots.some(shot => wanted.has(shot)))
}

/** The clips whose prompt or references an edit may have changed. */
export function changedClips(before: StoryboardDocument, after: StoryboardDocument, kind: OutputKind) {
  const clips = storyboardClips(after, kind)
  if (!sameJson([before.settings, before.references], [after.settings, after.references])) return clips
  const changed = new Set(after.shots.filter((shot, index) => !sameJson(shot, before.shots[index])))
  const lengths = new Map(storyboardClips(before, kind).map(({ key, shots }) => [key, shots.length]))
  return clips.filter(
    ({ key, shots }) => shots.length !== lengths.get(key) || shots.some(shot => changed.has(shot)),
  )
}

/** A cut between two such shots tends to jump. */
export function isSameShotSetup(previous: StoryboardShot | undefined, shot: StoryboardShot) {
  const setup = ({ scene, shotSize, camera }: StoryboardShot) =>
    JSON.stringify([scene, shotSize, camera].map(text => text.trim().toLowerCase()))
  return previous !== undefined && shot.shotSize.trim() !== '' && setup(previous) === setup(shot)
}

/** Such as 1:05.5. */
export function formatStoryboardDuration(seconds: number) {
  const tenths = Math.max(0, Math.round(seconds * 10))
  const rest = (tenths % 600) / 10
  return `${Math.floor(tenths / 600)}:${rest < 10 ? '0' : ''}${rest}`
}
