import { until } from '@vueuse/core'
import { nextTick } from 'vue'
import { failure } from '#contracts/errors'
import { wantedModel } from '#contracts/models/wanted-model'
import { showMade } from '#renderer/canvas/editing/placing/show-nodes'
import { storedModelKey } from '#renderer/canvas/node-kit/generation/models/model-key'
import { imagePresets } from '#renderer/canvas/node-kit/prompt/presets/image-presets'
import { translateUi } from '#renderer/i18n'
import { assertNobodyWrites, isInChat } from '#renderer/keys'
import {
  multiAngleViewPresets,
  parseMultiAngleSettings,
} from '#renderer/canvas/tools/image-stages/angle-settings'
import * as told from './function-texts.ts'
import { geometryLabel, saveGeometry } from './geometry/save-geometry.ts'
import { GRID_REFUSAL, splitIntoGrid } from './grid/split-grid.ts'
import { imageModels } from './image-models.ts'
import { imageIntentModels } from './intents/image-intents.ts'
import { intentOutput, prepareIntent, prepareLayers } from './intents/prepare-intent.ts'
import { parseLightingSettings, relightPresets } from '#renderer/canvas/tools/image-stages/lighting-settings'
import { editMarks } from './marks/edit-marks.ts'
import { outpaintModels } from './outpaint/outpaint-layout.ts'
import { prepareOutpaint } from './outpaint/prepare-outpaint.ts'
import { panoramaSizeForModel } from './panorama/panorama-size.ts'
import { panoramaPreviewIds } from '#renderer/canvas/tools/image-stages/panorama-view'
import { savePanoramaCapture } from './panorama/save-capture.ts'
import { pictureFunction, prepared, type PictureFunction } from './picture-function.ts'
import type { Picture } from './picture.ts'
import { applyPreset } from './presets/apply-preset.ts'
import { readSourceSize } from './source-picture.ts'
import { prepareVariation } from './variation/prepare-variation.ts'

const BUSY = '图片处理中，请稍后重试'
const NO_SOURCE = '请先设置有效原图，等待当前处理完成'
/** How long an agent waits for a panorama to be shown. It is told that it is open in any case. */
const PREVIEW_MS = 20_000

/** A node that has been made is shown to the user, who is to decide what becomes of it. */
async function shown<Made extends { nodeId: string }>({ graph, node }: Picture, making: Promise<Made>) {
  const made = await making
  await showMade(graph, node.id, [made.nodeId], { byAgent: true })
  return { ...made, ...prepared }
}

/** One of several proposals. Only the chat leads to each: on the canvas, the first one's panel would cover the others. */
const proposed: typeof shown = async (picture, making) => {
  const made = await making
  return isInChat() ? shown(picture, making) : { ...made, ...prepared }
}

/** The user is in the middle of the same thing. */
function assertNotInUse({ tool, working }: Picture, ...toolIds: string[]) {
  if (working.value || toolIds.includes(tool.value?.id ?? '')) throw failure(BUSY, 409)
}

