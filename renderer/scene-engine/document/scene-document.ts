import type { JsonRecord } from '#contracts/json'
import type { NormalizeOptions } from './normalize-options.ts'
import type { FriendlyListSpec } from './friendly-lists.ts'

/** Written by hand, by a model or by the director: nothing about its fields is certain. */
export type SceneDocument = JsonRecord

/** One object of a scene, of the kind that its `objType` names. */
export type ObjectRecord = JsonRecord

/** One list of records: first those that set up the run time, then the content, nested by `subScene`. */
export type StandardPayload = SceneDocument & { objectList: ObjectRecord[] }

/** The same records in typed lists, with the run time's settings as sections. */
export type CompatPayload = SceneDocument & { worldInfo: JsonRecord; sceneConfig: JsonRecord }

export type LightsMeta = {
  lightsKeyPresent: boolean
  explicitEmpty: boolean
  explicitLights: JsonRecord[]
  hasExplicitNonEmpty: boolean
}

export type HelpersConfig = { grid?: JsonRecord; axes?: JsonRecord }

export type NormalizedScene = {
  sourcePayload: SceneDocument
  payload: StandardPayload
  compatPayload: CompatPayload
  defaultModelTemplate: ObjectRecord | null
  friendlyMap: Record<string, FriendlyListSpec>
  worldInfo: JsonRecord
  sceneConfig: JsonRecord
  sceneHints: JsonRecord
  cameraConfig: JsonRecord
  controlsConfig: JsonRecord
  rendererConfig: JsonRecord
  renderLoopConfig: JsonRecord
  lightsConfig: JsonRecord[]
  hasExplicitLights: boolean
  lightsMeta: LightsMeta
  helpersConfig: HelpersConfig | null
  objectList: ObjectRecord[]
  assetLibrary: unknown
  nativeSceneEntry: { source: JsonRecord; json: unknown } | null
  canvasWidth?: number
  canvasHeight?: number
  // what a load adds
  defaultLightsInjected?: boolean
  defaultLightsInjectReason?: string
  defaultCameraInjected?: boolean
  runtimeLoadOptions?: NormalizeOptions
}
