import { runSteps, type Steps } from '#renderer/scene-engine/basics/pending'
import { idOf } from '#renderer/scene-engine/document/identities'
import { kindOf } from '#renderer/scene-engine/document/record-kinds'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { getObjectByHalvixId, registerObject } from '#renderer/scene-engine/scope/live-objects'
import { disposeObjectTree } from '#renderer/scene-engine/scope/object-trees'
import { getRuntimeContext } from '#renderer/scene-engine/scope/runtime-context'
import type { Object3D, Scene } from 'three'
import { buildAgain, redeployObjectFromRecord } from './deploy-object.ts'

/** How often the object of each record has been begun anew: only the last time counts. */
const turns = new WeakMap<ObjectRecord, number>()

/**
 * Builds a record's object anew, children included. The old one stays until the new one is there, which may be
 * later, and for good where nothing is built: then it gives null.
 */
export const rebuildObject = (scene: Scene, record: ObjectRecord) => runSteps(rebuild(scene, record))

function* rebuild(scene: Scene, record: ObjectRecord): Steps<Object3D | null> {
  // what a domain builds need not be found under the record's id
  if (kindOf(record) === 'domain') return redeployObjectFromRecord(scene, record)
  const context = getRuntimeContext(scene)
  const find = () => getObjectByHalvixId(idOf(record), context)
  const old = find()
  const parent = old?.parent
  if (!parent) return null
  const turn = (turns.get(record) ?? 0) + 1
  turns.set(record, turn)
  yield buildAgain(scene, parent, record, { awaitTextDeploy: true })
  const built = find()
  if (!built || built === old) return null
  const isWanted = old.parent === parent && turns.get(record) === turn
  const [kept, gone] = isWanted ? [built, old] : [old, built]
  disposeObjectTree(gone)
  // both had the same id, which has left with the other
  if (kept.parent) registerObject(kept, null, {}, context)
  return kept
}
