// i18n-ignore-file: agents read it
import type { VideoModel } from '#contracts/models/media-models'
import type { VideoMode } from '#renderer/canvas/tools/video/rules/mode-rules'
import { kindNames, referenceKindsOfMode, referenceQuota } from './video-modes.ts'

/** What has to be connected for a mode. */
export function videoModeRequirement(mode: VideoMode, model: VideoModel) {
  const rules = model.parameterRules ?? {}
  // A mixed mode is a list, so it can't be looked up among the texts below; its limits are spelled
  // out per kind instead.
  if (Array.isArray(mode)) {
    const limits = referenceKindsOfMode(mode, model).map(
      kind => `${kindNames[kind]}最多 ${referenceQuota(model, mode, kind)}`,
    )
    return `需连入参考素材（${limits.join('、')}）${rules.requireVisualInMixed ? '，至少包含一张图片或一段视频' : ''}`
  }
  // A range of 2 to 10 gives `（2–10 秒）`. The length is mentioned only if there is a maximum; a
  // minimum alone leaves it out.
  const { minDuration = 1, maxDuration } = rules.referenceInputsByMode?.[mode]?.video ?? {}
  const length = maxDuration ? `（${minDuration}–${maxDuration} 秒）` : ''
  // Any quota above zero for pictures or audio adds the optional part to the text for editing.
  const takesMore = referenceQuota(model, mode, 'image') || referenceQuota(model, mode, 'audio')
  const optionalFrame = rules.framePlusReferences
    ? `需连入 1–${model.referenceLimits?.image ?? 2} 张图片：前两张作为首帧、尾帧，其余作为参考图，不能带视频或音频`
    : '需连入 1–2 张图片，依次作为首帧、尾帧，不能带视频或音频'
  const texts: Record<string, string> = {
    text: '不连入参考素材',
    singleImage: '需连入 1 张图片作为首帧，不能带视频或音频',
    startEndRequired: '需连入 2 张图片，依次作为首帧、尾帧，不能带视频或音频',
    endFrameOptional: optionalFrame,
    startFrameOptional: optionalFrame,
    edit: `需连入 1 个要编辑的视频${length}${takesMore ? '，可另加参考图片或音频' : ''}`,
    extend: `需连入 1 个要延长的视频${length}`,
  }
  // A mode without a text gives an empty string rather than failing.
  return texts[mode] ?? ''
}
