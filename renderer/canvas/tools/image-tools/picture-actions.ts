import { defineAsyncComponent, watch, type Component } from 'vue'
import type { CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { showMade } from '#renderer/canvas/editing/placing/show-nodes'
import { assertLocalImageSize } from '#renderer/canvas/node-kit/media/image-limits'
import { imagePresets } from '#renderer/canvas/node-kit/prompt/presets/image-presets'
import { imageModels } from './image-models.ts'
import { imageIntents } from './intents/image-intents.ts'
import { prepareLayers } from './intents/prepare-intent.ts'
import { keptMarks, openMarks } from './marks/edit-marks.ts'
import type { Picture } from './picture.ts'
import { applyPreset } from './presets/apply-preset.ts'
import { readSourceRevision, readSourceSize } from './source-picture.ts'
import { preparePanorama } from './variation/prepare-variation.ts'

/** What a tool action does to a picture: it opens a view, or makes a node at once. */
export type PictureAction = {
  /** Lies in the node's picture while the tool is open, and is given `picture` and `tool`. */
  view?: Component
  /** Comes in place of merely opening the view. The node that it gives is shown. */
  start?: (picture: Picture, work: CanvasWork, id: string) => Promise<{ nodeId: string } | void>
  /** Told when that fails without words of its own. A translation key. */
  failed?: string
  /** The view has a bar in place of the node's toolbar, or wants none there. */
  top?: 'own' | 'none'
  /** The width of its panel below the node. */
  bottom?: number | string
}

const lazy = defineAsyncComponent
const NEW_NODE = '新建节点失败'

/** For a tool that works in the picture's pixels. It closes when the file is written anew. */
async function openMeasured(picture: Picture, work: CanvasWork, id: string) {
  const [files, media] = [picture.files(), picture.image()!]
  const revision = await readSourceRevision(files, media, work)
  const size = await readSourceSize(files, media, work)
  assertLocalImageSize(size.width, size.height)
  const opened = picture.open({ id, size })
  if (!revision) return
  const unwatch = files.watchUrl(media.url, async () => {
    const now = await files.stat(media.url).catch(() => undefined) // gone is changed as well
    if (now?.revision !== revision && picture.tool.value === opened) picture.dismiss()
  })
  watch(picture.tool, unwatch, { once: true })
}

const measured = { start: openMeasured, failed: '图片处理失败' }
const turn = { ...measured, view: lazy(() => import('./geometry/turn-panel.vue')) }
const intent = { view: lazy(() => import('./intents/intent-panel.vue')) }
const panorama = { view: lazy(() => import('./panorama/panorama-dialog.vue')) }
const marks: PictureAction = {
  view: lazy(() => import('./marks/marks-editor.vue')),
  top: 'own',
  start: async (picture, work, id) =>
    void (await openMarks(picture, work, id === 'image:mark' ? 'mark' : 'inpaint', keptMarks(picture))),
  failed: '原图无法读取，请下载后重新上传',
}
const preset: PictureAction = {
  failed: '快捷预设失败',
  async start(picture, work, id) {
    // without a list, the new node fits itself
    const [offers] = imageModels(await work.step(picture.models().catch(() => [])))
    const choice = { model: '', offers, otherwise: 'auto' }
    return applyPreset(picture, work, id.slice('image:preset:'.length), choice)
  },
}

/** By the id of the tool action. */
export const pictureActions: Record<string, PictureAction> = {
  'image:crop': { ...measured, view: lazy(() => import('./geometry/crop-tool.vue')), top: 'own' },
  'image:rotate': turn,
  'image:mirror': turn,
  'image:outpaint': {
    ...measured,
    view: lazy(() => import('./outpaint/outpaint-tool.vue')),
    top: 'none',
    bottom: 'max-content',
  },
  'image:grid': { view: lazy(() => import('./grid/grid-panel.vue')) },
  'image:mark': marks,
  'image:inpaint': marks,
  'image:lighting': { view: lazy(() => import('./lighting/lighting-panel.vue')), bottom: 660 },
  'image:angle': { view: lazy(() => import('./angle/angle-panel.vue')), bottom: 660 },
  'image:layers': { start: prepareLayers, failed: NEW_NODE },
  'image:generateSphere': {
    start: (picture, work) => preparePanorama(picture, work, 'sphere'),
    failed: '全景节点创建失败',
  },
  'image:generateCylinder': {
    start: (picture, work) => preparePanorama(picture, work, 'cylinder'),
    failed: '全景节点创建失败',
  },
  'image:previewSphere': panorama,
  'image:previewCylinder': panorama,
  ...Object.fromEntries(imageIntents.map(({ id }) => [id, intent])),
  ...Object.fromEntries(imagePresets.map(({ id }) => [`image:preset:${id}`, preset])),
}

export const canRunPictureAction = ({ image, busy, inpaintAllowed }: Picture, id: string) =>
  id in pictureActions && image() !== undefined && !busy.value && (id !== 'image:inpaint' || inpaintAllowed())

/** For the user, who is told when it fails. */
export async function runPictureAction(picture: Picture, id: string) {
  if (!canRunPictureAction(picture, id)) return
  const { start, failed = NEW_NODE } = pictureActions[id]!
  if (!start) return void picture.open({ id })
  const made = await picture.attempt(failed, work => start(picture, work, id))
  if (made) await showMade(picture.graph, picture.node.id, [made.nodeId])
}
