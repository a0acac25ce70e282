/*
 * Indexes live objects by uuid, halvixId, refName and name, and keeps the record index stores in
 * step under the halvixId. A WeakMap shared by all registries remembers which registry last
 * indexed an object and under which identities. With it, old entries can be removed even when they
 * lie in another registry or the object has since been renamed. From its first indexing on, an
 * object also listens to the scene graph: it leaves its registry when removed and registers again
 * when added.
 */
import { trimmed } from '#renderer/scene-engine/basics/values'
import { idOf } from '#renderer/scene-engine/document/identities'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import type { Object3D } from 'three'
import { attachedRecordOf, attachRecordToObject } from './attached-record.ts'
import { bindRuntimeContext, boundContextOf, unbindRuntimeContext } from './context-binding.ts'
import { addToSet, removeFromSet } from './id-index.ts'
import {
  createBucketIndexStore,
  createDomainIndexStore,
  createObjTypeIndexStore,
  type BucketOptions,
} from './record-indexes.ts'
import type { RuntimeContext } from './runtime-context.ts'

export type RegisterOptions = BucketOptions & { recursive?: boolean }
export type UnregisterOptions = { recursive?: boolean; keepDescriptor?: boolean }

type Identities = { uuid: string; halvixId: string; name: string; refName: string }
type Home = {
  register(object: Object3D): unknown
  drop(object: Object3D, identities: Identities): void
}
/** What is remembered of an object that has passed through a registry, for as long as the object lives. */
type SideRecord = { home: Home; descriptor?: ObjectRecord; lastIndexed?: Identities }

const sideRecords = new WeakMap<Object3D, SideRecord>()

/** Finds a scene's live objects again. It follows the scene graph: what is detached can't be found. */
export function createObjectRegistry({
  bucketIndexStore = createBucketIndexStore(),
  objTypeIndexStore = createObjTypeIndexStore(),
  domainIndexStore = createDomainIndexStore(),
  ownerRuntimeContext = undefined as RuntimeContext | undefined,
} = {}) {
  const unique = {
    uuid: new Map<string, Object3D>(),
    halvixId: new Map<string, Object3D>(),
    refName: new Map<string, Object3D>(),
  }
  const uniqueKeys = ['uuid', 'halvixId', 'refName'] as const
  const byName = new Map<string, Set<Object3D>>()
  const home: Home = { register: registerObject, drop }

  function registerObject<T extends Object3D>(
    object: T,
    record?: ObjectRecord | null,
    options: RegisterOptions = {},
  ) {
    index(object, record ?? knownRecordOf(object), options)
    // Descendants are indexed under their own records, and those without one are passed over.
    if (options.recursive !== false)
      forDescendants(object, node => knownRecordOf(node) && index(node, knownRecordOf(node), options))
    return object
  }

  function index(object: Object3D, record: ObjectRecord | undefined, options: BucketOptions = {}) {
    // The side record lasts as long as the object, so the listeners are added only once.
    if (!sideRecords.has(object)) followSceneGraph(object)
    // Must come before the new entries. When a refName changes from 'a' to 'b', the remembered
    // identities still say 'a', and that entry would otherwise stay behind.
    removeEntries(object)
    // A record already attached isn't replaced, even when another is passed in. The one passed is
    // still what gets indexed and remembered.
    if (record && !attachedRecordOf(object)) attachRecordToObject(object, record)
    // Comes before identitiesOf, which reads the name from the object and not from the record.
    if (!trimmed(object.name) && trimmed(record?.name)) object.name = trimmed(record?.name)
    const identities = identitiesOf(object, record)
    sideRecords.set(object, { home, descriptor: record, lastIndexed: identities })
    // The last object registered under an identity takes it over. Names may be shared, so they
    // lead to sets instead.
    for (const key of uniqueKeys) if (identities[key]) unique[key].set(identities[key], object)
    if (identities.name) addToSet(byName, identities.name, object)
    // The stores are keyed by halvixId, so a record without one can't enter them.
    if (record && identities.halvixId) {
      bucketIndexStore.syncBucketIndexesForRecord(identities.halvixId, record, options)
      objTypeIndexStore.syncObjTypeIndexesForRecord(identities.halvixId, record)
      domainIndexStore.syncDomainIndexesForRecord(identities.halvixId, record)
    }
    if (ownerRuntimeContext) bindRuntimeContext(object, ownerRuntimeContext)
  }

  function drop(object: Object3D, identities: Identities) {
    bucketIndexStore.clearBucketIndexesForHalvixId(identities.halvixId)
    objTypeIndexStore.clearObjTypeIndexesForHalvixId(identities.halvixId)
    domainIndexStore.clearDomainIndexesForHalvixId(identities.halvixId)
    // An entry goes only if it still points to this object. If A and then B register the refName
    // 'door', dropping A leaves B findable.
    for (const key of uniqueKeys)
      if (unique[key].get(identities[key]) === object) unique[key].delete(identities[key])
    removeFromSet(byName, identities.name, object)
    if (ownerRuntimeContext) unbindRuntimeContext(object)
  }

  function clearObjectRegistry() {
    // Side records outlive the clearing, so a rebuild still knows the objects' records.
    for (const map of [...Object.values(unique), byName]) map.clear()
    bucketIndexStore.clearAllBucketIndexes()
    objTypeIndexStore.clearAllObjTypeIndexes()
    domainIndexStore.clearAllDomainIndexes()
  }

  const getObjectRegistrySnapshot = () => ({
    halvixIdCount: unique.halvixId.size,
    uuidCount: unique.uuid.size,
    nameCount: byName.size,
    refNameCount: unique.refName.size,
  })

  return {
    bucketIndexStore,
    objTypeIndexStore,
    domainIndexStore,
    registerObject,
    refreshRegisteredObject: registerObject,
    unregisterObject,
    getObjectByHalvixId: (id: unknown) => unique.halvixId.get(trimmed(id)) ?? null,
    getObjectByUuid: (uuid: unknown) => unique.uuid.get(trimmed(uuid)) ?? null,
    getObjectByRefName: (refName: unknown) => unique.refName.get(trimmed(refName)) ?? null,
    getObjectsByName: (name: unknown) => [...(byName.get(trimmed(name)) ?? [])],
    getObjectRegistrySnapshot,
    // Covers what lies below the root, not the root itself. A node with neither a record nor a
    // name is left out.
    rebuildObjectRegistryFromScene(root: Object3D, { clear = true } = {}) {
      if (clear) clearObjectRegistry()
      forDescendants(
        root,
        node => (knownRecordOf(node) || trimmed(node.name)) && index(node, knownRecordOf(node)),
      )
      return getObjectRegistrySnapshot()
    },
    clearObjectRegistry,
    dispose: clearObjectRegistry,
  }
}

