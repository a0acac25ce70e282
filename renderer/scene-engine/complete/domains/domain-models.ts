/*
 * Hands records that name a domain to the builder which that domain supplies, one record at a time
 * or a whole list. Both entries end in handToDomain, which looks up the domain, picks the builder
 * and calls it. A record that can't be handed over is logged and answered with false, but an
 * exception from a builder goes on to the caller.
 */
import { isRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { listOf, ownField } from '#renderer/scene-engine/basics/values'
import type { DeployContext, RecordBuilder } from '#renderer/scene-engine/deploy/deploy-context'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import type { Object3D } from 'three'
import { getDomainDescriptor, isDomainDispatchable } from '#renderer/scene-engine/domains/domain-registry'

/** True when the record's domain took it. A handler that works asynchronously is not waited for. */
export function invokeDomainModel(parent: Object3D, record: unknown, context: DeployContext) {
  if (!isRecord(record)) return refuse('[invokeDomainModel] missing record')
  if (!record.domain) return refuse('[invokeDomainModel] record.domain is required')
  return handToDomain(parent, record, context)
}

/**
 * Entries that aren't records are passed over without a warning, and a refused one doesn't stop
 * those after it.
 */
export function applyDomainModelList(parent: Object3D, records: unknown, context: DeployContext) {
  for (const [index, record] of listOf(records).entries()) {
    if (!isRecord(record)) continue
    if (record.domain) handToDomain(parent, record, context)
    else refuse('[applyDomainModelList] missing domain at index', index, record)
  }
}

function handToDomain(parent: Object3D, record: ObjectRecord, context: DeployContext) {
  const key = String(record.domain)
  const domain = getDomainDescriptor(key)
  if (!domain) return refuse('[applyDomainModelList] unknown domain:', key)
  // The hint depends on the depth: "plant" suggests "plant.<subDomain>", "plant.conveyor" suggests
  // "plant.conveyor.<child>".
  if (!isDomainDispatchable(domain))
    return refuse(
      '[applyDomainModelList] domain is not dispatchable (namespace-only or missing deploy api):',
      key,
      '— use a leaf qualified id such as',
      key.includes('.') ? `${key}.<child>` : `${key}.<subDomain>`,
    )
  // An empty handler name counts as none and falls back to the default.
  const name = record.handler || domain.defaultHandler
  if (!domain.resolveDomainModel && !name)
    return refuse('[applyDomainModelList] no handler and domain has no defaultHandler:', key)
  // A resolveDomainModel takes the domain's records even when they name a handler; the name counts
  // only without it.
  const build = domain.resolveDomainModel ?? (ownField(domain.domainHandlers, String(name)) as RecordBuilder)
  if (typeof build !== 'function')
    return refuse(
      '[applyDomainModelList] unsupported handler (add resolveDomainModel or domainHandlers):',
      key,
      name,
    )
  build(record, parent, context)
  return true
}

function refuse(message: string, ...values: unknown[]) {
  sceneLogger.warn(message, ...values)
  return false
}
