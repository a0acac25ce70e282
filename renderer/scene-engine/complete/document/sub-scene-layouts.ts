/*
 * Rearranges a copy of a scene document so that children either follow their parents in one list
 * or stand in a separate list of blocks that name the parent. Runtime records at the top level go
 * first and are not taken apart. Both layouts get a parent's children through blockOf.
 */
import { jsonCopy, recordsOf, without } from '#renderer/scene-engine/basics/values'
import { ensureHalvixId } from '#renderer/scene-engine/document/identities'
import { isRuntimeRecord } from '#renderer/scene-engine/document/record-kinds'
import type { ObjectRecord, SceneDocument } from '#renderer/scene-engine/document/scene-document'

export type SubSceneLayout = 'nested' | 'flat' | 'subSceneList'

/** A copy of a nested document in another layout. A parent without an id gets one, or its children couldn't name it. */
export function convertSubSceneLayout(document: SceneDocument, layout: SubSceneLayout): SceneDocument {
  const copy = jsonCopy(document)
  if (layout !== 'flat' && layout !== 'subSceneList') return copy
  const head = without(copy, 'subSceneList')
  if (!Array.isArray(copy.objectList)) return layout === 'flat' ? head : copy
  const runtime = recordsOf(copy.objectList).filter(isRuntimeRecord)
  const content = recordsOf(copy.objectList).filter(record => !isRuntimeRecord(record))
  // Every depth is unfolded: A holding B holding C becomes A, B, C, where B names A as its parent
  // and C names B.
  if (layout === 'flat') return { ...head, objectList: [...runtime, ...content.flatMap(flatten)] }
  // Only the first level is split off; deeper children stay nested inside their block's objects.
  // The blocks come first, so an id given to a parent here is there when the parent is copied
  // below.
  const subSceneList = content.map(blockOf).filter(block => block !== undefined)
  return {
    ...head,
    objectList: [...runtime, ...content.map(record => without(record, 'subScene'))],
    ...(subSceneList.length > 0 && { subSceneList }),
  }
}

function blockOf(record: ObjectRecord) {
  const objects = recordsOf(record.subScene)
  // A record without children gives no block and needs no id.
  return objects.length > 0 ? { parentHalvixId: ensureHalvixId(record).halvixId, objects } : undefined
}

function flatten(record: ObjectRecord): ObjectRecord[] {
  const { parentHalvixId, objects = [] } = blockOf(record) ?? {}
  return [without(record, 'subScene'), ...objects.flatMap(child => flatten({ ...child, parentHalvixId }))]
}
