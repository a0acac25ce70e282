/*
 * Turns a derived set-up into what the user gets to read about it: texts for what is wrong, and
 * labels for the cards of its references. Two further checks answer with yes or no. All of them
 * only read the set-up they are given. useVideoSettings shows the notices and joins some of them
 * with both checks into its ready flag.
 */
import { msg } from '#contracts/i18n/message'
import { formatSeconds, translateUi } from '#renderer/i18n'
import { describeError } from '#renderer/kit'
import { buildKeyframeReferences, pinnedFrameReferences } from './frame-references.ts'
import { videoModeLabel } from './video-modes.ts'
import type { InputFile } from './video-settings.ts'
import type { VideoSetup } from './video-setup.ts'

export const NO_FITTING_MODE = '当前模型没有适合这些参考素材的生成模式，请更换模型或调整引用'

/** What is wrong with a set-up, in the user's language and in the order in which it is told; empty where all is well. */
export function setupNotices(setup: VideoSetup) {
  const { model, settings, mode, fits, matching, ratios } = setup
  const choices = ratios.map(ratio => (ratio === 'adaptive' ? translateUi('自适应') : ratio)).join(' / ')
  const hasRatio = !ratios.length || ratios.includes(settings.ratio)
  // The misfit and noMode texts exclude each other, since one needs a matching mode and the other
  // needs that there is none.
  return {
    savedMode:
      settings.mode && !mode ? translateUi('当前模型不支持已保存的生成模式，请从模式菜单重新选择') : '',
    ratio: hasRatio ? '' : translateUi(msg`当前模式不支持比例 ${settings.ratio}，可选：${choices}`),
    frames: framesNotice(setup),
    misfit:
      mode && !fits && matching.length
        ? `${videoModeLabel(mode, model)} · ${translateUi('连入对应素材后可用')}`
        : '',
    noMode: matching.length ? '' : translateUi(NO_FITTING_MODE),
  }
}

function framesNotice({ model, settings, inputs }: VideoSetup) {
  try {
    // Both builders run only for the errors they throw; what they build is dropped here.
    buildKeyframeReferences(model, settings, inputs.image)
    pinnedFrameReferences(model, settings, inputs.image)
    return ''
  } catch (error) {
    return describeError(error, '参考素材参数无效')!.message
  }
}

export function hasUsableResolution({ model, settings, resolutions, inherited }: VideoSetup) {
  // Comes first, so that even an inherited resolution can't bring an unpriced size through.
  if (model.unpricedSizes?.includes(settings.resolution)) return false
  // A model that lists no resolution at all accepts whatever is set.
  const listsAny = model.durationResolutionMap?.some(({ resolution }) => resolution.length)
  return inherited.includes('resolution') || !listsAny || resolutions.includes(settings.resolution)
}

export function isPromptOptional({ model, kind, inputs, voices }: VideoSetup) {
  const { promptOptionalWithReferences, promptOptionalWithImage } = model.parameterRules ?? {}
  // Text, edit and extend fall through to the picture rule below, where a voice counts as much as
  // a picture.
  if (promptOptionalWithReferences && !['text', 'edit', 'extend'].includes(kind))
    return inputs.image.length + inputs.video.length + inputs.audio.length > 0
  return Boolean(promptOptionalWithImage) && inputs.image.length + voices.length > 0
}

/** What the cards of the references say of their place in the video, by reference. */
export function referenceLabels({ settings, kind, images, firstFrame, lastFrame }: VideoSetup) {
  const labels: Record<string, string> = {}
  for (const { reference, timestamp_s } of settings.keyframes ?? []) {
    const start = labels[reference] ? `${labels[reference]} /` : translateUi('关键帧')
    labels[reference] = `${start} ${formatSeconds(timestamp_s, 3)}`
  }
  const first: InputFile | undefined = kind === 'singleImage' ? images[0] : firstFrame
  // Replaces a keyframe label, whereas the last frame is appended: a picture that is both reads 首帧
  // / 尾帧.
  if (first) labels[first.reference] = translateUi('首帧')
  if (lastFrame)
    labels[lastFrame.reference] = [labels[lastFrame.reference], translateUi('尾帧')]
      .filter(Boolean)
      .join(' / ')
  return labels
}
