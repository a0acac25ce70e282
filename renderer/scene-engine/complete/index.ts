// The whole engine: importing this adds every subject's rows to the tables that index.ts runs with.
// No screen of the app does. The engine's test page shows it, and benchmarks measure it.
import { prepareAssetLibrary } from './assets/asset-library.ts'
import { createAssetRegistry } from './assets/asset-registry.ts'
import { createTextureUrlCache } from './assets/texture-url-cache.ts'
import { createArchiveUrls } from './archives/archive-urls.ts'
import { deployBackdrop } from './backdrop/scene-backdrop.ts'
import { combineSolid } from './builders/csg.ts'
import { createTweenGroup, growIn } from './builders/grow-in.ts'
import { applySceneHelpers } from './builders/helpers.ts'
import {
  buildInstancedBox,
  buildMergedBox,
  createInstancedObject,
  placeSolid,
} from './builders/many-solids.ts'
import { manySolids, solidSteps } from '#renderer/scene-engine/builders/solids'
import { applyFirstPersonConfig, createFirstPersonControls } from './controls/first-person.ts'
import { applyFlyConfig, createFlyControls } from './controls/fly.ts'
import { applyOrbitConfig, createOrbitControls } from './controls/orbit.ts'
import { attachPlayerRig } from './controls/player-rig.ts'
import {
  createCss3dPanel,
  createCss3dPanelSlot,
  disposeCss3dPanel,
  placeCss3dPanel,
} from './css3d/css3d-panel.ts'
import { wireCss3d } from './css3d/css3d-layer.ts'
import { readyEvents } from '#renderer/scene-engine/deploy/object-lifecycle'
import { createDeployScheduler } from './deploy/deploy-scheduler.ts'
import { addRecordBuilders } from '#renderer/scene-engine/deploy/record-builders'
import { leftToDeployer } from '#renderer/scene-engine/domains/deployers'
import { invokeDomainModel } from './domains/domain-models.ts'
import { addRecordAppliers } from './editing/apply-record.ts'
import { createEventBindingStore } from './events/event-bindings.ts'
import { wireEventMechanism } from './events/event-wiring.ts'
import { dynamicReadyEvent } from './events/object-events.ts'
import { autoFitCamera } from './framing/fit-camera.ts'
import { createHeatMapObject } from './heat/heat-records.ts'
import { wireIntro } from './intro/intro-wiring.ts'
import {
  fitSteps,
  loadWirings,
  resolveRuntimeLoadOptions,
} from '#renderer/scene-engine/load/create-json-scene'
import { deploySteps } from '#renderer/scene-engine/load/deploy-scene'
import { deployExternalModel, loadSkinnedModel } from './models/external-models.ts'
import { paintModel } from './models/model-materials.ts'
import { placeModel } from './models/view-models.ts'
import { createAnimationStateMachineManager } from './motion/animation-machines.ts'
import { createGltfMixerManager } from './motion/model-mixers.ts'
import { runRecordAnimations } from './motion/record-animations.ts'
import { createShaderMotionManager } from './motion/shader-motion.ts'
import { createPlaneScrollManager } from './motion/texture-scroll.ts'
import { updateViewModelFollow } from './motion/view-model-follow.ts'
import { deployNativeRecord, nativeSteps } from './native/native-builder.ts'
import { deployNativeSceneEntry } from './native/native-scene.ts'
import { prepareNativeTypes } from './native/native-types.ts'
import { configureInfoPanelConcurrency, createInfoPanelDeployState } from './panels/capture-gate.ts'
import { deployInfoPanel, placeInfoPanel } from './panels/info-panel.ts'
import { createGpuParticleManager } from './particles/gpu-emitter.ts'
import { deployEmitterRecord } from './particles/particle-emitters.ts'
import { createPointsMotionManager } from './particles/points-motion.ts'
import { createPointsObject } from './particles/points.ts'
import { deployBoxHelpers } from './passes/box-helpers.ts'
import { createScenePassRegistry } from './passes/pass-registry.ts'
import { deployPostProcessing } from './passes/passes.ts'
import { controlsKinds } from '#renderer/scene-engine/runtime/controls'
import { clipSteps, followSteps, motionSteps } from '#renderer/scene-engine/runtime/frame-steps'
import { completeContext } from './scope/complete-context.ts'
import { createDescriptorBinding, createTransformReconcileThrottle } from './scope/record-sync.ts'
import { addContextSlots } from '#renderer/scene-engine/scope/runtime-context'
import { objectDisposers } from '#renderer/scene-engine/scope/object-trees'
import { createLineObject } from './shapes/lines.ts'
import {
  createBufferMesh,
  createIrregularGeometry,
  createIrregularPlane,
  createShapeExtrude,
  createShapePlane,
  placeOutline,
} from './shapes/shape-objects.ts'
import { createSprite, placeSprite } from './shapes/sprites.ts'
import { createTube } from './shapes/tubes.ts'
import {
  applySoundRecord,
  createAudioSession,
  deploySceneAudio,
  removeEngineSounds,
  stopSound,
} from './sound/scene-audio.ts'
import { deployText, preloadTextFonts } from './text/text-labels.ts'
import { applyTextTransform } from './text/texture-label.ts'
import { createRuntimeEntityRegistry } from './services/entity-registry.ts'
import { createEventManagerSlot } from './services/event-manager-slot.ts'
import { createFrameCommitScheduler } from './services/frame-commit-scheduler.ts'
import { applySceneTextureDefaults, createTextureSamplingState } from './textures/sampling.ts'
import { createTexturedPlane, textureNativeObject, textureSolid } from './textures/textured-objects.ts'

