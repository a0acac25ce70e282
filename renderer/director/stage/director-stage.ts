/*
 * Turns a scene document into a live three.js stage that draws only on request. The engine gets
 * the parsed scene without its mannequins and external models; these are built here and added to
 * the same graph, after which objects are looked up by `halvixId`. Only then can lighting be set,
 * since the sun's shadow is fitted round the objects. What must be freed is noted as it comes into
 * being, so a failure halfway disposes what was already started.
 */
import { PCFShadowMap, Vector3, type Object3D, type PerspectiveCamera } from 'three'
import { failure } from '#contracts/errors'
import { missingTarget } from '#director-document/camera/tracking'
import { add } from '#director-document/math/vectors'
import {
  directorSceneSchema,
  isMannequin,
  type DirectorScene,
  type SceneObject,
} from '#director-document/schema/scene'
import {
  defaultStageSettings,
  stageBackgroundColor,
  type StageSettings,
} from '#director-document/schema/stage'
import { translateUi } from '#renderer/i18n'
import {
  createJsonScene,
  getObjectByHalvixId,
  registerObject,
  type CanvasRuntime,
} from '#renderer/scene-engine'
import { createBackdrop } from './backdrop.ts'
import { centreOf } from './boxes.ts'
import { applyViewToCamera } from './cameras.ts'
import { importedModel } from './glb.ts'
import { applyStageLighting } from './lighting.ts'
import { materialsOf, meshesOf, placeObject } from './live-objects.ts'
import { buildMannequinMesh } from './mannequin.ts'
import { ownViewOf } from './own-view.ts'
import type { DirectorStage, StageLook } from './stage-types.ts'

export const INTERRUPTED = '三维画面已中断，请稍后重试'

/** 960 pixels on the long side, and both sides even, as video wants them. */
export const renderSize = (aspect: number) => ({
  width: 2 * Math.round(480 * Math.min(1, aspect)),
  height: 2 * Math.round(480 / Math.max(1, aspect)),
})

/** Whoever makes one disposes it: a page has few graphics contexts. Pictures come from `withOffscreenStage`. */
export async function createDirectorStage(
  canvas: HTMLCanvasElement,
  scene: DirectorScene,
  look: StageLook = {},
  beforeFrame?: () => void,
): Promise<DirectorStage> {
  // Parsed before anything is started, so a scene that is refused here leaves nothing to free.
  const source = directorSceneSchema.parse(scene)
  const { aspect = 16 / 9, lighting, settings = {} } = look
  let started: Pick<CanvasRuntime, 'dispose'> & Partial<Pick<DirectorStage, 'renderer' | 'backdrop'>> = {
    dispose() {},
  }
  // The backdrop goes before the runtime that holds its graph. Losing the context by force gives
  // it back at once instead of at garbage collection. The reset makes a second call do nothing.
  function dispose() {
    started.backdrop?.dispose()
    started.dispose()
    started.renderer?.forceContextLoss()
    started = { dispose() {} }
  }

  try {
    const runtime = await createJsonScene(engineDocument(source, aspect), {
      canvas,
      beforeFrame,
      // Noted in the callback and not after the await: if `createJsonScene` fails later on, the
      // catch below can still free the runtime.
      onRuntimeReady: ({ runtime }) =>
        void (started = { dispose: () => runtime.dispose(), renderer: runtime.renderer! }),
    })
    const objects = await completeObjects(runtime, source, look)
    const { renderer, scene: graph } = runtime
    const camera = runtime.camera as PerspectiveCamera
    const stage: DirectorStage = {
      ...{ scene: graph, camera, renderer, source, dispose },
      backdrop: (started.backdrop = createBackdrop(graph)),
      objectOf: id => objects.get(id),
      // The point is the middle of the object's box or its own origin in the world. The offset is
      // added along world axes, so it doesn't turn with the object: a centre of (1, 1, 0) and an
      // offset of (0, 0.5, 0) give (1, 1.5, 0).
      resolveTarget({ objectId, point, offset }) {
        const object = objects.get(objectId)
        if (!object) throw missingTarget()
        return add(point === 'center' ? centreOf(object) : object.getWorldPosition(new Vector3()), offset)
      },
      render: () => renderer.render(graph, camera),
      // Rendering on a lost context doesn't throw, so without the check a caller would take an
      // empty picture for a good one. The canvas is the renderer's own, and the next draw
      // overwrites it.
      draw() {
        stage.render()
        if (renderer.getContext().isContextLost()) throw failure(INTERRUPTED, 503)
        return renderer.domElement
      },
      invalidate: () => void runtime.invalidate(),
      start: () => void runtime.start(),
    }

    const { width, height } = renderSize(aspect)
    // A pixel ratio of 1 keeps the buffer at exactly these sizes: an aspect of 16 / 9 gives 960 by
    // 540, and 0.5 gives 480 by 960.
    renderer.setDrawingBufferSize(width, height, 1)
    renderer.shadowMap.type = PCFShadowMap
    // Stages share shapes, and one that is disposed frees them for all. They are uploaded again once in a frame, but the
    // next frame begins with the number under which the last shadows were drawn.
    graph.onBeforeRender = () => void renderer.info.render.frame++
    camera.aspect = aspect
    camera.userData.directorResolveTarget = stage.resolveTarget
    applyViewToCamera(camera, ownViewOf(stage))
    if (lighting) applyStageLighting(stage, lighting)
    await applyStageSettings(stage, settings)
    return stage
  } catch (error) {
    dispose()
    throw error
  }
}

