import { failure } from '#contracts/errors'
import { type Message, msg } from '#contracts/i18n/message'
import type { VideoModel } from '#contracts/models/media-models'
import { storedMode, type VideoMode } from '#renderer/canvas/tools/video/rules/mode-rules'
import { withAllowedValues } from './fit-settings.ts'
import {
  buildKeyframeReferences,
  onKeyframeGrid,
  pinnedFrameReferences,
  takesKeyframes,
  takesPins,
} from './frame-references.ts'
import { findMode, followReferences } from './matching-modes.ts'
import { videoModeLabel } from './video-modes.ts'
import type { VideoInputs, VideoSettings } from './video-settings.ts'
import { videoSetup, type VideoSetup } from './video-setup.ts'

export type SettingsWish = Partial<Omit<VideoSettings, 'mode' | 'modeChosen' | 'videoCount'>> & {
  mode?: VideoMode
}

/** The settings with an agent's wish in them. Fails, with words by which the agent can mend its call, where it can't be. */
export function wishedSettings(
  model: VideoModel,
  before: VideoSettings,
  wish: SettingsWish,
  inputs: VideoInputs,
) {
  const { mode, parameters, referenceVoices, ...plain } = wish
  if (mode && !findMode(model.mode, storedMode(mode)))
    throw failure(
      msg`当前模型不支持这个模式，可选：${model.mode.map(entry => videoModeLabel(entry, model)).join(', ')}`,
    )

  let settings: VideoSettings = {
    ...before,
    ...plain,
    ...(wish.ratio && { ratioOpen: undefined }),
    parameters: { ...before.parameters, ...parameters },
    ...(referenceVoices && { referenceVoices: referenceVoices.map(voice => voice.trim().toLowerCase()) }),
    ...(mode && { mode: storedMode(mode), modeChosen: mode !== 'text' }),
  }
  if (!mode && !findMode(model.mode, settings.mode))
    Object.assign(settings, followReferences(model, settings, inputs))
  if (!wish.keyframes && before.keyframes && !takesKeyframes(model, settings.mode)) settings.keyframes = []
  if (!wish.pinnedFrames && before.pinnedFrames && !takesPins(model, settings.mode))
    settings.pinnedFrames = {}
  refuse(refusalOfWish(videoSetup(model, settings, inputs), wish))

  settings = withAllowedValues(model, settings, inputs)
  buildKeyframeReferences(model, settings, inputs.image)
  pinnedFrameReferences(model, settings, inputs.image)
  refuse(refusalOfOutput(videoSetup(model, settings, inputs), wish))
  const keyframes = settings.keyframes?.map(frame => ({
    ...frame,
    timestamp_s: onKeyframeGrid(frame.timestamp_s),
  }))
  return { ...settings, keyframes }
}

function refuse(reasons: (Message | string | false | undefined)[]) {
  const reason = reasons.find(Boolean)
  if (reason) throw failure(reason)
}

function refusalOfWish({ model, kind, parameters, durations }: VideoSetup, wish: SettingsWish) {
  const { referenceVoices: voices = [], duration } = wish
  const { maxReferenceVoices: most = 0 } = model
  return [
    ...Object.entries(wish.parameters ?? {}).map(
      ([key, value]) =>
        value !== false &&
        value !== '' &&
        parameters[key] !== value &&
        msg`当前模型或模式不支持附加项 ${key}=${value}，可选项见 models[].controls`,
    ),
    voices.length > 0 && !most && '当前模型不支持预设声音',
    voices.some(voice => !/^[\w-]{1,64}$/.test(voice.trim())) && '预设声音标识无效',
    voices.length > most && msg`预设声音最多 ${most} 个`,
    voices.length > 0 && kind === 'text' && '文生视频模式不能带预设声音，请先切换到参考模式',
    duration !== undefined &&
      !durations.includes(duration) &&
      msg`当前模型不支持时长 ${duration}，可选：${durations.join(', ')}`,
  ]
}

function refusalOfOutput({ model, resolutions, ratios, generateAudio }: VideoSetup, wish: SettingsWish) {
  const { resolution, ratio } = wish
  return [
    resolution && model.unpricedSizes?.includes(resolution) && '积分价格待确认',
    resolution &&
      !resolutions.includes(resolution) &&
      msg`当前时长不支持分辨率 ${resolution}，可选：${resolutions.join(', ')}`,
    ratio && !ratios.includes(ratio) && msg`当前模型不支持比例 ${ratio}，可选：${ratios.join(', ')}`,
    (wish.generateAudio ?? generateAudio) !== generateAudio &&
      '当前模型不支持切换声音，请查看 getConfig 返回的 audio 能力',
  ]
}
