import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import {
  buildDefaultModelRecord,
  resolveDefaultModelTemplate,
  type SceneRootHolder,
} from '#renderer/scene-engine/document/default-model'
import { idOf } from '#renderer/scene-engine/document/identities'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import type { Object3D } from 'three'
import { addRecordObject } from './placement.ts'
import { buildBoxOrPrimitive } from './solids.ts'

export function deployDefaultModelFallback(parent: Object3D, record: ObjectRecord, context: SceneRootHolder) {
  const template = resolveDefaultModelTemplate(context)
  const model = buildDefaultModelRecord(record, template)
  const mesh = addRecordObject(buildBoxOrPrimitive(model, parent), model, parent)
  const source = model.sourceObjType ? `, sourceObjType=${model.sourceObjType}` : ''
  const look = template ? 'scene defaultModel / objType=default template' : 'built-in red 1×1×1 cube'
  const ids = `${idOf(model) && `halvixId=${idOf(model)}, `}uuid=${mesh.uuid}`
  // Quotes type and name from the record as written, but the id from the model that was built, so
  // the line leads to both.
  sceneLogger.warn(
    `[deployMeshWithDomains] unrecognized objType "${record.objType ?? ''}" (${record.name ?? ''})${source}; rendered as default object via enableDefaultModel (${look}); ${ids}`,
  )
  return mesh
}
