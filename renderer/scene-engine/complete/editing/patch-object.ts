/*
 * Changes the record attached to a live object and makes the object follow. patchObject and
 * setObjectPath both find the target, save the affected top-level fields with keep, write to the
 * record and hand over to the generator apply. runSteps drives that generator, and applyNow or
 * patchObjectAsync decides whether the caller waits. If applying or rebuilding fails, the saved
 * fields return to the record and the object is brought in line again.
 */
import { isRecord, type JsonRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { isPending, runSteps, type Steps } from '#renderer/scene-engine/basics/pending'
import { isPlainRecord, ownField, safeEntries, trimmed } from '#renderer/scene-engine/basics/values'
import { redeployObjectFromRecord } from '#renderer/scene-engine/complete/deploy/rebuild-object'
import { idOf } from '#renderer/scene-engine/document/identities'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { attachedRecordOf, attachRecordToObject } from '#renderer/scene-engine/scope/attached-record'
import { isObject3D } from '#renderer/scene-engine/scope/context-binding'
import { getObjectByHalvixId } from '#renderer/scene-engine/scope/live-objects'
import { markRecordJsonDirty } from '#renderer/scene-engine/complete/scope/record-sync'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { Scope } from '#renderer/scene-engine/scope/runtime-context'
import type { Object3D, Scene } from 'three'
import { applyRecordToObject, needsRebuild } from './apply-record.ts'
import { parseJsonPointer, pathToJsonPointer, setRecordPathValue } from './json-pointer.ts'
import { classifyPatchPath, type PatchPathKind } from './patch-paths.ts'

export type MutationOptions = {
  markBindingDirty?: boolean
  /** Where to look, and to rebuild. */
  scene?: Scene | null
  /** Rebuild the object where the change is structural. */
  autoRedeploy?: boolean
  /**
   * Read by setObjectPath only: objects missing on the way to the value are made.
   */
  createMissing?: boolean
  /**
   * Goes before scene when the object is looked up, but a rebuild still needs scene itself.
   */
  runtimeScope?: Scope
}

export type MutationResult = {
  ok: boolean
  error: string | null
  halvixId: string
  object3D: Object3D | null
  descriptor?: ObjectRecord | null
  /**
   * True when the change shows only on a rebuilt object, even if the result already holds that
   * object.
   */
  needsRedeploy?: boolean
  needsAsync?: boolean
  path?: string
  kind?: PatchPathKind
}

const ID_STAYS = 'halvixId cannot be changed.'

type Found = { halvixId: string; object3D: Object3D; descriptor: ObjectRecord }

/** Changes an object's record and brings the object in line. Pictures arrive later, and so may the object. */
export function patchObject(halvixId: unknown, partial: unknown, options: MutationOptions = {}) {
  const merged = mergePartial(halvixId, partial, options)
  // Only a successful merge has a restore function; otherwise merged is already the failed result.
  return 'restore' in merged ? applyNow(merged.target, merged.keys, merged.restore, options) : merged
}

/** Waits for pictures and for an object that arrives later. Fails when a picture does. */
export async function patchObjectAsync(halvixId: unknown, partial: unknown, options: MutationOptions = {}) {
  const merged = mergePartial(halvixId, partial, options)
  if (!('restore' in merged)) return merged
  return runSteps(apply(merged.target, merged.keys, merged.restore, options, true))
}

function mergePartial(halvixId: unknown, partial: unknown, options: MutationOptions) {
  const target = findTarget(halvixId, options)
  if (!isFound(target)) return target
  if (!isRecord(partial)) return failed('partial must be an object.', target)
  if (changesId(target, partial)) return failed(ID_STAYS, target)
  const keys = Object.keys(partial)
  // The fields must be saved before the merge, which changes nested records in place. Both
  // refusals come earlier, so a refused patch leaves the fields as they were.
  const restore = keep(target, keys)
  mergeRecord(target.descriptor, copyOf(partial))
  return { target, keys, restore }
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
  // For "material.color" the key is "material": the whole top-level field is saved, and it decides
  // whether a rebuild is needed.
  const [key = ''] = parseJsonPointer(pathToJsonPointer(path))
  if (changesId(target, { [key]: value })) return failed(ID_STAYS, target)
  const restore = keep(target, [key])
  try {
    setRecordPathValue(target.descriptor, path, copyOf(value), {
      createMissing: options.createMissing === true,
    })
  } catch (error) {
    return failed((error as Error).message, target)
  }
  return { ...applyNow(target, [key], restore, options), path: trimmed(path), kind: classifyPatchPath(path) }
}

const scopeOf = ({ runtimeScope, scene }: MutationOptions) => runtimeScope ?? scene

const isFound = (target: Found | MutationResult): target is Found => !('ok' in target)

function findTarget(id: unknown, options: MutationOptions): Found | MutationResult {
  const halvixId = trimmed(id)
  const object3D = getObjectByHalvixId(halvixId, scopeOf(options))
  if (!halvixId) return failed('halvixId is required.')
  if (!object3D) return failed(`Object not found for halvixId "${halvixId}".`)
  // An object without a record gets an empty one, so it can be patched like the others.
  if (!attachedRecordOf(object3D)) attachRecordToObject(object3D, {})
  return { halvixId, object3D, descriptor: attachedRecordOf(object3D)! }
}

/** By it the object is found, with its events and whatever refers to it. */
const changesId = ({ halvixId }: Found, partial: JsonRecord) =>
  'halvixId' in partial && idOf(partial) !== halvixId

/**
 * The target is spread over the blank defaults, so a failure after the lookup still names the
 * object and its record.
 */
const failed = (error: string, target?: Found): MutationResult => ({
  ...{ ok: false, error, halvixId: '', object3D: null, descriptor: null, needsRedeploy: false },
  ...target,
})

function done(target: Found, needsRedeploy: boolean, rebuilt?: Object3D | null): MutationResult {
  const object3D = rebuilt ?? target.object3D
  completeContext(object3D).view?.invalidate?.()
  // The target still holds the old object, so object3D has to come last for a rebuilt one to win.
  return { ok: true, error: null, ...target, needsRedeploy, object3D }
}

/** Brings the object in line with the changed record, or the record back where the object can't follow. */
function* apply(
  target: Found,
  keys: string[],
  restore: () => void,
  { scene, autoRedeploy, ...options }: MutationOptions,
  awaitTextures: boolean,
): Steps<MutationResult> {
  const { halvixId, object3D, descriptor } = target
  if (options.markBindingDirty !== false) markRecordJsonDirty(halvixId, options.runtimeScope ?? scene)
  const needsRedeploy = keys.some(key => needsRebuild(descriptor, key))
  try {
    // Runs even when a rebuild is due, so that without a scene or autoRedeploy the object still
    // shows what can be changed live.
    const { pending } = applyRecordToObject(object3D, descriptor, { awaitTextures })
    if (awaitTextures) yield pending
    // The caller learns from needsRedeploy that the object doesn't yet show the whole change.
    if (!needsRedeploy || !scene || autoRedeploy !== true) return done(target, needsRedeploy)
    // What the redeploy comes to is handed back by runSteps. Anything but an object falls through
    // to the restore below.
    const rebuilt = yield redeployObjectFromRecord(scene, descriptor)
    if (isObject3D(rebuilt)) return done(target, true, rebuilt)
  } catch (error) {
    // The record goes back before the error leaves, so the caller never meets an exception with a
    // half-applied record.
    restore()
    throw error
  }
  restore()
  return failed('nothing can be built from the changed record; the object stays as it was.', target)
}

/** For callers that can't wait: what comes to nothing later is logged. */
function applyNow(target: Found, keys: string[], restore: () => void, options: MutationOptions) {
  const result = runSteps(apply(target, keys, restore, options, false))
  // Without waiting for textures, only a rebuild can leave the result pending.
  if (!isPending(result)) return result
  const warn = (error: unknown) => sceneLogger.warn('[patchObject]', target.halvixId, error)
  // Two ways to fail need a log entry: a result with ok false, and a rejected promise.
  result.then(({ ok, error }) => ok || warn(error), warn)
  // Reports success with the old object, as the new one isn't there yet.
  return done(target, true)
}

/** Gives the function that undoes what is then done to these fields of the record. */
function keep({ object3D, descriptor }: Found, keys: string[]) {
  // Copied, because the merge would otherwise change the saved values too. Only fields that exist
  // now are kept: if a patch sets name and adds material, undoing deletes both and puts back name
  // alone.
  const before = copyOf(Object.fromEntries(Object.entries(descriptor).filter(([key]) => keys.includes(key))))
  return () => {
    for (const key of keys) delete descriptor[key]
    Object.assign(descriptor, before)
    applyRecordToObject(object3D, descriptor)
  }
}

/** Records merge at every level; lists and nulls replace. */
function mergeRecord(record: JsonRecord, partial: JsonRecord) {
  // Merging a material with color "red" into one with color "blue" and opacity 0.5 gives "red" and
  // keeps the opacity.
  for (const [key, value] of safeEntries(partial)) {
    const own = ownField(record, key)
    if (isRecord(value) && isRecord(own)) mergeRecord(own, value)
    else record[key] = value
  }
}

/** The caller may use its values again, also for other objects. */
function copyOf<T>(value: T): T {
  if (Array.isArray(value)) return value.map(copyOf) as T
  // Values that are no plain records, such as class instances, are passed on as they are, not
  // copied.
  if (!isPlainRecord(value)) return value
  return Object.fromEntries(safeEntries(value).map(([key, field]) => [key, copyOf(field)])) as T
}
