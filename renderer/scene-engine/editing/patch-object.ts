/*
 * Edits the record attached to a live object and brings the object in line with it, in place or,
 * for a structural change, by a rebuild that the caller has to ask for. The exported functions
 * take one path: find the object and its record, write into the record, apply it to the object,
 * then rebuild. The record is changed in place and is what each later step reads, so the write has
 * to come first. A missing object or unusable input comes back as a result with `ok: false`
 * instead of an exception.
 */
import { isRecord, type JsonRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { isPlainRecord, ownField, safeEntries, trimmed } from '#renderer/scene-engine/basics/values'
import {
  redeployObjectFromRecord,
  redeployObjectFromRecordAsync,
} from '#renderer/scene-engine/deploy/deploy-object'
import { redrawObject } from '#renderer/scene-engine/deploy/redraw-object'
import { idOf } from '#renderer/scene-engine/document/identities'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { attachedRecordOf, attachRecordToObject } from '#renderer/scene-engine/scope/attached-record'
import { getObjectByHalvixId } from '#renderer/scene-engine/scope/live-objects'
import { markRecordJsonDirty } from '#renderer/scene-engine/scope/record-sync'
import type { Scope } from '#renderer/scene-engine/scope/runtime-context'
import type { Object3D, Scene } from 'three'
import { applyRecordToObject, isDrawn, needsRebuild } from './apply-record.ts'
import { parseJsonPointer, pathToJsonPointer, setRecordPathValue } from './json-pointer.ts'
import { classifyPatchPath, type PatchPathKind } from './patch-paths.ts'

export type MutationOptions = {
  /**
   * Only an explicit `false` keeps the record from being marked dirty.
   */
  markBindingDirty?: boolean
  /** Where to look, and to rebuild. */
  scene?: Scene | null
  /** Rebuild the object where the change is structural. */
  autoRedeploy?: boolean
  /**
   * Read by `setObjectPath` alone; a merged partial adds new keys regardless.
   */
  createMissing?: boolean
  /**
   * Goes before `scene` for look-ups and dirty marks, but a rebuild takes place in `scene` and
   * doesn't happen without one.
   */
  runtimeScope?: Scope
}

export type MutationResult = {
  ok: boolean
  error: string | null
  halvixId: string
  /**
   * After a rebuild that returned an object this is the new one, so callers should go on with it
   * and not with the one they held.
   */
  object3D: Object3D | null
  descriptor?: ObjectRecord | null
  /**
   * Tells that the change is structural, and stays true even when the rebuild has been done.
   */
  needsRedeploy?: boolean
  needsAsync?: boolean
  path?: string
  kind?: PatchPathKind
}

type Found = { halvixId: string; object3D: Object3D; descriptor: ObjectRecord }

/** Changes an object's record and brings the object in line. Pictures arrive later. */
export function patchObject(halvixId: unknown, partial: unknown, options: MutationOptions = {}) {
  const target = findTarget(halvixId, options)
  if (!isFound(target)) return target
  if (!isRecord(partial)) return failed('partial must be an object.', target)
  const needsRedeploy = merge(target, partial, options)
  applyRecordToObject(target.object3D, target.descriptor)
  return done(target, needsRedeploy, rebuild(target, needsRedeploy, options))
}

/** Waits for pictures and for an object that arrives later. Fails when a picture does. */
export async function patchObjectAsync(halvixId: unknown, partial: unknown, options: MutationOptions = {}) {
  const target = findTarget(halvixId, options)
  if (!isFound(target)) return target
  if (!isRecord(partial)) return failed('partial must be an object.', target)
  const needsRedeploy = merge(target, partial, options)
  // A picture that fails rejects here, before any rebuild. The record has been merged by then and
  // keeps the change.
  await applyRecordToObject(target.object3D, target.descriptor, { awaitTextures: true }).pending
  const { scene, autoRedeploy } = options
  if (!needsRedeploy || !scene || autoRedeploy !== true) return done(target, needsRedeploy)
  // Chosen by the merged record, so a patch that changes whether the object counts as drawn takes
  // the new route.
  const rebuild = isDrawn(target.descriptor) ? redrawObject : redeployObjectFromRecordAsync
  return done(target, needsRedeploy, await rebuild(scene, target.descriptor))
}

/** The path is dotted or a JSON Pointer. */
export function setObjectPath(
  halvixId: unknown,
  path: unknown,
  value: unknown,
  options: MutationOptions = {},
): MutationResult {
  const target = findTarget(halvixId, options)
  if (!isFound(target)) return target
  if (!trimmed(path)) return failed('path is required.', target)
  try {
    setRecordPathValue(target.descriptor, path, copyOf(value), {
      createMissing: options.createMissing === true,
    })
  } catch (error) {
    // Returns before the record is marked dirty and before the object is touched.
    return failed((error as Error).message, target)
  }
  markDirty(target, options)
  const kind = classifyPatchPath(path)
  // Both notations come down to their first segment, since `needsRebuild` judges by top-level key:
  // `geometry.width` is judged as `geometry`.
  const [key = ''] = parseJsonPointer(pathToJsonPointer(path))
  const needsRedeploy = needsRebuild(target.descriptor, key)
  applyRecordToObject(target.object3D, target.descriptor)
  return {
    ...done(target, needsRedeploy, rebuild(target, needsRedeploy, options)),
    path: trimmed(path),
    kind,
  }
}

const scopeOf = ({ runtimeScope, scene }: MutationOptions) => runtimeScope ?? scene

/**
 * Tells the two apart by the `ok` field alone, so `Found` must not gain one.
 */
const isFound = (target: Found | MutationResult): target is Found => !('ok' in target)

function findTarget(id: unknown, options: MutationOptions): Found | MutationResult {
  const halvixId = trimmed(id)
  const object3D = getObjectByHalvixId(halvixId, scopeOf(options))
  if (!halvixId) return failed('halvixId is required.')
  if (!object3D) return failed(`Object not found for halvixId "${halvixId}".`)
  // An object without a record gets an empty one, so that there is something to write into and the
  // assertion below holds.
  if (!attachedRecordOf(object3D)) attachRecordToObject(object3D, {})
  return { halvixId, object3D, descriptor: attachedRecordOf(object3D)! }
}

/**
 * The target is spread last: a failure after the look-up still reports the object and its record,
 * and the empty defaults remain only where nothing was found.
 */
const failed = (error: string, target?: Found): MutationResult => ({
  ...{ ok: false, error, halvixId: '', object3D: null, descriptor: null, needsRedeploy: false },
  ...target,
})

const done = (target: Found, needsRedeploy: boolean, rebuilt?: Object3D | null): MutationResult => ({
  ...{ ok: true, error: null, ...target, needsRedeploy },
  object3D: rebuilt ?? target.object3D,
})

/** True when the object must be built anew. */
function merge(target: Found, partial: JsonRecord, options: MutationOptions) {
  mergeRecord(target.descriptor, copyOf(partial))
  markDirty(target, options)
  // Asked after the merge, so the test sees the new values. One structural key is enough.
  return Object.keys(partial).some(key => needsRebuild(target.descriptor, key))
}

/** Records merge at every level; lists and nulls replace. */
function mergeRecord(record: JsonRecord, partial: JsonRecord) {
  // Merging { size: { y: 3 }, tags: [5] } into { size: { x: 1, y: 2 }, tags: [1, 2] } gives {
  // size: { x: 1, y: 3 }, tags: [5] }.
  for (const [key, value] of safeEntries(partial)) {
    const own = ownField(record, key)
    if (isRecord(value) && isRecord(own)) mergeRecord(own, value)
    else record[key] = value
  }
}

/** The caller may use its values again, also for other objects. */
function copyOf<T>(value: T): T {
  if (Array.isArray(value)) return value.map(copyOf) as T
  // Values that are neither lists nor plain records are handed on by reference and stay shared
  // with the caller.
  if (!isPlainRecord(value)) return value
  return Object.fromEntries(safeEntries(value).map(([key, field]) => [key, copyOf(field)])) as T
}

function markDirty(target: Found, options: MutationOptions) {
  if (options.markBindingDirty !== false) markRecordJsonDirty(target.halvixId, scopeOf(options))
}

/**
 * Null means that there is no new object to report: nothing was rebuilt, or a redraw is still
 * under way. `done` then keeps the present object.
 */
function rebuild({ descriptor }: Found, needsRedeploy: boolean, { scene, autoRedeploy }: MutationOptions) {
  if (!needsRedeploy || !scene || autoRedeploy !== true) return null
  if (!isDrawn(descriptor)) return redeployObjectFromRecord(scene, descriptor)
  // Not awaited, as the callers are synchronous. The catch keeps a failure from becoming an
  // unhandled rejection; the caller already has its `ok: true` by then.
  redrawObject(scene, descriptor).catch(error =>
    sceneLogger.warn('[patchObject] the object stays as it was:', idOf(descriptor), error),
  )
  return null
}