/** The tools for pictures, as agents call them. */
export const pictureFunctions: readonly PictureFunction[] = [
  pictureFunction(told.editImageMarksTool, editMarks),

  pictureFunction(told.applyImageGeometryTool, (picture, geometry, signal) => {
    assertNotInUse(picture, 'image:crop', 'image:rotate', 'image:mirror')
    return shown(
      picture,
      picture.work(work => saveGeometry(picture, work, geometry, geometryLabel(geometry)), { signal }),
    )
  }),

  pictureFunction(told.splitImageGridTool, (picture, grid, signal) =>
    picture.work(work => splitIntoGrid(picture, work, grid), { signal, refusal: GRID_REFUSAL }),
  ),

  pictureFunction(told.prepareImageOutpaintTool, (picture, wish, signal) => {
    assertNotInUse(picture, 'image:outpaint')
    const making = picture.work(
      async work => {
        const model = wantedModel(outpaintModels(await work.step(picture.models())), wish)
        return prepareOutpaint(picture, work, { ...wish, model: storedModelKey(model) })
      },
      { signal },
    )
    return shown(picture, making)
  }),

  pictureFunction(told.prepareImageIntentTool, (picture, { intent, prompt, quality, ...wish }, signal) => {
    assertNotInUse(picture)
    const id = `image:${intent}`
    const making = picture.work(
      async work => {
        const model = wantedModel(imageIntentModels(id, await work.step(picture.models())), wish)
        const source = await readSourceSize(picture.files(), picture.image()!, work)
        const output = intentOutput(id, model, { size: wish.size, ratio: wish.ratio, picture: source })
        return prepareIntent(picture, work, { id, model, prompt, ...output, quality })
      },
      { signal },
    )
    return shown(picture, making)
  }),

  pictureFunction(told.prepareImageLayersTool, (picture, _, signal) =>
    shown(
      picture,
      picture.work(work => prepareLayers(picture, work), { signal }),
    ),
  ),

  pictureFunction(told.getImageToolsTool, async ({ node, models }) => ({
    lighting: parseLightingSettings(node.data.lighting),
    angle: parseMultiAngleSettings(node.data.multiAngle),
    lightingPresets: relightPresets,
    anglePresets: multiAngleViewPresets,
    models: imageModels(await models()).map(model => ({
      ...model,
      panoramaOutputs: {
        sphere: panoramaSizeForModel(model, 'sphere'),
        cylinder: panoramaSizeForModel(model, 'cylinder'),
      },
    })),
  })),

  pictureFunction(told.prepareImageVariationTool, (picture, wish, signal) => {
    const making = picture.work(
      async work => {
        const model = wantedModel(imageModels(await work.step(picture.models())), wish)
        return prepareVariation(picture, work, { ...wish, model })
      },
      { signal, refusal: NO_SOURCE },
    )
    return proposed(picture, making)
  }),

  pictureFunction(told.listImagePresetsTool, () => ({
    presets: imagePresets.map(({ id, label, prompt, ratio = null }) => ({
      id,
      label: translateUi(label),
      prompt: translateUi(prompt),
      ratio,
    })),
  })),

  pictureFunction(told.applyImagePresetTool, (picture, { presetId, providerId, modelId }, signal) => {
    const making = picture.work(
      async work => {
        const models = imageModels(await work.step(picture.models()))
        const chosen = modelId ? wantedModel(models, { providerId, modelId }) : undefined
        const model = chosen ? storedModelKey(chosen) : ''
        const choice = { model, offers: chosen ?? models[0] }
        const { ratio, ...made } = await applyPreset(picture, work, presetId, choice)
        return { ...made, presetId, ratio: ratio || null }
      },
      { signal, refusal: NO_SOURCE },
    )
    return proposed(picture, making)
  }),

  pictureFunction(told.openPanoramaTool, async (picture, { mode, visible }) => {
    const { tool, busy, image } = picture
    if (busy.value || !image()) throw failure('原图尚未就绪或正在处理', 409)
    const id = panoramaPreviewIds[mode]
    if (visible) {
      assertNobodyWrites()
      const opened = tool.value?.id === id ? tool.value : picture.open({ id })
      const settled = () => tool.value !== opened || opened.preview?.loading() === false
      await until(settled).toBe(true, { timeout: PREVIEW_MS })
    } else if (Object.values(panoramaPreviewIds).includes(tool.value?.id ?? '')) picture.close()
    await nextTick()
    return { mode, visible }
  }),

  pictureFunction(told.capturePanoramaTool, (picture, _, signal) => {
    const refusal = '请先打开全景预览并等待原图加载完成'
    const preview = picture.tool.value?.preview
    if (!preview?.ready()) throw failure(refusal, 409)
    return picture.work(work => savePanoramaCapture(picture, work, preview), { signal, refusal })
  }),
]
