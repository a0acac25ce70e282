/*
 * Builds the ordered table of canvas tool actions from rows written here and rows spread in from
 * the intent, geometry and preset lists. `inGroup` gives each row its group and the common shape.
 * A row that depends on a model has a `capability`, which takes the models at hand and returns
 * those that can do the work. `byId` indexes the finished table once, and both lookups read that
 * index. `smallToolEntries` has the same shape but stands apart, so the lookups don't search it.
 */
import {
  PhArrowLineRight,
  PhArrowsOutCardinal,
  PhArrowsSplit,
  PhCamera,
  PhCameraRotate,
  PhCrop,
  PhCube,
  PhEye,
  PhFileAudio,
  PhFilmSlate,
  PhGauge,
  PhGlobeSimple,
  PhGridNine,
  PhMusicNotes,
  PhPaintBrush,
  PhPanorama,
  PhPencilSimpleLine,
  PhScissors,
  PhStack,
  PhSun,
  PhTable,
  PhWaveform,
} from '@phosphor-icons/vue'
import type { MediaModel } from '#contracts/models/media-models'
import { imagePresets } from '#renderer/canvas/node-kit/prompt/presets/image-presets'
import { hasModelFor, type CanvasToolAction } from '#renderer/canvas/node-kit/tool-actions/tool-action'
import type { PanoramaMode } from './image-stages/panorama-view.ts'
import { imageGeometryTools } from './image-tools/geometry/geometry-tools.ts'
import { layerModels, referenceModels, regionModels } from './image-tools/image-models.ts'
import { imageIntentModels, imageIntents } from './image-tools/intents/image-intents.ts'
import { outpaintModels } from './image-tools/outpaint/outpaint-layout.ts'
import { panoramaSizeForModel } from './image-tools/panorama/panorama-size.ts'
import { videoEditModels, videoIntents, videoModelsWithMode } from './video-intents.ts'

/**
 * Copies the named fields instead of spreading the row. The intents and presets that are spread in
 * below carry more, such as an intent's `placeholder` and `prompt`, and that must not leak into
 * the table. A field added to `CanvasToolAction` has to be added here too, or it is dropped.
 */
const inGroup = (group: string, rows: Omit<CanvasToolAction, 'group'>[]) =>
  rows.map(({ id, label, icon, capability }): CanvasToolAction => ({ id, label, group, icon, capability }))

/**
 * Takes the mode first, so that what it returns has the form of a `capability`. A model must pass
 * `referenceModels` and also have a panorama size for that mode, so the sphere and the cylinder
 * can be offered by different models.
 */
const panoramaModels = (mode: PanoramaMode) => (models: readonly MediaModel[]) =>
  referenceModels(models).filter(model => panoramaSizeForModel(model, mode))

/** In the order in which the palette shows them. */
export const canvasToolActions: readonly CanvasToolAction[] = [
  ...inGroup('视频编辑', [
    { id: 'video:capture', label: '截取视频帧', icon: PhCamera },
    { id: 'video:extractAudio', label: '提取音轨', icon: PhMusicNotes },
    { id: 'video:separate', label: '分离音视频', icon: PhArrowsSplit },
    { id: 'video:trim', label: '片段截取', icon: PhScissors },
    { id: 'video:crop', label: '画面裁剪', icon: PhCrop },
    { id: 'video:speed', label: '视频变速', icon: PhGauge },
    ...videoIntents.map(intent => ({ ...intent, capability: videoEditModels })),
    {
      id: 'video:extend',
      label: '延长视频',
      icon: PhArrowLineRight,
      // Wrapped because the mode is a second argument; `videoEditModels` has its mode built in and
      // is passed as it is.
      capability: models => videoModelsWithMode(models, 'extend'),
    },
  ]),
  ...inGroup('图片编辑', [
    { id: 'image:lighting', label: '打光', icon: PhSun, capability: referenceModels },
    { id: 'image:angle', label: '多角度', icon: PhCameraRotate, capability: referenceModels },
    { id: 'image:grid', label: '宫格切分', icon: PhGridNine },
    { id: 'image:layers', label: '图层分离', icon: PhStack, capability: layerModels },
    {
      id: 'image:generateSphere',
      label: '生成720°全景图',
      icon: PhGlobeSimple,
      capability: panoramaModels('sphere'),
    },
    {
      id: 'image:generateCylinder',
      label: '生成360°环绕图',
      icon: PhPanorama,
      capability: panoramaModels('cylinder'),
    },
    { id: 'image:previewSphere', label: '预览720°全景图', icon: PhEye },
    { id: 'image:previewCylinder', label: '预览360°环绕图', icon: PhEye },
    { id: 'image:mark', label: '标注', icon: PhPencilSimpleLine },
    { id: 'image:inpaint', label: '重绘', icon: PhPaintBrush, capability: regionModels },
    ...imageIntents.map(intent => ({ ...intent, capability: imageIntentModels.bind(null, intent.id) })),
    ...imageGeometryTools,
    { id: 'image:outpaint', label: '扩图', icon: PhArrowsOutCardinal, capability: outpaintModels },
    ...imagePresets.map(preset => ({
      ...preset,
      id: `image:preset:${preset.id}`,
      capability: referenceModels,
    })),
  ]),
  ...inGroup('音频编辑', [
    { id: 'audio:clip', label: '截取与拼接', icon: PhScissors },
    { id: 'audio:speed', label: '变速', icon: PhGauge },
    { id: 'audio:convert', label: '转换音频格式', icon: PhFileAudio },
    { id: 'audio:split-silence', label: '按静音切分', icon: PhWaveform },
  ]),
  ...inGroup('文本工具', [{ id: 'text:storyboard', label: '生成分镜', icon: PhTable }]),
]

/** They make a node instead of working on one; their ids are the types of these nodes. */
export const smallToolEntries = inGroup('小工具', [
  { id: 'remote-director3dNode', label: '导演台', icon: PhCube },
  { id: 'remote-clipEditNode', label: '剪辑', icon: PhFilmSlate },
])

/**
 * Ids must be unique across the groups: of two actions with the same id a Map keeps the later one,
 * while the list would still show both.
 */
const byId = new Map(canvasToolActions.map(action => [action.id, action]))
/**
 * Gives undefined for an id that isn't in the table.
 */
export const toolActionById = (id: string) => byId.get(id)

/**
 * An unknown id counts as unavailable. For a known one `hasModelFor` decides, so `models` should
 * be the list the user has now; nothing is remembered between calls.
 */
export function isToolActionAvailable(id: string, models: readonly MediaModel[]) {
  const action = byId.get(id)
  return action !== undefined && hasModelFor(action, models)
}
