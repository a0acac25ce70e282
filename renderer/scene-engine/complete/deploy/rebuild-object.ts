import { isPending, runSteps, type Steps } from '#renderer/scene-engine/basics/pending'
import { isFilledList } from '#renderer/scene-engine/basics/values'
import { createGroupObject } from '#renderer/scene-engine/builders/groups'
import { createBoxObject } from '#renderer/scene-engine/builders/solids'
import { deployObjectRecord } from '#renderer/scene-engine/deploy/dispatch'
import { attachedRecordOf } from '#renderer/scene-engine/scope/attached-record'
import { idOf } from '#renderer/scene-engine/document/identities'
import { kindOf } from '#renderer/scene-engine/document/record-kinds'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { getObjectByHalvixId, registerObject } from '#renderer/scene-engine/scope/live-objects'
import { disposeObjectTree } from '#renderer/scene-engine/scope/object-trees'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { Object3D, Scene } from 'three'

/** By record, the object that is on its way. The next waits for it, as both are found under one id. */
const arriving = new WeakMap<ObjectRecord, Promise<Object3D | null>>()

/**
 * Builds a record's object anew, children included. The old one stays until the new one is there, which may be
 * later, and for good where nothing is built: then it gives null.
 */
export function redeployObjectFromRecord(scene: Scene, recordOrId: ObjectRecord | string) {
  const named = typeof recordOrId === 'string' ? getObjectByHalvixId(recordOrId, scene) : null
  const record = typeof recordOrId === 'string' ? named && attachedRecordOf(named) : recordOrId
  if (!record) return null
  const built = runSteps(rebuild(scene, record, arriving.get(record)))
  if (!isPending(built)) return built
  arriving.set(record, built)
  const end = () => arriving.get(record) === built && arriving.delete(record)
  built.then(end, end)
  return built
}

function* rebuild(scene: Scene, record: ObjectRecord, before?: Promise<unknown>): Steps<Object3D | null> {
  yield before?.catch(() => {}) // told to whoever began it
  const context = completeContext(scene)
  const find = () => getObjectByHalvixId(idOf(record), context)
  const old = find()
  if (!old && before) return null // it was removed meanwhile
  const parent = old?.parent ?? scene
  const place = parent.children.length
  const isTaken = Boolean(yield buildAgain(scene, parent, record))
  const found = find()
  // what a domain builds need not be found under the record's id, and may arrive later
  const isDomain = kindOf(record) === 'domain' && isTaken
  const built = found !== old ? found : isDomain ? (parent.children[place] ?? null) : null
  if (!old || (!built && !isDomain)) return built
  // the old one may have been removed meanwhile, and then nobody wants the new one
  const [kept, gone] = old.parent === parent ? [built, old] : [old, built]
  if (gone) disposeObjectTree(gone)
  // both had the same id, which has left with the other
  if (kept?.parent) registerObject(kept, null, {}, context)
  return kept
}

/** Adds a record's object once more. Pending where it arrives later. */
function buildAgain(scene: Scene, parent: Object3D, record: ObjectRecord) {
  if (kindOf(record) === 'default') return createBoxObject(record, parent)
  if (isFilledList(record.boxModelList) || isFilledList(record.subGroup))
    return createGroupObject(record, parent)
  const runtimeContext = completeContext(scene)
  const sceneJsonRoot = runtimeContext.compat.get()?.sceneJsonRoot
  return deployObjectRecord(parent, record, {
    ...{ ...runtimeContext.view, runtimeContext, scene, sceneJsonRoot },
    awaitTextDeploy: true,
  })
}
