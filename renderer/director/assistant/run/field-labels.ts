import { msg } from '#contracts/i18n/message'
import { translateUi } from '#renderer/i18n'

export const documentFieldLabels = new Map(
  Object.entries({
    name: '名称',
    position: '位置',
    rotation: '旋转',
    scale: '缩放比例',
    material: '材质',
    pose: '姿势',
    hiddenParts: '身体部位',
    objectList: '场景物体',
    sceneConfig: '场景设置',
    camera: '镜头',
    controls: '镜头',
    lights: '光照',
    tracks: '动作轨道',
    cameraFrames: '机位关键帧',
    duration: '时长',
  }),
)

/** One fault of a patch is common enough to be put in a user's words. */
export function friendlyTraceText(text: string) {
  const label = documentFieldLabels.get(/^字段已存在，请使用 replace[：:]([a-zA-Z]+)$/.exec(text)?.[1] ?? '')
  return label ? translateUi(msg`${translateUi(label)}已存在，请修改现有内容`) : text
}
