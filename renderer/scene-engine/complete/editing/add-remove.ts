/*
 * Adds single records to a running scene and takes live objects out of it again. An addition is
 * checked and copied by prepareAddition, deployed below its parent and entered in the parent's
 * record by adopt. A removal strikes the object from the parent's record with abandon, then
 * detaches or disposes it. Both end in markChanged, which marks the record and asks the view to
 * draw again. What the checks find wrong comes back as a result with ok false, not as an
 * exception.
 */
import { isRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { attempt } from '#renderer/scene-engine/basics/pending'
import { jsonCopy, recordsOf, trimmed } from '#renderer/scene-engine/basics/values'
import {
  deployJsonObjectAsync,
  startJsonObject,
  type ObjectOptions,
} from '#renderer/scene-engine/complete/deploy/deploy-object'
import {
  buildObjectEventTarget,
  createObjectLifecycleConfig,
  resolveObjectLifecycle,
} from '#renderer/scene-engine/deploy/object-lifecycle'
import { listensTo } from '#renderer/scene-engine/document/event-entries'
import { ensureHalvixId, idOf } from '#renderer/scene-engine/document/identities'
import { kindOf } from '#renderer/scene-engine/document/record-kinds'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { forgetObjectEvents } from '#renderer/scene-engine/complete/events/object-events'
import { attachedRecordOf } from '#renderer/scene-engine/scope/attached-record'
import { isObject3D, isScene } from '#renderer/scene-engine/scope/context-binding'
import { getObjectByHalvixId } from '#renderer/scene-engine/scope/live-objects'
import { detachAndUnregister, disposeObjectTree } from '#renderer/scene-engine/scope/object-trees'
import { classifyObjectRecord } from '#renderer/scene-engine/scope/record-indexes'
import { markRecordJsonDirty } from '#renderer/scene-engine/complete/scope/record-sync'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { Object3D, Scene } from 'three'
import type { MutationResult } from './patch-object.ts'

export type AddOptions = ObjectOptions & {
  /** A scene, a live object or the id of one; the scene's root unless given. */
  parent?: unknown
  /**
   * Only an explicit false keeps the record from being marked; the view is invalidated either way.
   */
  markBindingDirty?: boolean
}
export type RemoveOptions = ObjectOptions & {
  /**
   * Has to be exactly true; another truthy value doesn't lift the protection.
   */
  allowProtectedRemoval?: boolean
  /**
   * Asks for copies of the records below the removed object, given back as removedSubtree.
   */
  captureSubtree?: boolean
  /** The object leaves the scene whole, to be used elsewhere. */
  detachOnly?: boolean
  /**
   * False has the same effect as detachOnly.
   */
  disposeResources?: boolean
  markBindingDirty?: boolean
}
/**
 * The parent id is that of the object's direct parent in the tree, which need not be the object
 * that was removed.
 */
type RemovedObject = { halvixId: string; descriptor: ObjectRecord; removedParentHalvixId: string }
export type RemoveResult = MutationResult & {
  protected?: boolean
  removedDescriptor?: ObjectRecord | null
  removedParentHalvixId?: string
  removedSubtree?: RemovedObject[]
}

/** Their objects may arrive later. */
const ASYNC_ADD_TYPES = new Set(['externalmodel', 'domain', 'skinned', 'audio', 'infopanel'])

/** What the run time itself stands on. */
const PROTECTED_OBJECT_TYPES = new Set('scene camera renderer controls renderloop pass'.split(' '))
const PROTECTED_BUCKETS = new Set(['native-scene', 'environment', 'assist'])

const NOT_A_SCENE = 'the scene argument must be a scene.'

/** Adds one record to a running scene. `needsAsync` tells that its object is still on its way. */
export function addObjectFromDescriptor(
  scene: Scene,
  descriptor: unknown,
  options: AddOptions = {},
): MutationResult {
  const addition = prepareAddition(scene, descriptor, options)
  // Only a refusal has an ok field; a prepared addition carries the parts to deploy.
  if ('ok' in addition) return addition
  const { record, halvixId, parent, kind } = addition
  const { object, isOnItsWay } = startJsonObject(parent, record, deployOptions(scene, options))
  // A deploy may return nothing directly although the object is already registered under its id.
  const object3D = object ?? getObjectByHalvixId(halvixId, scene)
  adopt(object3D)
  markChanged(halvixId, scene, options)
  // With no object yet, "audio" still succeeds with needsAsync true, while a kind outside the set
  // is refused unless the deploy said that something is on its way.
  const needsAsync = !object3D && (isOnItsWay || ASYNC_ADD_TYPES.has(kind))
  if (object3D || needsAsync) return { ok: true, error: null, halvixId, object3D, needsAsync }
  return refused(`deploy produced no object for objType "${kind}".`, halvixId)
}

export async function addObjectFromDescriptorAsync(
  scene: Scene,
  descriptor: unknown,
  options: AddOptions = {},
): Promise<MutationResult> {
  const addition = prepareAddition(scene, descriptor, options)
  if ('ok' in addition) return addition
  const { record, halvixId, parent, kind } = addition
  const built = await deployJsonObjectAsync(parent, record, deployOptions(scene, options))
  // The object registered under the id goes before the one the deploy returned, as later lookups
  // by id will find the registered one.
  const object3D = getObjectByHalvixId(halvixId, scene) ?? built
  adopt(object3D)
  markChanged(halvixId, scene, options)
  if (object3D) return { ok: true, error: null, halvixId, object3D, needsAsync: false }
  // Only the wording depends on the kind: after the wait, a missing object is a failure for all of
  // them.
  const how = ASYNC_ADD_TYPES.has(kind) ? 'async deploy' : 'deploy'
  return refused(`${how} produced no object for objType "${kind}".`, halvixId)
}

/** Removes a live object with all below it, unless the run time needs it. */
export function removeObjectById(scene: Scene, id: unknown, options: RemoveOptions = {}): RemoveResult {
  if (!isScene(scene)) return refused(NOT_A_SCENE)
  const halvixId = String(id ?? '').trim()
  if (!halvixId) return refused('halvixId is required.')
  const object = getObjectByHalvixId(halvixId, scene)
  if (!object) return refused(`Object not found for halvixId "${halvixId}".`, halvixId)
  const record = attachedRecordOf(object)
  if (options.allowProtectedRemoval !== true && isProtected(halvixId, record, scene))
    return { ...refused('protected runtime object', halvixId), protected: true }

  // The subtree, the parent's id and the descriptor are read while the object still hangs in the
  // tree; once it is detached, the way to its parent is gone. The descriptors are copies, so later
  // changes to the live records don't reach the result.
  const removedSubtree = options.captureSubtree === true ? recordsBelow(object, halvixId) : undefined
  const removedParentHalvixId = parentIdOf(object)
  const removedDescriptor = record ? jsonCopy(record) : null
  // Has to come before the object is detached, because the parent's record is found through
  // object.parent.
  abandon(object)
  // An object that is only detached gets no announcement: neither the host's callback nor
  // forgetObjectEvents runs for it.
  if (options.detachOnly === true || options.disposeResources === false) detachAndUnregister(object)
  else {
    // Announced before disposal, so the callback runs while the object is still whole.
    if (record) announceRemoval(record, scene, options)
    disposeObjectTree(object)
  }
  markChanged(halvixId, scene, options)
  return {
    ...{ ok: true, error: null, halvixId, object3D: null, removedDescriptor, removedParentHalvixId },
    ...(removedSubtree && { removedSubtree }),
  }
}

const refused = (error: string, halvixId = ''): MutationResult => ({
  ok: false,
  error,
  halvixId,
  object3D: null,
  needsAsync: false,
})

/**
 * Gives a refusal or the parts that both ways of adding need. All checks come before the deploy,
 * so a refused record leaves the scene untouched.
 */
function prepareAddition(scene: Scene, descriptor: unknown, options: AddOptions) {
  if (!isScene(scene)) return refused(NOT_A_SCENE)
  if (!isRecord(descriptor)) return refused('descriptor must be a non-array object.')
  const kind = kindOf(descriptor)
  if (!kind) return refused('descriptor.objType is required.')
  const parent = resolveParent(scene, options.parent)
  if (typeof parent === 'string') return refused(parent)
  // The copy keeps a newly given id, and whatever the deploy writes to the record, out of the
  // caller's descriptor.
  const record = ensureHalvixId(jsonCopy(descriptor))
  const halvixId = idOf(record)
  if (getObjectByHalvixId(halvixId, scene)) return refused(`duplicate halvixId "${halvixId}".`)
  return { record, halvixId, parent, kind }
}

/** Or what is wrong with it. */
function resolveParent(scene: Scene, parent: unknown): Object3D | string {
  if (parent == null) return scene
  if (isObject3D(parent)) return parent
  if (typeof parent !== 'string') return 'parent must be a scene, an object or the halvixId of a parent.'
  // A blank id is refused rather than taken for the scene's root, which only null or undefined
  // stand for.
  if (!trimmed(parent)) return 'parent halvixId is empty.'
  return getObjectByHalvixId(parent, scene) ?? `Parent not found for halvixId "${trimmed(parent)}".`
}

/**
 * The caller's context is spread last, so a scene named in it replaces the one given here.
 */
const deployOptions = (scene: Scene, { context, ...options }: AddOptions): ObjectOptions => ({
  ...options,
  context: { scene, ...context },
})

function markChanged(halvixId: string, scene: Scene, { markBindingDirty }: AddOptions) {
  if (markBindingDirty !== false) markRecordJsonDirty(halvixId, scene)
  completeContext(scene).view?.invalidate?.()
}

function isProtected(halvixId: string, record: ObjectRecord | undefined, scene: Scene) {
  // A record is protected by its kind, by a tag in the bucket index or by its own classification;
  // one of them is enough.
  const tags = completeContext(scene).bucketIndex.getSystemBucketTagsForHalvixId(halvixId)
  return (
    PROTECTED_OBJECT_TYPES.has(kindOf(record)) ||
    [...tags, ...classifyObjectRecord(record)].some(tag => PROTECTED_BUCKETS.has(tag))
  )
}

/** The host hears of it first, then the object's own events; neither can hold it up. */
function announceRemoval(record: ObjectRecord, scene: Scene, options: RemoveOptions) {
  // A config from the options comes first. Without it, one is made only for a record that listens
  // to object.dispose; otherwise there is no callback to run, but the events are still forgotten
  // below.
  const lifecycle =
    resolveObjectLifecycle(options) ??
    (listensTo(record, 'object.dispose') ? createObjectLifecycleConfig(options) : null)
  const target = buildObjectEventTarget(record, undefined, scene)
  attempt(
    () => lifecycle?.callbacks.onObjectBeforeRemove?.(target),
    error => sceneLogger.warn('[objectLifecycle] onObjectBeforeRemove failed:', idOf(record), error),
  )
  forgetObjectEvents(target, scene)
}

/** A parent's record lists its children, or it would be built anew without them. */
function adopt(object: Object3D | null | undefined) {
  // The record itself is listed, not a copy, so later changes to the child also show in its
  // parent's record. Objects directly under the scene are left out, as are those whose parent has
  // no record.
  const record = object && attachedRecordOf(object)
  const parentRecord = object?.parent && attachedRecordOf(object.parent)
  if (record && parentRecord && !isScene(object.parent))
    parentRecord.subScene = [...recordsOf(parentRecord.subScene), record]
}

/**
 * The children are compared by id, and the parent gets a new list instead of having its old one
 * changed.
 */
function abandon({ parent, userData }: Object3D) {
  const parentRecord = parent && attachedRecordOf(parent)
  if (Array.isArray(parentRecord?.subScene))
    parentRecord.subScene = parentRecord.subScene.filter(child => idOf(child) !== idOf(userData.objJson))
}

const parentIdOf = ({ parent }: Object3D) => idOf(parent && attachedRecordOf(parent))

function recordsBelow(root: Object3D, rootId: string) {
  const removed: RemovedObject[] = []
  // The walk starts with the root itself, which is left out by its id, and meets parents before
  // their children. Objects without a record or an id add no entry, but the walk still goes on
  // below them.
  root.traverse(object => {
    const record = attachedRecordOf(object)
    if (!record || !idOf(record) || idOf(record) === rootId) return
    removed.push({
      halvixId: idOf(record),
      descriptor: jsonCopy(record),
      removedParentHalvixId: parentIdOf(object),
    })
  })
  return removed
}
