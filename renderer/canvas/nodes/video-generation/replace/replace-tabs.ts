import type { VideoModel } from '#contracts/models/media-models'
import type { VideoMode } from '#renderer/canvas/tools/video/rules/mode-rules'
import { referenceModeOf, referenceQuota } from '#renderer/canvas/nodes/video-generation/settings/video-modes'

export type ReplaceTab = keyof typeof replaceTabs

/** The two ways to put something else into a video. `modeOf` gives nothing for a model that can't. */
export const replaceTabs = {
  replace: {
    label: '元素替换',
    placeholder: '描述要替换的对象，输入 @ 可引用已添加的图片或视频',
    modeOf: (model: VideoModel): VideoMode | undefined => model.mode.find(mode => mode === 'edit'),
  },
  motion: {
    label: '动作迁移',
    placeholder: '描述动作迁移后的画面，输入 @ 可引用已添加的图片或视频',
    modeOf(model: VideoModel): VideoMode | undefined {
      const mode = referenceModeOf(model)
      return mode && referenceQuota(model, mode, 'video') && referenceQuota(model, mode, 'image')
        ? mode
        : undefined
    },
  },
}