// Each value is a factory and none is called here. The keys are the names that the motion and clip
// steps further down read through completeContext(scene), such as pointsMotion, tweenGroup and
// animationMixer, so renaming a slot means renaming it there as well.
addContextSlots({
  descriptorSync: createTransformReconcileThrottle,
  descriptorBinding: createDescriptorBinding,
  deployScheduler: createDeployScheduler,
  eventManagerSlot: createEventManagerSlot,
  assetRegistry: createAssetRegistry,
  textureUrlCache: createTextureUrlCache,
  textureSampling: createTextureSamplingState,
  eventBindingRegistry: createEventBindingStore,
  audioSession: createAudioSession,
  infoPanelDeploy: createInfoPanelDeployState,
  css3dPanels: createCss3dPanelSlot,
  animationStateMachine: createAnimationStateMachineManager,
  animationMixer: createGltfMixerManager,
  pointsMotion: createPointsMotionManager,
  particleGpuCompute: createGpuParticleManager,
  planeScrollMotion: createPlaneScrollManager,
  shaderMotion: createShaderMotionManager,
  scenePassRegistry: createScenePassRegistry,
  archiveUrls: createArchiveUrls,
  tweenGroup: createTweenGroup,
  // Wrapped so that createFrameCommitScheduler is called with no arguments. Listed bare like its
  // neighbours, it would receive whatever the slot's caller passes.
  frameCommitScheduler: () => createFrameCommitScheduler(),
  entityRegistry: createRuntimeEntityRegistry,
})

// The keys are record kinds, and a builder is called with record, parent and context in that
// order. Points and particles share one builder. Wind and shaderSurface get no builder of their
// own: leftToDeployer is given their name, which has to match the key.
addRecordBuilders({
  plane: createTexturedPlane,
  // deployNativeRecord wants the parent first, so the row swaps the first two arguments. Listing
  // the function bare would hand it the record as its parent.
  native: (record, parent, context) => deployNativeRecord(parent, record, context),
  // The same swap as for native: invokeDomainModel takes parent, record, context.
  domain: (record, parent, context) => invokeDomainModel(parent, record, context),
  heatMap: createHeatMapObject,
  wind: leftToDeployer('wind'),
  shaderSurface: leftToDeployer('shaderSurface'),
  text: deployText,
  // Here too the parent comes first, and the context is not passed on, so the panel's builder has
  // to find anything about the running scene by way of the parent or the record.
  infoPanel: (record, parent) => deployInfoPanel(parent, record),
  css3dPanel: createCss3dPanel,
  audio: deploySceneAudio,
  line: createLineObject,
  tube: createTube,
  sprite: createSprite,
  shapePlane: createShapePlane,
  shapeExtrude: createShapeExtrude,
  bufferMesh: createBufferMesh,
  irregularPlane: createIrregularPlane,
  irregularGeometry: createIrregularGeometry,
  points: createPointsObject,
  particles: createPointsObject,
  particleEmitter: deployEmitterRecord,
  instanced: createInstancedObject,
  externalModel: deployExternalModel,
  skinned: loadSkinnedModel,
})

