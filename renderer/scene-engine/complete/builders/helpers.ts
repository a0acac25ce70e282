/*
 * Puts a grid and an axes helper into a scene as its configuration asks. Each call first removes
 * the helpers that are there, recognized by the kind in their attached records, and then builds,
 * adds and registers new ones. Calling it with null therefore just clears them.
 */
import { isRecord } from '#contracts/json'
import { trackDisposable } from '#renderer/scene-engine/assets/disposables'
import { finite } from '#renderer/scene-engine/basics/values'
import { kindOf } from '#renderer/scene-engine/document/record-kinds'
import type { HelpersConfig } from '#renderer/scene-engine/document/scene-document'
import { disposeDescendants } from '#renderer/scene-engine/load/scene-reset'
import { attachedRecordOf, attachRecordToObject } from '#renderer/scene-engine/scope/attached-record'
import { registerObject } from '#renderer/scene-engine/scope/live-objects'
import { ASSIST_KINDS } from '#renderer/scene-engine/scope/record-indexes'
import { AxesHelper, GridHelper, type Scene } from 'three'
import { readColor } from '#renderer/scene-engine/builders/colors'
import { applyRecordTransform } from '#renderer/scene-engine/builders/placement'

/** Replaces whatever helpers the scene had. */
export function applySceneHelpers(scene: Scene, config: HelpersConfig | null) {
  disposeDescendants(scene, object => ASSIST_KINDS.has(kindOf(attachedRecordOf(object))))
  for (const helper of [
    buildSceneHelper(config?.grid, 'gridHelper'),
    buildSceneHelper(config?.axes, 'axesHelper'),
  ]) {
    // A helper is left out when its settings aren't a record or say that it isn't visible.
    if (!helper) continue
    scene.add(helper)
    registerObject(helper, null, {}, scene)
  }
}

function buildSceneHelper(settings: unknown, objType: 'gridHelper' | 'axesHelper') {
  if (!isRecord(settings) || settings.visible === false) return null
  const { size, divisions, colorCenterLine, colorGrid, position, rotation } = settings
  // Sizes that aren't finite numbers become 10. Divisions are whole and at least one: 2.7 gives 2,
  // and 0 gives 1.
  const helper =
    objType === 'axesHelper'
      ? new AxesHelper(finite(size) ?? 10)
      : new GridHelper(
          finite(size) ?? 10,
          Math.max(1, Math.floor(finite(divisions) ?? 10)),
          readColor(colorCenterLine) ?? 0x444444,
          readColor(colorGrid) ?? 0x888888,
        )
  applyRecordTransform(helper, { position, rotation })
  // The kind comes after the settings, so that a field of the same name in them can't replace it.
  attachRecordToObject(helper, { ...settings, objType })
  return trackDisposable(helper)
}
