// What the app uses of the engine: solids, planes, groups and lights before a colour. The rest is in complete/.
export type { ObjectRecord, SceneDocument } from './document/scene-document.ts'
export { limitShadows } from './builders/lights.ts'
export { createJsonScene } from './load/create-json-scene.ts'
export type { FrameEvent, RuntimeEvent } from './load/lifecycle-events.ts'
export type { CanvasRuntime, LoadedScene, LoadOptions } from './load/load-options.ts'
export type { SceneRuntime } from './runtime/scene-runtime.ts'
export { createGltfLoader } from './models/gltf-loader.ts'
export { getObjectByHalvixId, registerObject } from './scope/live-objects.ts'
