/*
 * Connects domains to the events of a scene, first to bind them and later to run a bound one.
 * Binding collects domain keys from the options or the records, looks each up in the registry and
 * awaits the hooks one after another. Both kinds of hook receive the caller's fields with the
 * trimmed key and the descriptor laid over them.
 */
import type { JsonRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { attempt } from '#renderer/scene-engine/basics/pending'
import { kindKey, listOf, recordOf, recordsOf, trimmed } from '#renderer/scene-engine/basics/values'
import type { Scene } from 'three'
import { getDomainDescriptor, isQualifiedDomainId } from '#renderer/scene-engine/domains/domain-registry'
import { ancestorQualifiedIds } from './qualified-ids.ts'

type BindOptions = JsonRecord & { domainKeys?: unknown; records?: unknown }

/** Lets each domain that is named, or else each that the records involve, bind its own events. */
export async function bindDomainSceneEvents(scene: Scene, options: BindOptions = {}) {
  // Blank names drop out, so a list of nothing but blanks falls back to the records.
  const named = listOf(options.domainKeys).map(trimmed).filter(Boolean)
  const keys = named.length > 0 ? named : recordsOf(options.records).flatMap(domainsInvolvedIn)
  // Records often share a domain, an ancestor or a peer; without the set its events would be bound
  // once for each mention.
  for (const domainKey of new Set(keys)) {
    const domain = getDomainDescriptor(domainKey)
    try {
      await domain?.bindSceneEvents?.(scene, { ...options, domainKey, domain })
    } catch (error) {
      sceneLogger.warn('[eventMechanism] bindSceneEvents failed', { domainKey, error })
    }
  }
}

/** Gives what the domain's handler gives; a failing one costs only its own event. */
export function executeDomainBoundEvent(context: JsonRecord) {
  const domainKey = trimmed(context.domainKey)
  const domain = getDomainDescriptor(domainKey)
  return attempt(
    () => domain?.executeBoundEvent?.({ ...context, domainKey, domain }),
    error => sceneLogger.warn('[eventMechanism] executeBoundEvent failed', { domainKey, error }),
  )
}

function domainsInvolvedIn({ objType, type, domain }: JsonRecord) {
  const key = trimmed(domain)
  if (kindKey(objType ?? type) !== 'domain' || !key) return []
  // The check comes first because ancestorQualifiedIds throws on an id that isn't qualified.
  const ancestors = isQualifiedDomainId(key) ? ancestorQualifiedIds(key) : []
  const peers = listOf(recordOf(getDomainDescriptor(key)).peerDomains).map(trimmed)
  return [key, ...ancestors, ...peers.filter(Boolean)]
}
