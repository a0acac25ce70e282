import { PhFilmStrip, PhImage } from '@phosphor-icons/vue'
import type { VideoModel } from '#contracts/models/media-models'
import type { EmptyStateHint } from '#renderer/canvas/node-kit/frame/node-empty-state.vue'
import type { VideoMode } from '#renderer/canvas/tools/video/rules/mode-rules'
import { frameModes, referenceKindsOfMode, referenceModeOf, videoModeRow } from './settings/video-modes.ts'

/** `kinds` are those of the files that it asks for; none where the user only writes. */
export type VideoHint = EmptyStateHint & { mode: VideoMode; kinds: string[] }

/** The ways to begin that an empty node offers with this model. */
export function emptyHints(model: VideoModel): VideoHint[] {
  const first = (...modes: string[]) => modes.find(mode => model.mode.includes(mode))
  const [text, reference] = [first('text'), referenceModeOf(model)]
  const [frames, frame] = [first(...frameModes), first('singleImage', 'endFrameOptional')]
  return [
    text && { ...videoModeRow(text, model), key: 'text', mode: text, kinds: [] },
    frames && { key: 'frames', label: '首尾帧生成视频', icon: PhFilmStrip, mode: frames, kinds: ['image'] },
    frame && { key: 'frame', label: '首帧生成视频', icon: PhImage, mode: frame, kinds: ['image'] },
    reference && {
      ...videoModeRow(reference, model),
      key: 'reference',
      mode: reference,
      kinds: referenceKindsOfMode(reference, model),
    },
  ].flatMap(hint => hint || [])
}
