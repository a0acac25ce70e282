/*
 * Puts yellow or coloured wire boxes around objects named in the document. Records are first
 * turned into specs, one for each pair of helper and target, and specs with the same helper id are
 * merged. Each target is then looked up among the live objects, and its box is added to the scene
 * and registered under the helper's id. Targets that can't be found are reported and skipped, so
 * the result can be shorter than the list of specs.
 */
import { isRecord } from '#contracts/json'
import { trackDisposable } from '#renderer/scene-engine/assets/disposables'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { listOf, trimmed, withoutUndefined } from '#renderer/scene-engine/basics/values'
import { readColor, readColorNumber } from '#renderer/scene-engine/builders/colors'
import { idOf } from '#renderer/scene-engine/document/identities'
import { kindOf } from '#renderer/scene-engine/document/record-kinds'
import type { NormalizedScene, ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { attachRecordToObject } from '#renderer/scene-engine/scope/attached-record'
import {
  getObjectByHalvixId,
  rebuildObjectRegistryFromScene,
  registerObject,
} from '#renderer/scene-engine/scope/live-objects'
import { BoxHelper, type Scene } from 'three'

type HelperSpec = {
  helperHalvixId: string
  targetHalvixId: string
  sourceRecordId: string
  source: 'record' | 'inline'
  color: unknown
  visible: boolean
}
/**
 * Called once for each spec without a target, in addition to the warning.
 */
type HelperOptions = { onMissingTarget?(targetHalvixId: string, spec: HelperSpec): void }

const YELLOW = 0xffff00

/** Draws boxes around the objects that the document points out. They don't follow what moves. */
export function deployBoxHelpers(
  scene: Scene,
  { objectList }: Pick<NormalizedScene, 'objectList'>,
  { onMissingTarget }: HelperOptions = {},
) {
  // Of two specs with the same helper id the later one wins, in the place of the earlier.
  const specs = new Map(objectList.flatMap(specsOf).map(spec => [spec.helperHalvixId, spec]))
  // The lookups below go by this registry, so it is renewed first, and left alone when there is
  // nothing to look up.
  if (specs.size > 0) rebuildObjectRegistryFromScene(scene)
  return [...specs.values()].flatMap(spec => {
    const { helperHalvixId: halvixId, targetHalvixId, sourceRecordId, color, visible } = spec
    const target = getObjectByHalvixId(targetHalvixId, scene)
    if (!target) {
      sceneLogger.warn(`[boxHelper] target not found: ${targetHalvixId} (helper ${halvixId})`)
      onMissingTarget?.(targetHalvixId, spec)
      return []
    }
    const written = readColor(color)
    // The box is measured here, from where the target stands now, so targets must have been placed
    // before.
    const helper = trackDisposable(
      new BoxHelper(target, written === undefined ? YELLOW : (readColorNumber(written) ?? YELLOW)),
    )
    helper.visible = visible
    // Keeps the colour as it was written, not the number made from it.
    const record = { objType: 'boxHelper', halvixId, sourceRecordId, targetHalvixId, color, visible }
    attachRecordToObject(helper, withoutUndefined(record))
    scene.add(helper)
    return [registerObject(helper, null, { recursive: false }, scene)]
  })
}

/** Of a record that is a helper, or one that has a helper of its own. */
function specsOf(record: ObjectRecord): HelperSpec[] {
  const id = idOf(record)
  // A helper record "h" with targets "a" and "b" gives "h@a" and "h@b"; an inline helper on "a"
  // gives "a@boxHelper". One record can thus own several boxes without their ids clashing.
  const specOf = (target: string, source: HelperSpec['source'], looks: ObjectRecord): HelperSpec => ({
    helperHalvixId: source === 'record' ? `${id}@${target}` : `${id}@boxHelper`,
    ...{ targetHalvixId: target, sourceRecordId: id, source },
    ...{ color: looks.color, visible: looks.visible !== false },
  })
  // An inline helper has to be a record, so `boxHelper: true` draws nothing.
  if (kindOf(record) !== 'boxhelper')
    return id && isRecord(record.boxHelper) ? [specOf(id, 'inline', record.boxHelper)] : []
  // Both spellings are joined, and a target named twice gets one box.
  const targets = new Set(
    [...listOf(record.targetHalvixIds), record.targetHalvixId].map(trimmed).filter(Boolean),
  )
  if (!id) sceneLogger.warn('[boxHelper] objType boxHelper record missing halvixId; skipped')
  else if (targets.size === 0) sceneLogger.warn(`[boxHelper] record "${id}" has no targetHalvixIds; skipped`)
  // Without an id there are no specs, even with targets, since helper ids are built on it.
  return id ? [...targets].map(target => specOf(target, 'record', record)) : []
}