// Fills in the imported object instead of replacing it, because an import cannot be reassigned and
// other modules that hold the same object must see the two builders. One goes under instance, the
// other under merge.
Object.assign(manySolids, { instance: buildInstancedBox, merge: buildMergedBox })

// A row can hold place, paint and madeFrom. madeFrom is either true or a list of record fields:
// audio, box, externalModel and skinned name their fields, the other rows say true. HeatMap, line,
// tube and points have no place function, and only the two model kinds have paint. A new field
// that a listed kind is built from belongs in its list, as mtlPath does for externalModel but not
// for skinned.
addRecordAppliers({
  infoPanel: { place: placeInfoPanel, madeFrom: true },
  css3dPanel: { place: placeCss3dPanel, madeFrom: true },
  text: { place: applyTextTransform, madeFrom: true },
  audio: { place: applySoundRecord, madeFrom: ['audioUrl', 'url', 'mode'] },
  heatMap: { madeFrom: true },
  line: { madeFrom: true },
  tube: { madeFrom: true },
  sprite: { place: placeSprite, madeFrom: true },
  points: { madeFrom: true },
  box: { place: placeSolid, madeFrom: ['transforms', 'geometryArr', 'materialArr', 'combineArr'] },
  instanced: { place: placeSolid, madeFrom: true },
  shapePlane: { place: placeOutline, madeFrom: true },
  shapeExtrude: { place: placeOutline, madeFrom: true },
  bufferMesh: { place: placeOutline, madeFrom: true },
  externalModel: { place: placeModel, paint: paintModel, madeFrom: ['modelPath', 'mtlPath'] },
  skinned: { place: placeModel, paint: paintModel, madeFrom: ['modelPath'] },
})

// The key is the step's name in the table, which need not be the function's: combineSolid goes in
// as csg, while growIn keeps its own name. Object literals keep the order in which such keys are
// written, so moving a row here also changes the order in which the table receives it.
solidSteps.add({ textures: textureSolid, csg: combineSolid, growIn })
nativeSteps.add({ textures: textureNativeObject })

// Each step is called with one object that describes the deployment. Rows that name a function
// directly hand it that whole object; the arrow rows pick out the parts that their function takes
// as separate arguments. What a row returns goes back to whoever runs the steps, so an arrow with
// void in it deliberately gives back nothing.
deploySteps.add({
  assets: prepareAssetLibrary,
  // Takes the normalized scene and the runtime context apart, since applySceneTextureDefaults
  // expects two arguments and not the deployment object.
  textureDefaults: ({ normalized, runtimeContext }) => applySceneTextureDefaults(normalized, runtimeContext),
  nativeTypes: prepareNativeTypes,
  nativeScene: deployNativeSceneEntry,
  backdrop: deployBackdrop,
  // Only the helpers' part of the normalized scene is passed, so nothing else in the document can
  // influence this step.
  helpers: ({ scene, normalized }) => applySceneHelpers(scene, normalized.helpersConfig),
  // Needs the runtime context beside the document, so the setting can belong to one running scene
  // and not to the whole module.
  infoPanels: ({ normalized, runtimeContext }) => configureInfoPanelConcurrency(normalized, runtimeContext),
  // Works on the target's camera and not on the scene: a camera can be handed in from outside the
  // scene's tree, where a walk through the scene would not reach it.
  cameraAudio: ({ target }) => removeEngineSounds(target.camera),
  // Fonts are preloaded only when the deployment is a waiting one. Otherwise the step gives back
  // the falsy flag itself and starts nothing; when waiting, it gives back the result of the
  // preload, so that the caller has something to wait for.
  fonts: ({ normalized, waiting }) =>
    waiting && preloadTextFonts(normalized.sceneConfig, normalized.objectList),
  // The result is dropped with void, so the step returns undefined and a caller that awaits its
  // steps is not held up by the box helpers.
  boxHelpers: ({ scene, normalized }) => void deployBoxHelpers(scene, normalized),
  // Dropped in the same way, but deployPostProcessing receives the whole deployment object, unlike
  // the helpers above.
  passes: deploy => void deployPostProcessing(deploy),
  // The rig needs both the camera and the controls of the target, so both must exist by the time
  // this step runs.
  playerRig: ({ scene, target, normalized }) =>
    attachPlayerRig(scene, target.camera, target.controls, normalized.cameraConfig),
})