/**
 * Fields that are left out fall back to the defaults, not to what was applied before. A frame is
 * asked for at once and again when the backdrop is ready.
 */
export async function applyStageSettings(stage: DirectorStage, chosen: StageSettings) {
  const settings = { ...defaultStageSettings, ...chosen }
  stage.invalidate()
  await stage.backdrop.apply(settings, stageBackgroundColor(stage.source, settings))
  stage.invalidate()
}

/**
 * Decides both what the engine is not given and what `completeObjects` builds, so that no object
 * is built twice or left out.
 */
const isBuiltHere = (object: SceneObject) => isMannequin(object) || object.objType === 'external'

/** What the engine builds: the solids and the lights, in a frame that draws only when asked. */
function engineDocument({ version, sceneConfig, objectList }: DirectorScene, aspect: number) {
  // `roll` and `tracking` are kept from the engine, as are `assembly` and `hidden` below. Hidden
  // objects are therefore built too, and `completeObjects` makes them invisible.
  const { roll, tracking, ...camera } = sceneConfig.camera
  const { width, height } = renderSize(aspect)
  return {
    version,
    sceneConfig: {
      ...sceneConfig,
      camera,
      controls: { enabled: false },
      canvasWidth: width,
      canvasHeight: height,
      renderer: { antialias: true, ratioRate: 1 / devicePixelRatio, shadowMapEnabled: true },
      renderLoop: {
        autoResize: false,
        firstAutoResize: false,
        updateAnimations: false,
        scheduleMode: 'demand',
      },
    },
    objectList: objectList
      .filter(object => !isBuiltHere(object))
      .map(({ assembly, hidden, ...record }) => record),
  }
}

/** Adds mannequins and imported models, and gives all live objects by their ids. */
async function completeObjects({ scene }: CanvasRuntime, { objectList }: DirectorScene, look: StageLook) {
  const objects = new Map<string, Object3D>()
  // Keeps the order of `objectList`, with undefined for other kinds, so that an index finds its
  // model below. One failed import fails the whole stage.
  const models = await Promise.all(
    objectList.map(record => (record.objType === 'external' ? modelOf(record, look) : undefined)),
  )
  for (const [index, record] of objectList.entries()) {
    if (isBuiltHere(record)) {
      const built = models[index] ?? mannequinOf(record)
      scene.add(built)
      placeObject(built, record)
      registerObject(built, record, { recursive: !isMannequin(record) }, scene)
    }
    // Finds the engine's objects as well as those just registered. One that isn't found stays out
    // of the map, and `objectOf` gives undefined for it.
    const live = getObjectByHalvixId(record.halvixId, scene)
    if (!live) continue
    live.visible = !record.hidden
    for (const mesh of meshesOf(live)) mesh.castShadow = mesh.receiveShadow = true
    objects.set(record.halvixId, live)
  }
  return objects
}

/**
 * `type` and `color` are taken out before the rest is assigned: a three.js material has its own
 * `type`, and its `color` is an object that a string must not replace.
 */
function mannequinOf({
  halvixId,
  hiddenParts,
  bodyType,
  material: { type, color, ...surface },
}: SceneObject) {
  const mannequin = buildMannequinMesh(halvixId, color, hiddenParts, bodyType)
  for (const material of materialsOf(mannequin)) Object.assign(material, surface)
  return mannequin
}

async function modelOf(record: SceneObject, { resolveExternalAsset }: StageLook) {
  const { name, assetPath, assetId, geometry } = record
  const reference = assetPath ?? assetId
  if (!resolveExternalAsset) throw failure('外部资产需要桌面工作区解析器')
  if (!reference) throw failure('外部资产引用无效')
  const model = await importedModel(await resolveExternalAsset(reference), geometry.standing === true)
  // The name is put on this stage's copy, so the kept model and its other copies don't change. An
  // empty name also gets the default.
  return Object.assign(model, { name: name || translateUi('外部资产') })
}
