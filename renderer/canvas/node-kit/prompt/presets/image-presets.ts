/*
 * Holds the ready-made prompts for working on a reference picture, as plain data with an icon for
 * each. The official prompt library builds its picture entries from the same list, so a change
 * here shows there too.
 */
import {
  PhClockClockwise,
  PhClockCounterClockwise,
  PhDotsNine,
  PhFilmReel,
  PhGridFour,
  PhGridNine,
  PhUsersThree,
} from '@phosphor-icons/vue'
import type { Component } from 'vue'

/** A prompt that is ready to use on any picture. Its texts are translation keys. */
export type ImagePreset = { id: string; icon: Component; label: string; ratio?: string; prompt: string }

/**
 * The order here is the order in the official library, and each id becomes part of an id there:
 * `nine-grid` turns into `official:image:nine-grid`. After a renaming, a recently used entry kept
 * under the old id is no longer found. The last three keep the reference's framing or shot and set
 * no ratio.
 */
export const imagePresets: readonly ImagePreset[] = [
  {
    id: 'character-three-view',
    icon: PhUsersThree,
    label: '角色三视图',
    ratio: '16:9',
    prompt:
      '以参考图中的角色为准，生成同一角色的正面、侧面、背面三视图：全身站姿，纯浅灰色背景，从左到右依次排列。服装、发型、配色、体型和画风与参考图保持一致。',
  },
  {
    id: 'plot-four-grid',
    icon: PhGridFour,
    label: '剧情推演四宫格',
    ratio: '1:1',
    prompt:
      '以参考图为第一格，推演后续剧情，生成 2×2 四宫格分镜：按左上、右上、左下、右下的顺序阅读，每格一个新镜头，格间用细线分隔。人物、服装、场景和画风与参考图保持一致。',
  },
  {
    id: 'nine-grid',
    icon: PhGridNine,
    label: '九宫格',
    ratio: '1:1',
    prompt:
      '围绕参考图的同一主体，生成 3×3 九宫格视觉设定板：每格变换景别、角度或动作，从左到右、从上到下排列。人物、服装、场景和画风与参考图保持一致。',
  },
  {
    id: 'storyboard-25',
    icon: PhDotsNine,
    label: '25宫格连贯分镜',
    ratio: '1:1',
    prompt:
      '从参考图的画面开始，生成 5×5 共 25 格的连贯分镜：景别和角度自然变化，动作前后衔接，从左到右、从上到下阅读。人物、服装、场景和画风与参考图保持一致。',
  },
  {
    id: 'cinematic-light',
    icon: PhFilmReel,
    label: '电影级光影校正',
    prompt:
      '保持参考图的构图、人物、动作和画面内容不变，只重新调整光影：主光明确，明暗过渡柔和，呈现电影级调色。',
  },
  {
    id: 'frame-after-3s',
    icon: PhClockClockwise,
    label: '画面推演-3秒后',
    prompt:
      '推演参考图所示画面 3 秒后的样子：仍是同一个镜头，动作自然延续，机位、景别、人物、服装和场景保持不变。',
  },
  {
    id: 'frame-before-5s',
    icon: PhClockCounterClockwise,
    label: '画面推演-5秒前',
    prompt:
      '推演参考图所示画面 5 秒前的样子：仍是同一个镜头，动作合理回溯，机位、景别、人物、服装和场景保持不变。',
  },
]
