/*
 * Builds the tree of a scene from records whose parentage is written as nesting, as parentHalvixId
 * or as separate blocks. On a copy of the document, blocks are attached to their parents first,
 * flat records are then hung below theirs, and a final walk drops duplicate ids and leftover
 * layout fields. Each problem goes through one report function, which either throws or collects a
 * warning, so the policy is settled in a single place. Run-time records and passes take no part
 * and stay at the front of the list.
 */
import { isRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { jsonCopy, listOf, recordsOf, trimmed } from '#renderer/scene-engine/basics/values'
import { idOf } from './identities.ts'
import { isRuntimeRecord, kindOf } from './record-kinds.ts'
import type { ObjectRecord, SceneDocument } from './scene-document.ts'

/** `strict` fails on the first problem; anything else repairs it and warns. */
export type SubScenePolicy = 'strict' | 'warn'

/**
 * An array in subSceneList replaces the document's own blocks. The sceneDocId stands for the scene
 * itself: a record naming it as parent stays at the root.
 */
type LayoutOptions = { policy?: SubScenePolicy; sceneDocId?: string; subSceneList?: unknown }
type Report = (problem: string) => void

/**
 * Roots are at depth 0, so children down to depth 32 are walked. A deeper record is reported and
 * kept, but neither it nor its children are checked.
 */
const MAX_DEPTH = 32

/** Brings children written nested, flat or in `subSceneList` into one tree with unique ids. */
export function normalizeSubSceneLayout(document: SceneDocument, options: LayoutOptions = {}) {
  const { report, warnings } = createReport(options.policy)
  const { subSceneList, ...payload }: SceneDocument = jsonCopy(document)
  if (!Array.isArray(payload.objectList)) return { payload, warnings }
  const records = recordsOf(payload.objectList)
  // Both filters keep the original order, so among records of one kind the last one stays last.
  const content = records.filter(record => !standsApart(record))
  attachBlocks(
    content,
    Array.isArray(options.subSceneList) ? jsonCopy(options.subSceneList) : subSceneList,
    report,
  )
  const met = new Set<string>()
  // The set is shared by all roots, which makes ids unique across the whole tree. A root already
  // met below an earlier root is dropped by the first test, without a report.
  const roots = nestFlatRecords(content, trimmed(options.sceneDocId) || idOf(payload), report).filter(
    root => !met.has(idOf(root)) && normalizeTree(root, met, report),
  )
  payload.objectList = [...records.filter(standsApart), ...roots]
  return { payload, warnings }
}

export function normalizeSubSceneRecord(
  original: ObjectRecord,
  { policy }: { policy?: SubScenePolicy } = {},
) {
  const { report, warnings } = createReport(policy)
  const record = jsonCopy(original)
  // The result can be ignored: with an empty set the record itself is never a duplicate, only its
  // descendants can be.
  normalizeTree(record, new Set(), report)
  return { record, warnings }
}

/** Each record, then its descendants. */
export const flattenRecords = (records: unknown): ObjectRecord[] =>
  recordsOf(records).flatMap(record => [record, ...flattenRecords(record.subScene)])

/**
 * An objects array is preferred even when it is empty.
 */
export const recordsOfBlock = (block: ObjectRecord) =>
  recordsOf(Array.isArray(block.objects) ? block.objects : block.subScene)

/** The id of a pass is that of its target, not its own. */
const standsApart = (record: ObjectRecord) => isRuntimeRecord(record) || kindOf(record) === 'pass'

function createReport(policy?: SubScenePolicy) {
  const warnings: string[] = []
  const report: Report = problem => {
    if (policy === 'strict') throw new Error(problem)
    warnings.push(problem)
    sceneLogger.warn(`[subScene] ${problem}`)
  }
  return { report, warnings }
}

function attachBlocks(content: ObjectRecord[], blocks: unknown, report: Report) {
  if (listOf(blocks).length === 0) return
  // The index covers nested records too, but it is built before any block is attached, so a parent
  // must already stand in the content.
  const byId = new Map(flattenRecords(content).map(record => [idOf(record), record]))
  for (const block of recordsOf(blocks)) {
    const parentId = trimmed(block.parentHalvixId)
    const parent = byId.get(parentId)
    if (!parentId) report('subSceneList block missing parentHalvixId — skipping block')
    else if (!parent) report(`subSceneList parent "${parentId}" not found — skipping block`)
    else for (const child of recordsOfBlock(block)) adopt(parent, child)
  }
}

function nestFlatRecords(content: ObjectRecord[], sceneId: string, report: Report) {
  const byId = new Map<string, ObjectRecord>()
  const records = content.filter(record => {
    const id = idOf(record)
    // The report returns nothing, which the filter takes as false, and so the duplicate is
    // dropped. Records without an id are never indexed and all stay.
    if (byId.has(id)) return report(`duplicate halvixId "${id}" in objectList — keeping first`)
    if (id) byId.set(id, record)
    return true
  })
  // Links are gathered first and applied after the loop, so a child may stand before its parent in
  // the list.
  const parents = new Map<ObjectRecord, ObjectRecord>()
  for (const record of records) {
    const parentId = trimmed(record.parentHalvixId)
    if (!parentId || parentId === sceneId) continue
    const parent = byId.get(parentId)
    if (parent) parents.set(record, parent)
    else report(`parentHalvixId "${parentId}" not found — keeping child at scene root`)
  }
  reportCycles(parents, report)
  for (const [record, parent] of parents) adopt(parent, record)
  return records.filter(record => !parents.has(record))
}

/** Records that are each other's ancestors hang from no root, so they would vanish without a word. */
function reportCycles(parents: Map<ObjectRecord, ObjectRecord>, report: Report) {
  // Maps each record to the start of the walk that first reached it, so no record is walked twice.
  const reachedFrom = new Map<ObjectRecord, ObjectRecord>()
  for (const start of parents.keys()) {
    if (reachedFrom.has(start)) continue
    let record: ObjectRecord | undefined = start
    for (; record && !reachedFrom.has(record); record = parents.get(record)) reachedFrom.set(record, start)
    // Ending on a record of the same walk means that the walk closed on itself: from hen to egg
    // and back to hen. Ending on one from an earlier walk means that any cycle there has been
    // reported already.
    if (record && reachedFrom.get(record) === start)
      report(`parentHalvixId cycle through "${idOf(record)}" — skipping its records`)
  }
}

/**
 * Appends, so children that were written nested stay ahead of adopted ones.
 */
function adopt(parent: ObjectRecord, child: ObjectRecord) {
  if (Array.isArray(parent.subScene)) parent.subScene.push(child)
  else parent.subScene = [child]
}

/** False for a duplicate, which the caller drops. */
function normalizeTree(record: ObjectRecord, met: Set<string>, report: Report, depth = 0): boolean {
  if (depth > MAX_DEPTH) {
    report(`max subScene depth exceeded (${MAX_DEPTH})`)
    return true
  }
  const id = idOf(record)
  if (met.has(id)) {
    report(`duplicate halvixId "${id}" — keeping first occurrence`)
    return false
  }
  // The id is noted before the children are visited, so a descendant that repeats its ancestor's
  // id is dropped.
  if (id) met.add(id)
  for (const key of ['boxModelList', 'subGroup', 'parentHalvixId']) delete record[key]
  if (Array.isArray(record.infoPanelList)) delete record.infoPanelList
  // Entries that aren't records are dropped without a report, and a record without the key doesn't
  // gain one.
  if ('subScene' in record)
    record.subScene = listOf(record.subScene).filter(
      child => isRecord(child) && normalizeTree(child, met, report, depth + 1),
    )
  return true
}