/** Needs no scope: each object leaves the registry that holds it. */
export function unregisterObject<T extends Object3D>(object: T, options: UnregisterOptions = {}) {
  const leave = (node: Object3D) => {
    removeEntries(node)
    // By default the record is kept, so an object that is added again can be indexed as before.
    // Once it is forgotten, only a record attached in userData can be found.
    if (options.keepDescriptor === false) delete sideRecords.get(node)?.descriptor
  }
  if (options.recursive === false) leave(object)
  else object.traverse(leave)
  return object
}

function removeEntries(object: Object3D) {
  const side = sideRecords.get(object)
  if (!side?.lastIndexed) return
  side.home.drop(object, side.lastIndexed)
  // Makes a second removal do nothing. Otherwise it would clear the stores under a halvixId that
  // another object may have taken meanwhile.
  side.lastIndexed = undefined
}

function followSceneGraph(object: Object3D) {
  // three fires this only on the object taken out, not on its descendants, so the recursive
  // default of unregisterObject has to reach them.
  object.addEventListener('removed', () => unregisterObject(object))
  // Moving an object to another parent fires 'removed' first, so it has left its old registry by
  // now. Under a parent without a bound context it goes back to the registry that last held it.
  object.addEventListener('added', () => {
    // it may have moved to another scene
    const context = boundContextOf(object.parent)
    if (context) context.objectRegistry.registerObject(object)
    else sideRecords.get(object)?.home.register(object)
  })
}

function knownRecordOf(object: Object3D) {
  return sideRecords.get(object)?.descriptor ?? attachedRecordOf(object)
}

function identitiesOf(object: Object3D, record: ObjectRecord = {}): Identities {
  // The first name that isn't blank counts: { refName: ' ', ref: 'door' } gives 'door'.
  const refName = trimmed(record.refName) || trimmed(record.runtimeRef) || trimmed(record.ref)
  return { uuid: object.uuid, halvixId: idOf(record), name: trimmed(object.name), refName }
}

function forDescendants(object: Object3D, visit: (node: Object3D) => unknown) {
  // Starts at the children because the callers deal with the object itself, or leave it out on
  // purpose.
  for (const child of object.children) child.traverse(visit)
}
