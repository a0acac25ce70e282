/*
 * Shrinks a list of box model records by folding those with a common code into one record that
 * holds arrays with an entry per member. It works on a copy, so the caller's entries stay
 * untouched. Instances are folded first, and what comes out goes through the merge step. Both
 * steps put the ungrouped records first and the folded ones after them, so the input order is not
 * kept.
 */
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { isFilledList, jsonCopy, listOf, recordsOf } from '#renderer/scene-engine/basics/values'
import { readPosition, readRotation, readScale } from '#renderer/scene-engine/basics/vectors'
import type { ObjectRecord } from './scene-document.ts'

/** Entries that share an `instanceCode` or a `mergeCode` become one record, and so one mesh. */
export const coalesceBoxModelList = (list: unknown) =>
  coalesceMerges(coalesceInstances(recordsOf(jsonCopy(list))))

/**
 * An entry that already is an instance with its own filled `transforms` counts as having no code.
 * Grouping it would replace that list with one built from `position`, `rotation` and `scale`.
 */
function coalesceInstances(records: ObjectRecord[]) {
  const { single, groups } = groupByCode(records, record =>
    record.instance === true && isFilledList(record.transforms) ? undefined : record.instanceCode,
  )
  sceneLogger.debug('[coalesceInstances] groups:', groups.length)
  return [...single, ...groups.map(members => ({ ...members[0], instance: true, ...fragmentsOf(members) }))]
}

/**
 * With entries a, b and c, where a and c share a `mergeCode`, the result is b followed by one
 * record for a and c, based on a.
 */
function coalesceMerges(records: ObjectRecord[]) {
  const { single, groups } = groupByCode(records, record => record.mergeCode)
  sceneLogger.debug('[coalesceMerges] mergeRecords:', groups.length)
  return [...single, ...groups.map(mergedRecord)]
}

function mergedRecord(members: ObjectRecord[]): ObjectRecord {
  const [first = {}] = members
  return {
    ...first,
    ...fragmentsOf(members),
    name: first.name || `merged:${first.mergeCode}`,
    merge: true,
    geometryArr: members.map(member => member.geometry ?? { width: 1, height: 1, depth: 1 }),
    materialArr: members.map(({ material, materials }) => {
      // A merged part gets one material: its `material`, else the first face with a texture, else
      // the first face, else white.
      const faces = recordsOf(materials)
      return material ?? faces.find(face => face.textureUrl) ?? faces[0] ?? { color: '#fff' }
    }),
    mergedFragmentCount: members.length,
    mergedPartNames: members.map(member => member.name).filter(Boolean),
    mergedPartCodes: members.map(member => member.code).filter(Boolean),
  }
}

function fragmentsOf(members: ObjectRecord[]) {
  return {
    transforms: members.map(({ position, rotation, scale }) => ({
      position: readPosition(position),
      rotation: readRotation(rotation),
      scale: readScale(scale),
    })),
    combineArr: members.map(({ joins, inters, holes }) => ({
      joins: listOf(joins),
      inters: listOf(inters),
      holes: listOf(holes),
    })),
    businessInfoArr: members.map(member => member.businessInfo ?? {}),
  }
}

function groupByCode(records: ObjectRecord[], codeOf: (record: ObjectRecord) => unknown) {
  // Falsy codes such as '' count as none. They are filtered out before grouping, or all records
  // without a code would end up in one group. Groups keep the order in which their codes first
  // appear, and 1 and '1' are different codes.
  return {
    single: records.filter(record => !codeOf(record)),
    groups: [...Map.groupBy(records.filter(codeOf), codeOf).values()],
  }
}
