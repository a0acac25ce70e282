import {
  chineseOrEnglish,
  forModels,
  type ChineseAndEnglish,
} from '#renderer/canvas/node-kit/chinese-or-english'
import { translateUi } from '#renderer/i18n'
import { keepList, keptList } from '#renderer/app-settings'

/** By id. The names are translation keys. */
const cameraMovePresets: Record<string, [name: string, prompt: ChineseAndEnglish]> = {
  static: [
    '固定镜头',
    forModels(
      '固定镜头：机位和焦距全程不变，只有画面中的主体在运动。',
      'Static shot: the camera and its focal length never change; only the subject moves.',
    ),
  ],
  'push-in': [
    '缓慢推近',
    forModels(
      '运镜：镜头从中景缓慢匀速推近到特写，主体始终位于画面中心。',
      'Camera: push in slowly from a medium shot to a close-up, keeping the subject in the center.',
    ),
  ],
  'pull-out': [
    '缓慢拉远',
    forModels(
      '运镜：镜头从特写缓慢拉远到全景，逐渐展现主体所处的环境。',
      'Camera: pull out slowly from a close-up to a full shot, revealing the surroundings.',
    ),
  ],
  'pan-left': [
    '镜头左摇',
    forModels(
      '运镜：机位不动，镜头平稳地向左水平摇动，地平线保持水平。',
      'Camera: pan steadily to the left from a fixed position, keeping the horizon level.',
    ),
  ],
  'pan-right': [
    '镜头右摇',
    forModels(
      '运镜：机位不动，镜头平稳地向右水平摇动，地平线保持水平。',
      'Camera: pan steadily to the right from a fixed position, keeping the horizon level.',
    ),
  ],
  'tilt-up': [
    '镜头上摇',
    forModels(
      '运镜：机位不动，镜头从主体下方缓慢向上摇到顶部。',
      'Camera: tilt up slowly from the base of the subject to its top, from a fixed position.',
    ),
  ],
  'tilt-down': [
    '镜头下摇',
    forModels(
      '运镜：机位不动，镜头从高处缓慢向下摇，最后停在主体上。',
      'Camera: tilt down slowly from above and settle on the subject, from a fixed position.',
    ),
  ],
  truck: [
    '横移跟拍',
    forModels(
      '运镜：镜头在侧面与主体同速平行横移，距离和景别保持不变。',
      'Camera: track sideways at the pace of the subject, keeping distance and framing the same.',
    ),
  ],
  follow: [
    '跟随拍摄',
    forModels(
      '运镜：镜头在主体身后平稳跟随前进，主体在画面中的大小不变。',
      'Camera: follow smoothly behind the subject, which keeps its size in the frame.',
    ),
  ],
  orbit: [
    '环绕拍摄',
    forModels(
      '运镜：镜头以主体为中心匀速环绕半圈，高度和距离保持不变。',
      'Camera: circle halfway around the subject at an even speed, height and distance.',
    ),
  ],
  'crane-up': [
    '升镜头',
    forModels(
      '运镜：镜头从平视高度平稳升起，最后俯瞰主体和整个场景。',
      'Camera: rise smoothly from eye level to look down on the subject and the whole scene.',
    ),
  ],
  'crane-down': [
    '降镜头',
    forModels(
      '运镜：镜头从高处俯瞰平稳下降，最后停在与主体平视的高度。',
      'Camera: descend smoothly from a high view to the eye level of the subject.',
    ),
  ],
  handheld: [
    '手持跟拍',
    forModels(
      '运镜：手持镜头近距离跟随主体，带有轻微自然的晃动，主体保持清晰。',
      'Camera: follow closely by hand with a slight, natural shake, keeping the subject sharp.',
    ),
  ],
  'dolly-zoom': [
    '推拉变焦',
    forModels(
      '运镜：镜头向前推进的同时焦距变广，主体大小不变，背景向远处拉伸。',
      'Camera: dolly in while zooming out, so the subject keeps its size and the background stretches away.',
    ),
  ],
  dive: [
    '航拍俯冲',
    forModels(
      '运镜：镜头从高空远景加速向下俯冲，接近主体时减速并拉平。',
      'Camera: dive from a high aerial view, then slow down and level out near the subject.',
    ),
  ],
  roll: [
    '旋转镜头',
    forModels(
      '运镜：镜头绕光轴缓慢顺时针旋转，主体始终位于画面中心。',
      'Camera: roll slowly clockwise around the lens axis, keeping the subject in the center.',
    ),
  ],
}

export const cameraMoveCatalog = () =>
  Object.entries(cameraMovePresets).map(([id, [name, prompt]]) => ({
    id,
    /** Names the animation that shows it. */
    motion: id.replace(/-(\w)/, (_, letter: string) => letter.toUpperCase()),
    name: translateUi(name),
    prompt: chineseOrEnglish(prompt),
  }))

/** Translation keys. */
export const cameraMoveNames = Object.values(cameraMovePresets).map(([name]) => name)

/** From widest to closest; translation keys. */
export const shotSizeLabels = ['大远景', '远景', '全景', '中景', '近景', '特写', '大特写']

const FAVORITES = 'quorvex.cameraMoves.favorites'

/** The latest first. */
export const readCameraMoveFavorites = () => keptList(FAVORITES).filter(id => typeof id === 'string')

export function toggleCameraMoveFavorite(id: string) {
  const ids = readCameraMoveFavorites()
  return keepList(FAVORITES, ids.includes(id) ? ids.filter(other => other !== id) : [id, ...ids])
}
