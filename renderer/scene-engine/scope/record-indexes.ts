/*
 * Finds record ids by category, by a host's own name, by kind or by domain. Each store keeps its
 * tables in a closure built on `createIdIndex`, and its sync functions put the keys read from a
 * record in place of those the id had before. No store watches the records: a caller has to sync
 * after a change and clear when a record goes, or lookups answer from the old keys. The stores
 * share no state with one another.
 */
import { isRecord } from '#contracts/json'
import { kindKey, ownField, trimmed } from '#renderer/scene-engine/basics/values'
import { isNativeRecord, kindOf } from '#renderer/scene-engine/document/record-kinds'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { domainKeyOfRecord } from '#renderer/scene-engine/domains/domain-registry'
import { createIdIndex } from './id-index.ts'

export type BucketContext = { deployKind?: string; isRuntimeSpawn?: boolean }
/** `customBuckets` gives the bucket's name for a halvixId. */
export type BucketOptions = { bucketCtx?: BucketContext; customBuckets?: Record<string, string> }

export const ENGINE_BUCKETS = [
  'objects',
  'domain',
  'models',
  'native-record',
  'native-scene',
  'temp',
  'environment',
  'assist',
] as const
type SystemTag = (typeof ENGINE_BUCKETS)[number]

export const ASSIST_KINDS = new Set(['gridhelper', 'axeshelper', 'boxhelper'])
const MODEL_KINDS = new Set(['externalmodel', 'skinned'])
/**
 * Kinds that never get the `objects` tag. The empty kind is among them, so a record without a kind
 * isn't counted as an object.
 */
const NO_OBJECT_KINDS = new Set(['', 'scene', 'renderer', 'controls', 'renderloop', 'pass'])

/**
 * The order of the checks decides. A native scene gets its one tag whatever else holds, even for a
 * runtime spawn. Helpers, lights and cameras leave early and so never get `objects`: a spawned
 * light gives `temp` and `environment`. The later tags add up: an `externalmodel` that isn't
 * native gives `models` and `objects`.
 */
export function classifyObjectRecord(record: unknown, context: BucketContext = {}): SystemTag[] {
  if (!isRecord(record)) return []
  if (context.deployKind === 'native-scene') return ['native-scene']
  const kind = kindOf(record)
  const tags: SystemTag[] = context.isRuntimeSpawn === true ? ['temp'] : []
  if (ASSIST_KINDS.has(kind)) return [...tags, 'assist']
  if (kind === 'light' || kind === 'camera') return [...tags, 'environment']
  if (isNativeRecord(record)) tags.push('native-record')
  if (kind === 'domain') tags.push('domain')
  if (MODEL_KINDS.has(kind)) tags.push('models')
  return NO_OBJECT_KINDS.has(kind) ? tags : [...tags, 'objects']
}

/** Ids by the engine's own categories, and by one name each that a host may give. */
export function createBucketIndexStore() {
  const system = createIdIndex()
  const custom = createIdIndex()

  function assignCustomBucket(id: string, name: unknown) {
    // Names that begin with `system:` are refused, since the snapshot counts the engine's own tags
    // with that prefix. A blank or refused name leaves the present one as it was.
    if (trimmed(name) && !kindKey(name).startsWith('system:')) custom.replace(id, [name])
  }
  function syncSystemBucketTagsForRecord(id: string, record: ObjectRecord, context?: BucketContext) {
    system.replace(id, classifyObjectRecord(record, context))
  }
  function syncCustomBucketForRecord(id: string, customBuckets?: Record<string, string>) {
    // Forgetting comes first because `assignCustomBucket` does nothing without a usable name. An
    // id that the host no longer names would otherwise stay in its old bucket.
    custom.forget(id)
    assignCustomBucket(id, ownField(customBuckets, id))
  }
  function clearAllBucketIndexes() {
    system.clear()
    custom.clear()
  }
  return {
    addSystemBucketTag: system.add,
    removeSystemBucketTag: system.remove,
    clearSystemBucketTagsForHalvixId: system.forget,
    getHalvixIdsInSystemBucket: system.idsUnder,
    getSystemBucketTagsForHalvixId: system.keysOf,
    assignCustomBucket,
    removeCustomBucket: custom.forget,
    getHalvixIdsInCustomBucket: custom.idsUnder,
    getCustomBucketForHalvixId: (id: string) => custom.keysOf(id)[0] ?? null,
    syncSystemBucketTagsForRecord,
    syncCustomBucketForRecord,
    syncBucketIndexesForRecord(id: string, record: ObjectRecord, options: BucketOptions = {}) {
      syncSystemBucketTagsForRecord(id, record, options.bucketCtx)
      syncCustomBucketForRecord(id, options.customBuckets)
    },
    clearBucketIndexesForHalvixId(id: string) {
      system.forget(id)
      custom.forget(id)
    },
    getBucketIndexSnapshot: () => ({ system: system.counts('system:'), custom: custom.counts() }),
    clearAllBucketIndexes,
    dispose: clearAllBucketIndexes,
  }
}

export function createObjTypeIndexStore() {
  const index = createIdIndex()
  return {
    // The asked kind goes through `kindKey`, while the sync below stores what `kindOf` gives, so
    // both have to spell a kind alike.
    getHalvixIdsByObjType: (objType: string) => index.idsUnder(kindKey(objType)),
    syncObjTypeIndexesForRecord: (id: string, record: ObjectRecord) => index.replace(id, [kindOf(record)]),
    clearObjTypeIndexesForHalvixId: index.forget,
    clearAllObjTypeIndexes: index.clear,
    dispose: index.clear,
  }
}

export function createDomainIndexStore() {
  const index = createIdIndex()
  return {
    getHalvixIdsByDomain: index.idsUnder,
    syncDomainIndexesForRecord: (id: string, record: ObjectRecord) =>
      index.replace(id, [domainKeyOfRecord(record)]),
    clearDomainIndexesForHalvixId: index.forget,
    clearAllDomainIndexes: index.clear,
    dispose: index.clear,
  }
}
