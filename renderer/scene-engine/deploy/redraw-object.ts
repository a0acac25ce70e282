import { idOf } from '#renderer/scene-engine/document/identities'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { getObjectByHalvixId, registerObject } from '#renderer/scene-engine/scope/live-objects'
import { disposeObjectTree } from '#renderer/scene-engine/scope/object-trees'
import { getRuntimeContext } from '#renderer/scene-engine/scope/runtime-context'
import type { Scene } from 'three'
import { rebuildContextOf } from './deploy-object.ts'
import { deployObjectRecordAsync } from './dispatch.ts'

/** How often each record has begun to be drawn: only the last time counts. */
const turns = new WeakMap<ObjectRecord, number>()

/** Draws a record's object anew. The old one stays until then, and for good where that fails. */
export async function redrawObject(scene: Scene, record: ObjectRecord) {
  const context = getRuntimeContext(scene)
  const find = () => getObjectByHalvixId(idOf(record), context)
  const old = find()
  const parent = old?.parent
  if (!parent) return null
  const turn = (turns.get(record) ?? 0) + 1
  turns.set(record, turn)
  await deployObjectRecordAsync(parent, record, rebuildContextOf(scene))
  const drawn = find()
  if (!drawn || drawn === old) return old
  const isWanted = old.parent === parent && turns.get(record) === turn
  const [kept, gone] = isWanted ? [drawn, old] : [old, drawn]
  disposeObjectTree(gone)
  // both had the same id, which has left with the other
  return kept.parent ? registerObject(kept, null, {}, context) : null
}
