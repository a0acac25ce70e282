// The default model stands in for records of a kind that nobody can build, where a scene asks for that.
import { isRecord } from '#contracts/json'
import { jsonCopy, overlay, recordOf, trimmed, without } from '#renderer/scene-engine/basics/values'
import { kindOf } from './record-kinds.ts'
import type { ObjectRecord, SceneDocument } from './scene-document.ts'

/**
 * What the functions below need of a context: `sceneJsonRoot` is preferred to `jsonData`, and a
 * `defaultModelTemplate` to one written in the document.
 */
export type SceneRootHolder = {
  sceneJsonRoot?: SceneDocument | null
  jsonData?: SceneDocument | null
  defaultModelTemplate?: ObjectRecord | null
}

const BUILT_IN_MODEL = {
  objType: 'default',
  name: '__halvix_builtin_default__',
  geometry: { width: 1, height: 1, depth: 1 },
  material: { type: 'standard', color: '#DC2800', metalness: 0, roughness: 0.9 },
  position: { x: 0, y: 0.5, z: 0 },
}

/** The payload is the document without its templates; it shares the document's other records. */
export function extractDefaultModelTemplate(document: SceneDocument) {
  // The document, its two blocks and the filtered lists are copied, because keys are removed and
  // lists replaced below. Without the copies the caller's document would lose its templates.
  const payload = { ...document }
  let template = templateBlockOf(document)
  for (const key of ['worldInfo', 'sceneConfig']) {
    const block = document[key]
    if (isRecord(block))
      payload[key] = isRecord(block.defaultModel) ? without(block, 'defaultModel') : { ...block }
  }
  const world = recordOf(payload.worldInfo)
  const lists = [
    [world, 'objModelList'],
    [world, 'boxModelList'],
    [world, 'meshList'],
    [payload, 'objectList'],
  ] as const
  // A later list overrides an earlier one, and any list overrides the `defaultModel` block. With a
  // default record in both `meshList` and `objectList`, the one in `objectList` is the template;
  // within one list it is the last.
  for (const [holder, name] of lists) {
    const list = holder[name]
    if (!Array.isArray(list)) continue
    template = list.findLast(record => kindOf(record) === 'default') ?? template
    holder[name] = list.filter(record => kindOf(record) !== 'default')
  }
  return { template, payload }
}

export function buildDefaultModelRecord(record: ObjectRecord, template: ObjectRecord | null) {
  // Copied so that models never share nested objects with the template or with the built-in
  // constant.
  const base: ObjectRecord = jsonCopy(template ?? BUILT_IN_MODEL)
  const model = overlay(base, record, {
    objType: 'default',
    name: record.name || base.name || 'default-object',
    businessInfo: overlay(base.businessInfo, record.businessInfo),
  })
  // Keeps the kind that couldn't be built, since `objType` has just been overwritten with
  // 'default'.
  if (kindOf(record) && kindOf(record) !== 'default') model.sourceObjType = trimmed(record.objType)
  // In the overlay a record's null or other falsy value hides the template's, so the template is
  // put back here. A truthy value is kept whole: a geometry with just a width gets no height from
  // the template.
  for (const key of ['geometry', 'material', 'materials', 'position', 'rotation', 'scale'])
    if (base[key]) model[key] ||= base[key]
  return model
}

export const sceneRootOf = (context: SceneRootHolder) => recordOf(context.sceneJsonRoot ?? context.jsonData)

export const resolveDefaultModelTemplate = (context: SceneRootHolder) =>
  context.defaultModelTemplate ?? templateBlockOf(sceneRootOf(context))

/**
 * Needs a real true; a string such as "true" leaves the fallback off.
 */
export const isDefaultModelEnabled = (context: SceneRootHolder) =>
  recordOf(sceneRootOf(context).sceneConfig).enableDefaultModel === true

/**
 * `worldInfo` is asked before `sceneConfig`, and a `defaultModel` that is no record is passed
 * over.
 */
function templateBlockOf({ worldInfo, sceneConfig }: SceneDocument) {
  return [worldInfo, sceneConfig].map(block => recordOf(block).defaultModel).find(isRecord) ?? null
}
