import { isPending, runSteps, type Steps } from '#renderer/scene-engine/basics/pending'
import { idOf } from '#renderer/scene-engine/document/identities'
import { kindOf } from '#renderer/scene-engine/document/record-kinds'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { getObjectByHalvixId, registerObject } from '#renderer/scene-engine/scope/live-objects'
import { disposeObjectTree } from '#renderer/scene-engine/scope/object-trees'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { Object3D, Scene } from 'three'
import { buildAgain, redeployObjectFromRecord } from './deploy-object.ts'

/** By record, the object that is on its way. The next waits for it, as both are found under one id. */
const arriving = new WeakMap<ObjectRecord, Promise<Object3D | null>>()

/**
 * Builds a record's object anew, children included. The old one stays until the new one is there, which may be
 * later, and for good where nothing is built: then it gives null.
 */
export function rebuildObject(scene: Scene, record: ObjectRecord) {
  const built = runSteps(rebuild(scene, record, arriving.get(record)))
  if (!isPending(built)) return built
  arriving.set(record, built)
  const end = () => arriving.get(record) === built && arriving.delete(record)
  built.then(end, end)
  return built
}

function* rebuild(scene: Scene, record: ObjectRecord, before?: Promise<unknown>): Steps<Object3D | null> {
  yield before?.catch(() => {}) // told to whoever began it
  // what a domain builds need not be found under the record's id
  if (kindOf(record) === 'domain') return redeployObjectFromRecord(scene, record)
  const context = completeContext(scene)
  const find = () => getObjectByHalvixId(idOf(record), context)
  const old = find()
  const parent = old?.parent
  if (!parent) return null
  yield buildAgain(scene, parent, record, { awaitTextDeploy: true })
  const built = find()
  if (!built || built === old) return null
  // the old one may have been removed meanwhile, and then nobody wants the new one
  const [kept, gone] = old.parent === parent ? [built, old] : [old, built]
  disposeObjectTree(gone)
  // both had the same id, which has left with the other
  if (kept.parent) registerObject(kept, null, {}, context)
  return kept
}