// Fit steps have a different shape from deploy steps: the camera and controls come in the first
// argument, the normalized scene in the second.
fitSteps.add({
  // The load options are worked out again from the normalized scene on each run, so the step keeps
  // nothing between scenes.
  cameraFit: ({ camera, controls }, normalized) =>
    autoFitCamera(camera, controls, normalized, resolveRuntimeLoadOptions(normalized)),
})

// Wirings subscribe to the lifecycle of a load and do no work of their own yet. wireIntro, for
// example, is given the bus and the load options and registers one handler for the ready event and
// one for the time before disposal.
loadWirings.add({ intro: wireIntro, css3d: wireCss3d, eventMechanism: wireEventMechanism })

// Both are appended to a shared array, which keeps the disposers already in it. A module body runs
// once however often it is imported, so neither is entered twice.
objectDisposers.push(stopSound, disposeCss3dPanel)
// Appended once in the same way, next to whatever ready events the array already holds.
readyEvents.push(dynamicReadyEvent)

// Motion steps get the scene and the time since the last frame. They look up their manager through
// completeContext(scene) on each run and store nothing here, so the same rows serve several
// scenes, each with its own managers.
motionSteps.add({
  // traverse visits the scene itself and all descendants, hidden ones included, so the cost grows
  // with the size of the tree. runRecordAnimations must not add or remove children while the walk
  // is under way.
  recordAnimations: (scene, delta) => scene.traverse(object => runRecordAnimations(object, delta)),
  pointsMotion: (scene, delta) => completeContext(scene).pointsMotion.updatePointsMotion(delta),
  // The manager comes from the scene's particleGpuCompute slot, filled by createGpuParticleManager
  // above.
  particleGpuCompute: (scene, delta) =>
    completeContext(scene).particleGpuCompute.updateParticleGpuCompute(delta),
  // Reads the planeScrollMotion slot, so it moves only what was registered with this scene's own
  // manager.
  planeScrollMotion: (scene, delta) =>
    completeContext(scene).planeScrollMotion.updatePlaneScrollMotion(delta),
  // The same delta is passed twice: as the first argument, and as deltaSeconds beside the scene in
  // the second. Keep the two equal when changing either.
  shaderMotion: (scene, delta) =>
    completeContext(scene).shaderMotion.updateShaderMotion(delta, { scene, deltaSeconds: delta }),
  // The one motion step that ignores delta. The tween group is updated without a time, so slowing
  // or scaling delta in the caller has no effect on tweens through this row.
  tweens: scene => completeContext(scene).tweenGroup.update(),
})
// These steps are kept in a table of their own, apart from the motion steps. The state machines
// are listed ahead of the mixers; keep that order, so that a change of state can reach the mixers
// before they are advanced.
clipSteps.add({
  stateMachines: (scene, delta) =>
    completeContext(scene).animationStateMachine.updateAnimationStateMachines(delta),
  // Advances the mixers held in the scene's animationMixer slot, by the same delta that the state
  // machines receive.
  mixers: (scene, delta) => completeContext(scene).animationMixer.updateRegisteredAnimationMixers(delta),
})
// Listed bare, so updateViewModelFollow gets the arguments of a follow step unchanged, and a
// change to those arguments reaches it directly.
followSteps.add({ viewModels: updateViewModelFollow })

