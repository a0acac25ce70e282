/*
 * Lists the edits that a model can make to a video, with the texts for each, and picks the models
 * that can make them. The tool table spreads the list into its video group and uses
 * `videoEditModels` as the capability of each entry. The models are filtered by type and by mode,
 * and the list itself holds no state.
 */
import {
  PhArrowsClockwise,
  PhEraser,
  PhMagicWand,
  PhMountains,
  PhSubtitlesSlash,
  PhSwap,
  PhUserFocus,
} from '@phosphor-icons/vue'
import type { Component } from 'vue'
import type { MediaModel, VideoModel } from '#contracts/models/media-models'

/** Something that a model is to do to a video. All its texts are translation keys. */
export type VideoIntent = {
  /**
   * With the `video:` prefix, as it is also the id of the tool action.
   */
  id: string
  label: string
  icon: Component
  placeholder: string
  /** Empty where the user writes it. */
  prompt: string
  /** What not to expect. */
  hint?: string
}

/**
 * The order counts, since the tool table takes it over.
 */
export const videoIntents: readonly VideoIntent[] = [
  {
    id: 'video:replace-element',
    label: '元素替换',
    icon: PhSwap,
    placeholder: '描述要替换的对象，以及希望替换成什么。',
    prompt: '',
  },
  {
    id: 'video:remove-subject',
    label: '主体消除',
    icon: PhEraser,
    placeholder: '描述要移除的人或物，以及需要保留的内容。',
    prompt: '',
  },
  {
    id: 'video:remove-subtitles',
    label: '去字幕',
    icon: PhSubtitlesSlash,
    placeholder: '描述字幕的位置或需要处理的文字。',
    prompt: '移除画面中的字幕，尽量补全被文字覆盖的背景，保留其它内容。',
    hint: '这是 AI 重绘去字幕尝试，可能残留文字或改变背景，不能保证逐帧无残留或像素保真。',
  },
  {
    id: 'video:edit-background',
    label: '背景编辑',
    icon: PhMountains,
    placeholder: '描述新的背景或环境，以及人物和动作需要保留的部分。',
    prompt: '',
  },
  {
    id: 'video:edit-person',
    label: '人物编辑',
    icon: PhUserFocus,
    placeholder: '描述人物、服装或外貌需要怎样改变，可添加人物或服装参考图。',
    prompt: '',
  },
  {
    id: 'video:retake-segment',
    label: '片段重拍',
    icon: PhArrowsClockwise,
    placeholder: '描述指定时间段中需要重新演绎或修改的内容。',
    prompt: '',
    hint: '时间段用于语义编辑，不会裁剪原片，也不保证只改动指定帧；严格局部替换需要另行截段、校验后拼回。',
  },
  {
    id: 'video:edit',
    label: '视频编辑',
    icon: PhMagicWand,
    placeholder: '描述需要修改的内容，以及希望保留的部分。',
    prompt: '',
  },
]

/**
 * Needs the whole id: `video:edit` is found, while `edit` gives undefined.
 */
export const videoIntentById = (id: string) => videoIntents.find(intent => intent.id === id)

/**
 * The type is tested first, which narrows the model before `mode` is read. A video model without
 * modes is left out.
 */
export const videoModelsWithMode = (models: readonly MediaModel[], mode: string) =>
  models.filter((model): model is VideoModel => model.type === 'video' && model.mode?.includes(mode))

export const videoEditModels = (models: readonly MediaModel[]) => videoModelsWithMode(models, 'edit')
