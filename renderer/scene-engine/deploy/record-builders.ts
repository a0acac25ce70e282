/*
 * Takes one record and adds what it stands for to a parent object. The builder is looked up by
 * kind in a module-wide table, which other modules can extend, so rows must be added before a
 * record of their kind is built. A kind without a row goes to the registered deployers and, if
 * those give nothing truthy, down a chain of fallbacks that ends in a logged warning. Nested
 * `subScene` records are left to the caller.
 */
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { kindKey, recordOf } from '#renderer/scene-engine/basics/values'
import { deployDefaultModelFallback } from '#renderer/scene-engine/builders/default-model'
import { createPlaneObject } from '#renderer/scene-engine/builders/planes'
import { createBoxObject } from '#renderer/scene-engine/builders/solids'
import { isDefaultModelEnabled, sceneRootOf } from '#renderer/scene-engine/document/default-model'
import { isNativeRecord, isPrimitiveObjType, kindOf } from '#renderer/scene-engine/document/record-kinds'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { deployByRegisteredDeployer } from '#renderer/scene-engine/domains/deployers'
import {
  getDomainDescriptor,
  listDomains,
  resolveLegacyDomainHandler,
} from '#renderer/scene-engine/domains/domain-registry'
import type { Object3D } from 'three'
import type { DeployContext, RecordBuilder } from './deploy-context.ts'

/**
 * A row with this builder still ends the lookup, so such a record reaches neither the deployers
 * nor the warning for unknown kinds.
 */
const buildNothing = () => false

const builders = new Map<string, RecordBuilder>([
  ['default', buildNothing],
  ['pass', buildNothing],
  ['boxhelper', buildNothing],
  ['plane', (record, parent) => createPlaneObject(record, parent)],
])

/** Adds kinds of record, by objType. The row "native" takes every record in the library's own terms. */
export function addRecordBuilders(rows: Record<string, RecordBuilder>) {
  // Keys pass through `kindKey` because the lookup goes by `kindOf`. A second row for the same key
  // replaces the first, the built-in rows included.
  for (const [objType, builder] of Object.entries(rows)) builders.set(kindKey(objType), builder)
}

/** Builds the record itself, without its `subScene`. */
export const buildRecord: RecordBuilder = (record, parent, context) => {
  const builder = builders.get(isNativeRecord(record) ? 'native' : kindOf(record))
  if (builder) return builder(record, parent, context)
  return deployByRegisteredDeployer(record, parent, context) || deployMeshWithDomains(parent, record, context)
}

/** For a kind without a row: a domain, one of the seven solids, the default model, or a warning. */
function deployMeshWithDomains(parent: Object3D, record: ObjectRecord, context: DeployContext) {
  const legacy = resolveLegacyDomainHandler(record)
  // From here the record belongs to its domain: if the domain has no `resolveDomainModel`, it is
  // skipped with a warning and not tried as a solid or default model.
  if (legacy) {
    const build = getDomainDescriptor(legacy.domain)?.resolveDomainModel
    if (!build) return sceneLogger.warn('[deployMeshWithDomains] unknown or invalid domain:', legacy.domain)
    // `legacy` is spread last, so its fields win over the record's own. The builder gets a new
    // object and the record stays as it was.
    build({ ...record, objType: 'domain', ...legacy }, parent, context)
    return true
  }
  const composed = composeModel(record, context)
  if (composed) {
    // `composeBoxModel` isn't given the parent, so its model has to be attached here.
    parent.add(composed)
    return composed
  }
  // Comes after the composed models, so that a domain can take over even a plain box.
  if (isPrimitiveObjType(record)) return createBoxObject(record, parent)
  if (isDefaultModelEnabled(context)) return deployDefaultModelFallback(parent, record, context)
  sceneLogger.warn(
    '[deployMeshWithDomains] unrecognized objType, skipped; use a core official type, domain+handler, or enable sceneConfig.enableComposeBoxModel / enableDefaultModel:',
    record.objType,
    record.name,
  )
}

function composeModel(record: ObjectRecord, context: DeployContext) {
  if (recordOf(sceneRootOf(context).sceneConfig).enableComposeBoxModel !== true) return undefined
  // The first domain to return a model wins, so the order of `listDomains` matters.
  for (const domain of listDomains()) {
    const model = domain.composeBoxModel?.(record, context)
    if (model) return model
  }
}
