// One record at a time, into a scene that is already there.
import type { JsonRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { isPending } from '#renderer/scene-engine/basics/pending'
import { idOf } from '#renderer/scene-engine/document/identities'
import { kindOf } from '#renderer/scene-engine/document/record-kinds'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { normalizeSubSceneRecord, type SubScenePolicy } from '#renderer/scene-engine/document/sub-scenes'
import { bindRuntimeContext, isObject3D, isScene } from '#renderer/scene-engine/scope/context-binding'
import { getObjectByHalvixId } from '#renderer/scene-engine/scope/live-objects'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { Scope } from '#renderer/scene-engine/scope/runtime-context'
import { Group, type Object3D, type Scene } from 'three'
import type { DeployContext } from '#renderer/scene-engine/deploy/deploy-context'
import {
  deployObjectRecord,
  deployObjectRecordAsync,
  inLifecycle,
} from '#renderer/scene-engine/deploy/dispatch'
import {
  resolveLoadObjectLifecycle,
  type ObjectLifecycleOptions,
} from '#renderer/scene-engine/deploy/object-lifecycle'

type Target = Object3D | { scene: Scene }
export type ObjectOptions = ObjectLifecycleOptions & {
  mode?: string
  subSceneNormalizePolicy?: SubScenePolicy
  context?: JsonRecord
}

/** These arrive later, or wherever their domain puts them. */
const NEVER_DETACHED = new Set(['externalmodel', 'skinned', 'audio', 'domain'])

/** Gives the object, unless it arrives later or nothing was built. */
export const deployJsonObject = (target: Target, written: ObjectRecord, options?: ObjectOptions) =>
  startJsonObject(target, written, options).object

/** Also tells whether something is still on its way; if that fails, the log has it. */
export function startJsonObject(target: Target, written: ObjectRecord, options: ObjectOptions = {}) {
  // A bad target, mode or record throws here, before anything is built.
  const { root, record, context } = prepare(target, written, options)
  // The callback below runs within firstAddedTo, before it returns, so the flag is settled by the
  // time both values are handed out.
  let isOnItsWay = false
  const object = firstAddedTo(root, () => {
    const built = inLifecycle(record, context, () => deployObjectRecord(root, record, context))
    if (!isPending(built)) return
    isOnItsWay = true
    // The caller gets a flag and not the promise, so a failure has to be caught here or it would
    // be an unhandled rejection.
    built.catch(error => sceneLogger.warn('[deployObjectRecord] failed:', idOf(record), error))
  })
  return { object, isOnItsWay }
}

/**
 * Waits until the record is built. Unlike startJsonObject, it passes a failure on to the caller as
 * a rejection, and this includes the errors thrown by prepare. Where the builder gives something
 * other than an object, the result is looked up under the record's id, and is undefined if nothing
 * is found.
 */
export async function deployJsonObjectAsync(
  target: Target,
  written: ObjectRecord,
  options: ObjectOptions = {},
) {
  const { root, record, context } = prepare(target, written, options)
  const built = await inLifecycle(record, context, () => deployObjectRecordAsync(root, record, context), true)
  return isObject3D(built) ? built : (getObjectByHalvixId(idOf(record), context.runtimeContext) ?? undefined)
}

/** The record's object, in no scene yet. */
export function buildDetachedObject(record: ObjectRecord, scope?: Scope) {
  if (NEVER_DETACHED.has(kindOf(record))) return undefined
  // Builders need a parent, so an empty group serves as one, bound to the scope's context. The
  // object is taken out of it again before it is returned.
  const holder = new Group()
  const runtimeContext = bindRuntimeContext(holder, completeContext(scope))
  return firstAddedTo(holder, () =>
    deployObjectRecord(holder, record, { runtimeContext }),
  )?.removeFromParent()
}

/**
 * Finds a new object by its place and not by what the builder returns: with 3 children before, it
 * is children[3] afterwards. This needs a builder that appends and leaves the earlier children
 * alone. If nothing was added by the time build returns, the result is undefined.
 */
function firstAddedTo(parent: Object3D, build: () => unknown) {
  const before = parent.children.length
  build()
  return parent.children[before]
}

function prepare(target: Target, written: ObjectRecord, options: ObjectOptions) {
  // A missing or empty mode passes as 'record'.
  if (options.mode && options.mode !== 'record')
    throw codedError('E_OBJECT_MODE_MISMATCH', 'objectLoadHandler only supports record mode')
  if (!kindOf(written)) throw codedError('E_OBJECT_RECORD_INVALID', 'expected object record with objType')
  const { subSceneNormalizePolicy } = options
  // From here on the normalized record counts, for the lifecycle as well as for the building.
  const { record } = normalizeSubSceneRecord(written, { policy: subSceneNormalizePolicy })
  const root = isObject3D(target) ? target : target?.scene
  if (!isObject3D(root))
    throw new Error(
      'deployJsonObject: the target must be a scene, an object, or a runtime object containing a scene',
    )
  const runtimeContext = completeContext(root)
  // The order of the spreads matters. The caller's context may override the view, the scene and
  // the lifecycle settings, but runtimeContext comes last and cannot be replaced by it. The scene
  // is null when the target is an object inside one.
  const context: DeployContext = {
    ...runtimeContext.view,
    scene: isScene(root) ? root : null,
    objectLifecycle: resolveLoadObjectLifecycle(options, record),
    dynamicLifecycleDispatch: true,
    subSceneNormalizePolicy,
    ...options.context,
    runtimeContext,
  }
  return { root, record, context }
}

/**
 * The code stands in the message and also as a property, so that a caller can test it without
 * parsing text.
 */
const codedError = (code: string, problem: string) =>
  Object.assign(new Error(`${code}: ${problem}`), { code })
