/*
 * Repairs and parses a scene text, then decides whether it holds anything to deploy and which
 * lists and features it uses. The shape checks run from the most general to the most specific, and
 * the first that fails supplies the error. Only a document that passes them all is summarized. The
 * summary also works on a document that is already parsed, and descends through nested records to
 * gather their feature names.
 */
import { isRecord } from '#contracts/json'
import {
  isFilledList,
  kindKey,
  listOf,
  recordOf,
  recordsOf,
  trimmed,
} from '#renderer/scene-engine/basics/values'
import { FRIENDLY_LIST_ORDER } from '#renderer/scene-engine/document/friendly-lists'
import { hasRuntimeSections } from '#renderer/scene-engine/document/normalize-scene'
import type { ObjectRecord, SceneDocument } from '#renderer/scene-engine/document/scene-document'
import { sanitizeSceneJsonText } from './scene-text.ts'

/**
 * Keys under which a record may hold further records. Features of records under a key that isn't
 * listed here go unnoticed.
 */
const NESTED_LISTS = ['boxModelList', 'subGroup', 'joins', 'inters', 'holes', 'children', 'subScene']

/** Whether a written scene has anything to deploy, and what. Never throws. */
export function validateSceneContent(text: unknown) {
  const refuse = (error: string) => ({ ok: false, error }) as const
  let document: SceneDocument
  try {
    document = recordOf(JSON.parse(sanitizeSceneJsonText(text)))
  } catch (error) {
    // This is the bare parser message, without the context and hint that parseSceneJsonText would
    // add.
    return refuse((error as Error).message)
  }
  const { worldInfo, objectList, sceneConfig } = document
  if (!isRecord(worldInfo) && !isFilledList(objectList) && !hasRuntimeSections(sceneConfig))
    return refuse('missing worldInfo or standard objectList/sceneConfig')
  // An empty list is enough here, but a worldInfo without one is refused even when objectList is
  // filled.
  if (isRecord(worldInfo) && !Array.isArray(worldInfo.boxModelList)) return refuse('missing boxModelList')
  const countOf = (name: string) => listOf(recordOf(worldInfo)[name]).length
  const objectCount = listOf(objectList).length
  const friendlyCount = FRIENDLY_LIST_ORDER.reduce((sum, name) => sum + countOf(name), 0)
  // A document with only runtime sections in its sceneConfig gets past the first check and is
  // refused here.
  if (objectCount + friendlyCount === 0)
    return refuse('scene has no deployable content (objectList and friendly worldInfo lists are all empty)')
  const summary = summarizeSceneUsage(document)
  // A Set would become {} in JSON, so the names are copied to an array.
  const usage = { ...summary, objTypes: [...summary.objTypes] }
  return { ok: true, boxCount: countOf('boxModelList'), objectCount, friendlyCount, usage } as const
}

/** Which lists and which of the engine's features a document uses. */
export function summarizeSceneUsage(document: SceneDocument) {
  const config = recordOf(document.sceneConfig)
  const passes = listOf(config.passList ?? document.passList)
  const lists = [
    ...FRIENDLY_LIST_ORDER.map(name => ({ name, records: listOf(recordOf(document.worldInfo)[name]) })),
    { name: 'objectList', records: listOf(document.objectList) },
  ]
  // Passes count as used items too, so totalItems can exceed objectCount plus friendlyCount.
  const used = [{ name: 'passList', records: passes }, ...lists].filter(({ records }) => records.length > 0)
  const features = [
    config.intro ? 'intro' : '',
    isFilledList(config.lights) ? 'light' : '',
    passes.length > 0 ? 'pass' : '',
    ...lists.flatMap(({ records }) => recordsOf(records).flatMap(featuresOf)),
  ]
  return {
    listsUsed: [...new Set(used.map(({ name }) => name))],
    objTypes: new Set(features.filter(Boolean)),
    totalItems: used.reduce((sum, { records }) => sum + records.length, 0),
  }
}

function featuresOf(record: ObjectRecord): string[] {
  const domain = trimmed(record.domain)
  const native = typeof recordOf(record.geometry).type === 'string' || kindKey(record.parseMode) === 'native'
  // Unused features give empty strings, which the summary filters out. A domain of "a.b" gives
  // "domain", "domain:a.b" and "b".
  return [
    trimmed(record.objType),
    isRecord(record.events) ? 'event' : '',
    isFilledList(record.animations) ? 'animation' : '',
    isRecord(record.animationGraph) ? 'animationGraph' : '',
    ...(domain ? ['domain', `domain:${domain}`, ...domain.split('.').slice(-1)] : []),
    native ? 'native' : '',
    ...NESTED_LISTS.flatMap(key => recordsOf(record[key]).flatMap(featuresOf)),
  ]
}