// Each kind pairs a function that creates controls with one that applies a configuration to them;
// the two must agree on the type of controls. The calls chain because set returns the map, and
// setting an existing name again replaces its pair.
controlsKinds
  .set('orbit', { create: createOrbitControls, apply: applyOrbitConfig })
  .set('firstPerson', { create: createFirstPersonControls, apply: applyFirstPersonConfig })
  .set('fly', { create: createFlyControls, apply: applyFlyConfig })

export * from '#renderer/scene-engine/index'

// documents
export { mergeListsByKey, mergeObjectLists } from './document/merge-lists.ts'
export { normalizeScenePayload } from '#renderer/scene-engine/document/normalize-scene'
export { convertSubSceneLayout } from './document/sub-scene-layouts.ts'
export { evaluateNumericExpression } from './repair/numeric-expression.ts'
export { summarizeSceneUsage, validateSceneContent } from './repair/scene-content.ts'
export { parseSceneJsonText, sanitizeSceneJsonText } from './repair/scene-text.ts'

// loading
export { sharedLoadingManager, sharedTextureLoader } from './assets/loading-status.ts'
export { applySceneBackdrop } from './backdrop/scene-backdrop.ts'
export { createJsonSceneSimple, normalizeSceneForLoad } from '#renderer/scene-engine/load/create-json-scene'
export { deployJsonScene, deployJsonSceneSync } from '#renderer/scene-engine/load/deploy-scene'
export { FRAME_EVENTS, LOAD_EVENTS, TEARDOWN_EVENTS } from '#renderer/scene-engine/load/lifecycle-events'
export { exportSceneNativeJson, parseNativeJsonAndAdd, wrapNativeSceneJson } from './native/native-json.ts'
export { createSceneRuntime } from '#renderer/scene-engine/runtime/scene-runtime'

// a running scene
export { deployJsonObject, deployJsonObjectAsync } from './deploy/deploy-object.ts'
export { redeployObjectFromRecord } from './deploy/rebuild-object.ts'
export { computeSceneFitBounds } from './framing/fit-bounds.ts'
export { fitCameraToBox } from './framing/fit-camera.ts'
export { updateSceneMotion } from '#renderer/scene-engine/runtime/frame-steps'
export { getObjectByRefName, getObjectsByName } from '#renderer/scene-engine/scope/live-objects'
export { unregisterObject } from '#renderer/scene-engine/scope/object-registry'
export { detachAndUnregister } from '#renderer/scene-engine/scope/object-trees'
export { markRecordJsonDirty, reconcileTransformToDescriptor } from './scope/record-sync.ts'
/**
 * Exported by its local name because the steps above use the same import.
 */
export { completeContext }

// events, commands and what is written back
export { createCommandContext } from './commands/command-result.ts'
export { executeSceneCommand, sharedCommandRegistry } from './commands/execute.ts'
export {
  addObjectFromDescriptor,
  addObjectFromDescriptorAsync,
  removeObjectById,
} from './editing/add-remove.ts'
export { applyJsonPatch } from './editing/json-patch.ts'
export { patchObject, patchObjectAsync, setObjectPath } from './editing/patch-object.ts'
export { registerObjTypeEventCapabilities } from './events/event-capabilities.ts'
export { createPointerEventDispatcher } from './events/pointer-host.ts'
export { bindSceneEventRuntime } from './events/scene-events.ts'
export { DESCRIPTOR_BINDING_STATES, findExportBlockers } from './export/capture-descriptor.ts'
export { sceneToStandardJson, sceneToStandardJsonSimple } from './export/standard-json.ts'

// what a host can add
export { registerActionHandler } from './events/actions.ts'
export { registerDeployer, registerGroupChildInterceptor } from '#renderer/scene-engine/domains/deployers'
export { registerDomains, type DomainDescriptor } from '#renderer/scene-engine/domains/domain-registry'
export { registerShaderMotionPreset } from './motion/shader-motion.ts'
export { setupPlaneScrollMotion } from './motion/texture-scroll.ts'
export { registerParticleEmitterProvider } from './particles/particle-emitters.ts'
export { registerControlsBuilder } from '#renderer/scene-engine/runtime/controls'
