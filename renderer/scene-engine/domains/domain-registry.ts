/*
 * Keeps the domains that hosts register in one module-wide map, keyed by trimmed id, and answers
 * which domain a record belongs to. `registerDomains` sorts a batch so that dependencies come
 * first, checks it as a whole and only then writes to the map. The searches by record walk that
 * map in insertion order, so where two domains claim the same record the earlier entry wins. A
 * record reaches a domain by naming it outright, through the domain's own matcher, or through a
 * legacy name that the domain has taken over.
 */
import { isRecord, type JsonRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { ownField, trimmed } from '#renderer/scene-engine/basics/values'
import type { DeployContext, RecordBuilder } from '#renderer/scene-engine/deploy/deploy-context'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import type { Object3D, Scene } from 'three'

/** A family of object kinds that a host brings along. */
export type DomainDescriptor = {
  /** Dotted, such as "plant.conveyor". */
  id: string
  /** To build records it has `create<Leaf>` and `deploy<Leaf>`, after the id's last segment. */
  api: { matchesSceneDeployRootObjJson?: (record: ObjectRecord) => unknown; [operation: string]: unknown }
  /**
   * Ids that must be registered already or come in the same batch; otherwise the registration
   * throws.
   */
  peerDomains?: string[]
  resolveDomainModel?: RecordBuilder
  domainHandlers?: Record<string, RecordBuilder>
  defaultHandler?: string
  /** Older objTypes that the domain takes over: their names, or the handler for each. */
  legacyBoxObjTypes?: string[] | Record<string, string>
  composeBoxModel?: (record: ObjectRecord, context: DeployContext) => Object3D | null | undefined
  /** Called when a scene's events are bound, with the scene's records. */
  bindSceneEvents?: (scene: Scene, options: JsonRecord) => unknown
  /** Runs a binding of one of the domain's own objects. */
  executeBoundEvent?: (context: JsonRecord) => unknown
  /** The record to store for a live object; null leaves that to the engine. */
  capturePersistDescriptor?: (object: Object3D, record: ObjectRecord) => ObjectRecord | null | undefined
  mergePersistDescriptor?: (stored: ObjectRecord, captured: ObjectRecord) => ObjectRecord
  /** What makes two of a domain's items the same. */
  persistMergeKey?: (item: ObjectRecord) => string
}

const domains = new Map<string, DomainDescriptor>()

/**
 * Every segment starts with a lower-case letter and goes on with letters and digits:
 * "plant.conveyor2" passes, "Plant" and "plant..belt" don't.
 */
export const isQualifiedDomainId = (id: unknown) =>
  /^[a-z][a-zA-Z\d]*(\.[a-z][a-zA-Z\d]*)*$/.test(trimmed(id))

/** Adds descriptors, each after its parent and its peers. If one is at fault, none is added. */
export function registerDomains(descriptors: DomainDescriptor[]) {
  // Descriptors without an id drop out silently. Of two with the same trimmed id, the later one
  // counts.
  const listed = new Map(descriptors.filter(({ id }) => id).map(domain => [trimmed(domain.id), domain]))
  const ordered = new Map<string, DomainDescriptor>()
  const visiting = new Set<string>()
  // The batch itself counts as known, so a parent and its child can come in one call, in either
  // order.
  const isKnown = (key: string) => listed.has(key) || domains.has(key)
  for (const key of listed.keys()) visit(key)
  for (const [key, domain] of ordered) validate(key, domain, isKnown)
  // Setting an id that is there already replaces the descriptor but keeps its place in the map,
  // and with it its precedence in the searches.
  for (const [key, domain] of ordered) domains.set(key, domain)

  // Walks depth-first: "plant.conveyor" with the peer "tools" visits "plant", then "tools", and
  // only then takes its own place. A key outside the batch ends the walk at once, be it a domain
  // registered earlier or the empty parent key of a top-level id.
  function visit(key: string) {
    const domain = listed.get(key)
    if (!domain || ordered.has(key)) return
    if (!isQualifiedDomainId(key)) throw new Error(`[domain] invalid qualified id: ${key}`)
    // Finished keys have returned above, so a key met here a second time is still waiting for its
    // own dependencies. That is why `visiting` is never cleared.
    if (visiting.has(key)) throw new Error(`[domain] cyclic peerDomains or parent dependency: ${key}`)
    visiting.add(key)
    for (const before of [parentKey(key), ...peersOf(domain)]) visit(before)
    ordered.set(key, domain)
  }
}

export const getDomainDescriptor = (key: unknown) => domains.get(trimmed(key))

export const listDomains = () => [...domains.values()]

export const isDomainDispatchable = (domain: DomainDescriptor) => hasDeployApi(domain) && hasHandlers(domain)

export function domainKeyOfRecord(record: unknown) {
  if (!isRecord(record)) return undefined
  // A record that names its domain outright wins over all matchers. The name is returned even if
  // no such domain is registered, so callers must still look it up.
  if (trimmed(record.objType ?? record.type) === 'domain' && record.domain)
    return trimmed(record.domain) || undefined
  for (const [key, domain] of domains)
    if (domain.api.matchesSceneDeployRootObjJson?.(record) || legacyHandler(domain, trimmed(record.objType)))
      return key
}

export function resolveLegacyDomainHandler(record: ObjectRecord) {
  // `handler` is tried against all domains before `objType` gets its turn, so a later domain that
  // lists the handler beats an earlier one that lists the objType.
  for (const name of [record.handler, record.objType].map(trimmed)) {
    if (name.toLowerCase() === 'domain') continue
    for (const [key, domain] of domains) {
      const handler = legacyHandler(domain, name)
      if (handler) return { domain: key, handler }
    }
  }
}

function legacyHandler({ legacyBoxObjTypes: types }: DomainDescriptor, name: string) {
  // A list gives the name back as its own handler: ['belt'] answers "belt" for "belt". A record
  // translates it: { belt: 'conveyor' } answers "conveyor".
  return Array.isArray(types) ? types.find(type => type === name) : trimmed(ownField(types, name))
}

/**
 * Throws for a missing peer or an unusable `api`; the rest only warns, also a missing parent.
 */
function validate(key: string, domain: DomainDescriptor, isKnown: (key: string) => boolean) {
  const tagged = (problem: string) => `[domain:${key}] ${problem}`
  const warn = (problem: string) => sceneLogger.warn(tagged(problem))
  const missingPeer = peersOf(domain).find(peer => !isKnown(peer))
  if (missingPeer) throw new Error(tagged(`peerDomains requires registered parent domain "${missingPeer}"`))
  if (parentKey(key) && !isKnown(parentKey(key)))
    warn(`parent id "${parentKey(key)}" is not registered; sub-domain may still load if parent is builtin`)
  // Must come before `hasDeployApi`, which indexes into `api` and would fail on undefined with a
  // less telling error.
  if (!isRecord(domain.api)) throw new Error(tagged('api must be an object'))
  const leaf = leafOf(domain)
  if (!hasDeployApi(domain))
    return warn(
      `namespace-only descriptor (no api.create${leaf} / api.deploy${leaf}); invokeDomainModel on this id will warn`,
    )
  if (!offers(domain, `create${leaf}Json`)) warn(`recommended api.create${leaf}Json() is missing`)
  if (!hasHandlers(domain)) warn('lacks resolveDomainModel and domainHandlers')
}

/**
 * Gives "plant" for "plant.conveyor", and the empty string for "plant".
 */
const parentKey = (key: string) => key.split('.').slice(0, -1).join('.')
const peersOf = (domain: DomainDescriptor) => (domain.peerDomains ?? []).map(trimmed).filter(Boolean)
const offers = (domain: DomainDescriptor, operation: string) => typeof domain.api[operation] === 'function'
const hasHandlers = (domain: DomainDescriptor) => Boolean(domain.resolveDomainModel ?? domain.domainHandlers)
const hasDeployApi = (domain: DomainDescriptor) =>
  offers(domain, `create${leafOf(domain)}`) && offers(domain, `deploy${leafOf(domain)}`)

/**
 * Gives "Conveyor" for "plant.conveyor", so that domain needs `createConveyor` and
 * `deployConveyor`. Only the first letter changes: "beltLine" becomes "BeltLine".
 */
function leafOf({ id }: DomainDescriptor) {
  const segment = trimmed(id).split('.').at(-1) ?? ''
  return segment.charAt(0).toUpperCase() + segment.slice(1)
}
