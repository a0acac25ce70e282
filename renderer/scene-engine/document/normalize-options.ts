/*
 * Settles which options apply when a document is normalised. Three layers are laid over one
 * another, with the later ones winning, and what a document may set is limited to a fixed set of
 * names. The merge is shallow, so an object such as `extentInclude` is replaced whole, not
 * combined.
 */
import { recordOf, safeEntries, withoutUndefined } from '#renderer/scene-engine/basics/values'
import type { Vector } from '#renderer/scene-engine/basics/vectors'
import type { SceneDocument } from './scene-document.ts'

type Size = { width: number; height: number }

/** Where to take the view's shape from while the camera's own aspect is absurd. */
export type AspectHints = {
  rendererDomElement?: HTMLElement
  threeViewActive?: boolean
  mainViewRect?: Size
  canvasWrap?: HTMLElement
}

/** What the engine adds to a document that doesn't say it itself. */
export type NormalizeOptions = {
  autoFillLights?: boolean
  fillLightsWhenExplicitEmpty?: boolean
  autoFillCamera?: boolean
  autoFitCamera?: boolean
  autoFillSceneBackground?: boolean
  autoFitCameraMode?: 'positionAndTarget' | 'targetOnly'
  extentInclude?: { listNames?: string[]; objTypes?: string[]; halvixIds?: string[] }
  cameraFallbackPosition?: Partial<Vector>
  defaultFov?: number
  orbitDampingFactor?: number
  orbitMaxPolarAngle?: number
  sceneAutoRotate?: boolean
  aspectHints?: AspectHints
  viewDirection?: Vector
}

/**
 * Options not listed here stay undefined unless the document or the caller sets them, so readers
 * must allow for that.
 */
const DEFAULTS: NormalizeOptions = {
  autoFillLights: true,
  fillLightsWhenExplicitEmpty: false,
  autoFillCamera: false,
  autoFitCamera: false,
  autoFillSceneBackground: false,
  autoFitCameraMode: 'positionAndTarget',
}

/**
 * Other keys in `runtimeDefaults` are dropped without a warning, so a new option must be added
 * here before documents can use it.
 */
const DOCUMENT_MAY_SET = new Set([
  ...Object.keys(DEFAULTS),
  'extentInclude',
  'cameraFallbackPosition',
  'defaultFov',
  'orbitDampingFactor',
  'orbitMaxPolarAngle',
  'sceneAutoRotate',
  'aspectHints',
  'viewDirection',
])

/** The defaults, then the document's `runtimeDefaults`, then the caller. */
export function resolveNormalizeOptions(
  document: SceneDocument,
  options: NormalizeOptions = {},
): NormalizeOptions {
  const { worldInfo, sceneConfig } = recordOf(document)
  // `sceneConfig` comes second and so wins for a key in both blocks: with `autoFitCamera` true in
  // `worldInfo` and false in `sceneConfig`, the result is false.
  const fromDocument = [worldInfo, sceneConfig]
    .flatMap(block => safeEntries(recordOf(block).runtimeDefaults))
    .filter(([key]) => DOCUMENT_MAY_SET.has(key))
  // A caller's undefined is removed first, or it would wipe out the value from the document or the
  // defaults.
  return { ...DEFAULTS, ...Object.fromEntries(fromDocument), ...withoutUndefined(options) }
}
