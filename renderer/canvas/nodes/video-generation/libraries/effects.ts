import {
  chineseOrEnglish,
  forModels,
  type ChineseAndEnglish,
} from '#renderer/canvas/node-kit/chinese-or-english'
import { translateUi } from '#renderer/i18n'

/** By id, which also names the animation that shows it. Names and notes are translation keys. */
const effects: Record<string, [name: string, note: string, prompt: ChineseAndEnglish]> = {
  particles: [
    '粒子消散',
    '主体化作飘散的粒子',
    forModels(
      '特效：主体从边缘开始化作发光粒子，随风飘散直至消失，背景保持不变。',
      'Effect: the subject dissolves from its edges into glowing particles that drift away until it is gone, while the background stays unchanged.',
    ),
  ],
  ink: [
    '水墨晕染',
    '画面晕染成水墨画',
    forModels(
      '特效：墨色从画面中心晕开，场景逐渐变成宣纸上的水墨画，构图保持不变。',
      'Effect: ink spreads from the center and turns the scene into an ink painting on rice paper, keeping its composition.',
    ),
  ],
  levitate: [
    '物体悬浮',
    '物体失重般缓缓浮起',
    forModels(
      '特效：主体周围的物体失去重力，缓缓浮起并在空中轻轻旋转。',
      'Effect: the objects around the subject lose their weight, rise slowly and turn gently in the air.',
    ),
  ],
  miniature: [
    '微缩世界',
    '移轴镜头下的模型质感',
    forModels(
      '特效：高处俯拍的移轴效果，画面上下虚化、色彩饱和，场景如同快速运转的玩具模型。',
      'Effect: a tilt-shift view from above, blurred at top and bottom and rich in color, makes the scene a busy toy model.',
    ),
  ],
  freeze: [
    '时间凝固',
    '万物静止，镜头环绕',
    forModels(
      '特效：动作在最高点瞬间凝固，水滴和碎屑悬停在空中，镜头环绕主体移动。',
      'Effect: the action freezes at its peak, drops and debris hang in the air, and the camera circles the subject.',
    ),
  ],
  speedramp: [
    '变速升格',
    '快速动作渐入慢镜头',
    forModels(
      '特效：动作先快速推进，在关键瞬间平滑过渡为慢动作，随后恢复原速。',
      'Effect: the action rushes ahead, eases into slow motion at the key moment, then returns to speed.',
    ),
  ],
  glitch: [
    '故障闪烁',
    '数字撕裂与色彩分离',
    forModels(
      '特效：画面间歇出现横向撕裂、色彩分离和数字噪点，随即恢复正常。',
      'Effect: short bursts of horizontal tearing, color split and digital noise interrupt the picture, which then recovers.',
    ),
  ],
  light: [
    '光影流转',
    '一天的光线掠过画面',
    forModels(
      '特效：机位不动，光线从清晨流转到黄昏，影子随之扫过整个场景。',
      'Effect: the camera stays still while the light passes from dawn to dusk and shadows sweep across the scene.',
    ),
  ],
  morph: [
    '瞬间换装',
    '一个转身换上新造型',
    forModels(
      '特效：人物转身的瞬间换上全新服装，面容、位置和背景保持不变。',
      'Effect: the person turns once and is in a new outfit, with the same face, position and background.',
    ),
  ],
  shatter: [
    '碎裂重组',
    '画面碎开再重新拼合',
    forModels(
      '特效：画面像玻璃一样碎裂飞散，碎片在空中停顿后飞回，重新拼成完整画面。',
      'Effect: the picture shatters like glass; the shards pause in the air, fly back and form it again.',
    ),
  ],
  portal: [
    '时空穿越',
    '穿过一道光之门',
    forModels(
      '特效：主体前方打开一道发光的传送门，镜头跟随主体穿过，进入另一个世界。',
      'Effect: a glowing portal opens ahead, and the camera follows the subject through it into another world.',
    ),
  ],
  grow: [
    '万物生长',
    '植物迅速蔓延画面',
    forModels(
      '特效：藤蔓和花草以延时摄影般的速度生长绽放，逐渐铺满主体周围。',
      'Effect: vines and flowers grow and bloom as in a time-lapse until they fill the space around the subject.',
    ),
  ],
  rain: [
    '骤雨落下',
    '雨丝与飞溅的水花',
    forModels(
      '特效：天色转暗，骤雨落下，雨点在地面和主体上溅起水花。',
      'Effect: the sky darkens and a downpour begins, splashing on the ground and the subject.',
    ),
  ],
  neon: [
    '霓虹勾边',
    '轮廓亮起霓虹光',
    forModels(
      '特效：环境变暗，霓虹光线沿主体轮廓依次点亮，并跟随动作流动。',
      'Effect: the surroundings dim as neon lines light up along the outline of the subject and follow its movement.',
    ),
  ],
  double: [
    '双重曝光',
    '剪影中浮现风景',
    forModels(
      '特效：主体的剪影中浮现出缓缓流动的风景，两层影像柔和地叠在一起。',
      'Effect: a slowly moving landscape appears inside the silhouette of the subject, the two images softly blended.',
    ),
  ],
  giant: [
    '巨物降临',
    '庞然大物在远方升起',
    forModels(
      '特效：一个庞然大物从远处的云雾中缓缓升起，地面微微震动，前景的主体显得渺小。',
      'Effect: something colossal rises from the distant haze; the ground trembles and the subject looks tiny before it.',
    ),
  ],
}

export const effectCatalog = () =>
  Object.entries(effects).map(([id, [name, note, prompt]]) => ({
    id,
    motion: id,
    name: translateUi(name),
    note: translateUi(note),
    prompt: chineseOrEnglish(prompt),
  }))
