// i18n-ignore-file: the catalogue has its own English, and models read it
import { chineseOrEnglish, type ChineseAndEnglish } from '#renderer/canvas/node-kit/chinese-or-english'
import { readStoredList, writeStoredList } from '#renderer/canvas/node-kit/stored-list'

export type CameraMovePreset = {
  id: string
  /** Names the animation that shows it. */
  motion: string
  name: ChineseAndEnglish
  prompt: ChineseAndEnglish
}

const move = (
  id: string,
  name: ChineseAndEnglish,
  [chinese, english]: ChineseAndEnglish,
): CameraMovePreset => ({
  id,
  motion: id.replace(/-(\w)/, (_, letter: string) => letter.toUpperCase()),
  name,
  prompt:
    id === 'static'
      ? [`固定镜头：${chinese}`, `Static shot: ${english}`]
      : [`运镜：${chinese}`, `Camera: ${english}`],
})

export const cameraMovePresets: readonly CameraMovePreset[] = [
  move(
    'static',
    ['固定镜头', 'Static shot'],
    [
      '机位和焦距全程不变，只有画面中的主体在运动。',
      'the camera and its focal length never change; only the subject moves.',
    ],
  ),
  move(
    'push-in',
    ['缓慢推近', 'Slow push-in'],
    [
      '镜头从中景缓慢匀速推近到特写，主体始终位于画面中心。',
      'push in slowly from a medium shot to a close-up, keeping the subject in the center.',
    ],
  ),
  move(
    'pull-out',
    ['缓慢拉远', 'Slow pull-out'],
    [
      '镜头从特写缓慢拉远到全景，逐渐展现主体所处的环境。',
      'pull out slowly from a close-up to a full shot, revealing the surroundings.',
    ],
  ),
  move(
    'pan-left',
    ['镜头左摇', 'Pan left'],
    [
      '机位不动，镜头平稳地向左水平摇动，地平线保持水平。',
      'pan steadily to the left from a fixed position, keeping the horizon level.',
    ],
  ),
  move(
    'pan-right',
    ['镜头右摇', 'Pan right'],
    [
      '机位不动，镜头平稳地向右水平摇动，地平线保持水平。',
      'pan steadily to the right from a fixed position, keeping the horizon level.',
    ],
  ),
  move(
    'tilt-up',
    ['镜头上摇', 'Tilt up'],
    [
      '机位不动，镜头从主体下方缓慢向上摇到顶部。',
      'tilt up slowly from the base of the subject to its top, from a fixed position.',
    ],
  ),
  move(
    'tilt-down',
    ['镜头下摇', 'Tilt down'],
    [
      '机位不动，镜头从高处缓慢向下摇，最后停在主体上。',
      'tilt down slowly from above and settle on the subject, from a fixed position.',
    ],
  ),
  move(
    'truck',
    ['横移跟拍', 'Tracking shot'],
    [
      '镜头在侧面与主体同速平行横移，距离和景别保持不变。',
      'track sideways at the pace of the subject, keeping distance and framing the same.',
    ],
  ),
  move(
    'follow',
    ['跟随拍摄', 'Follow shot'],
    [
      '镜头在主体身后平稳跟随前进，主体在画面中的大小不变。',
      'follow smoothly behind the subject, which keeps its size in the frame.',
    ],
  ),
  move(
    'orbit',
    ['环绕拍摄', 'Orbit'],
    [
      '镜头以主体为中心匀速环绕半圈，高度和距离保持不变。',
      'circle halfway around the subject at an even speed, height and distance.',
    ],
  ),
  move(
    'crane-up',
    ['升镜头', 'Crane up'],
    [
      '镜头从平视高度平稳升起，最后俯瞰主体和整个场景。',
      'rise smoothly from eye level to look down on the subject and the whole scene.',
    ],
  ),
  move(
    'crane-down',
    ['降镜头', 'Crane down'],
    [
      '镜头从高处俯瞰平稳下降，最后停在与主体平视的高度。',
      'descend smoothly from a high view to the eye level of the subject.',
    ],
  ),
  move(
    'handheld',
    ['手持跟拍', 'Handheld'],
    [
      '手持镜头近距离跟随主体，带有轻微自然的晃动，主体保持清晰。',
      'follow closely by hand with a slight, natural shake, keeping the subject sharp.',
    ],
  ),
  move(
    'dolly-zoom',
    ['推拉变焦', 'Dolly zoom'],
    [
      '镜头向前推进的同时焦距变广，主体大小不变，背景向远处拉伸。',
      'dolly in while zooming out, so the subject keeps its size and the background stretches away.',
    ],
  ),
  move(
    'dive',
    ['航拍俯冲', 'Aerial dive'],
    [
      '镜头从高空远景加速向下俯冲，接近主体时减速并拉平。',
      'dive from a high aerial view, then slow down and level out near the subject.',
    ],
  ),
  move(
    'roll',
    ['旋转镜头', 'Camera roll'],
    [
      '镜头绕光轴缓慢顺时针旋转，主体始终位于画面中心。',
      'roll slowly clockwise around the lens axis, keeping the subject in the center.',
    ],
  ),
]

/** From widest to closest. */
const shotSizes: readonly ChineseAndEnglish[] = [
  ['大远景', 'Extreme wide shot'],
  ['远景', 'Wide shot'],
  ['全景', 'Full shot'],
  ['中景', 'Medium shot'],
  ['近景', 'Medium close-up'],
  ['特写', 'Close-up'],
  ['大特写', 'Extreme close-up'],
]

export const cameraMoveCatalog = () =>
  cameraMovePresets.map(({ name, prompt, ...move }) => ({
    ...move,
    name: chineseOrEnglish(name),
    prompt: chineseOrEnglish(prompt),
  }))

export const cameraMoveNames = () => cameraMovePresets.map(({ name }) => chineseOrEnglish(name))
export const shotSizeLabels = () => shotSizes.map(chineseOrEnglish)

const FAVORITES = 'quorvex.cameraMoves.favorites'

/** The latest first. */
export const readCameraMoveFavorites = () => readStoredList(FAVORITES).filter(id => typeof id === 'string')

export function toggleCameraMoveFavorite(id: string) {
  const ids = readCameraMoveFavorites()
  return writeStoredList(FAVORITES, ids.includes(id) ? ids.filter(other => other !== id) : [id, ...ids])
}
