import { isRecord, type JsonRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { kindKey, recordOf } from '#renderer/scene-engine/basics/values'
import { readColor } from '#renderer/scene-engine/builders/colors'
import { Color, type Scene } from 'three'

export const backdropTypeOf = (spec: unknown) => kindKey(recordOf(spec).type)

/** Of a colour's name, or of a record with a `value`. */
export const backgroundColorOf = (spec: unknown) =>
  new Color(readColor(isRecord(spec) ? spec.value : spec) ?? '#000000')

export function needsAsyncBackdrop(hints: unknown) {
  const { background, environment } = recordOf(hints)
  return !['', 'color'].includes(backdropTypeOf(background)) || backdropTypeOf(environment) !== ''
}

/** Colours only: what must be loaded is skipped, or refused when `strict`. */
export function applySceneBackdropSync(scene: Scene, hints: JsonRecord, { strict = false } = {}) {
  const { background } = hints
  const type = backdropTypeOf(background)
  const refuse = (what: string) => {
    throw new Error(
      `[createJsonSceneSimple] ${what} requires async loading; use createJsonScene or remove this config`,
    )
  }
  if (type && type !== 'color') {
    if (strict) refuse(`scene.background.type="${type}"`)
    sceneLogger.warn('[createJsonSceneSimple] skipped async scene.background:', type)
  } else if (isRecord(background) || (background && typeof background === 'string'))
    scene.background = backgroundColorOf(background)
  if ('environment' in hints) {
    if (strict) refuse('scene.environment')
    sceneLogger.warn('[createJsonSceneSimple] skipped scene.environment (requires async loading)')
  }
}

/** Frees the textures that were loaded for the scene's backdrop, never one that a caller has set. */
export function disposeBackdrop(scene: Scene) {
  scene.userData.halvixBackdropDisposable?.dispose()
  delete scene.userData.halvixBackdropDisposable
}
