/*
 * Checks the keyframes and pinned frames held in the settings against the model, the mode and the
 * connected pictures, and turns them into what an order carries. Both builders throw at the first
 * entry that can't be used, so a result is complete. The tests `takesKeyframes` and `takesPins`
 * also serve the fitting of settings, which drops frames where they say no. Checking a time and
 * proposing a free one share the grid of `onKeyframeGrid`.
 */
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { VideoModel } from '#contracts/models/media-models'
import { generationModeOf } from '#renderer/canvas/tools/video/rules/mode-rules'
import { isFrameMode } from './video-modes.ts'
import type { InputFile, VideoKeyframe, VideoSettings } from './video-settings.ts'

const WRONG_MODE = '当前模型不支持这个生成模式'
/** Keyframes lie on thirds of a second. */
const STEPS = 3

export const takesKeyframes = (model: VideoModel, mode: unknown) =>
  Boolean(model.keyframes) && (generationModeOf(mode) === 'image' || isFrameMode(mode))

export const takesPins = (model: VideoModel, mode: unknown) =>
  Boolean(model.parameterRules?.pinFramesInMixed) && generationModeOf(mode) === 'image'

/**
 * 1.4 becomes 4 / 3. Times on the same step give the identical number, so results can be compared
 * exactly and kept in a `Set`.
 */
export const onKeyframeGrid = (seconds: number) => Math.round(seconds * STEPS) / STEPS

/** The keyframes as an order has them. Fails where one can't be sent. */
export function buildKeyframeReferences(
  model: VideoModel,
  { mode, keyframes = [], duration = 0 }: VideoSettings,
  images: readonly InputFile[],
) {
  // Comes before the checks, so a model without keyframes fails only when there are some.
  if (!keyframes.length) return []
  if (!model.keyframes) throw failure('当前模型不支持 keyframes')
  if (keyframes.length > model.keyframes) throw failure(msg`keyframes 最多支持 ${model.keyframes} 个`)
  if (!takesKeyframes(model, mode)) throw failure(WRONG_MODE)
  const taken = new Set<number>()
  return keyframes.map(({ reference, timestamp_s: time }) => {
    const { path } = connected(images, reference)
    const placed = onKeyframeGrid(time)
    // With a duration of 5, times from 1/3 to 14/3 pass; both ends are excluded. The tolerance
    // lets 1.3333333 through but not 1.33. Being negated, the test also rejects `NaN`.
    if (!(placed > 0 && placed < duration && Math.abs(time - placed) * STEPS <= 1e-6))
      throw failure('keyframe 时间必须在视频内部并对齐 1/3 秒网格')
    if (taken.has(placed)) throw failure('keyframe 时间不能重复')
    taken.add(placed)
    return { image: { url: path }, timestamp_s: placed }
  })
}

/** Fails where a pinned frame can't be sent. */
export function pinnedFrameReferences(
  model: VideoModel,
  { mode, pinnedFrames }: VideoSettings,
  images: readonly InputFile[],
) {
  function pinned(reference?: string) {
    // Without a reference the mode doesn't matter, so this comes before the check.
    if (!reference) return
    if (!takesPins(model, mode)) throw failure(WRONG_MODE)
    return connected(images, reference)
  }
  return { firstFrame: pinned(pinnedFrames?.firstFrame), lastFrame: pinned(pinnedFrames?.lastFrame) }
}

function connected(images: readonly InputFile[], wanted: string) {
  const image = images.find(({ reference }) => reference === wanted)
  if (!image) throw failure('参考素材已更新，请重新连接后生成')
  return image
}

/** An unused picture at the first free time; nothing where no more fit. */
export function nextKeyframe(
  model: VideoModel,
  { keyframes = [], duration = 0 }: VideoSettings,
  images: readonly InputFile[],
): VideoKeyframe | undefined {
  // Once each picture is in use, the first one is offered again, for another time.
  const image =
    images.find(({ reference }) => keyframes.every(frame => frame.reference !== reference)) ?? images[0]
  if (!image || keyframes.length >= (model.keyframes ?? 0)) return
  // A duration of 2 tries steps 1 to 5, since step 6 would be the end itself. An automatic
  // duration of -1 tries none.
  for (let step = 1; step < duration * STEPS; step++)
    if (keyframes.every(({ timestamp_s }) => onKeyframeGrid(timestamp_s) !== step / STEPS))
      return { reference: image.reference, timestamp_s: step / STEPS }
}
