/*
 * Sends a record to its builder and then deploys its children into the result. The entry points
 * for a load, for a record added later and for an awaited one share `dispatch`, and differ in the
 * manner in which they treat children. A step may give a value or a promise, and `after` chains
 * both, so what can finish at once does. Groups take a path of their own that ignores the manner,
 * and a disposed runtime context stops further building.
 */
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { after, allAtOnce, inTurn } from '#renderer/scene-engine/basics/pending'
import { isFilledList, recordsOf } from '#renderer/scene-engine/basics/values'
import { createGroupObject } from '#renderer/scene-engine/builders/groups'
import { createBoxObject } from '#renderer/scene-engine/builders/solids'
import { idOf } from '#renderer/scene-engine/document/identities'
import {
  isModelRecord,
  isNativeRecord,
  isRuntimeRecord,
  kindOf,
} from '#renderer/scene-engine/document/record-kinds'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { interceptGroupChild } from '#renderer/scene-engine/domains/deployers'
import { isObject3D } from '#renderer/scene-engine/scope/context-binding'
import { getObjectByHalvixId } from '#renderer/scene-engine/scope/live-objects'
import type { Object3D } from 'three'
import type { DeployContext } from './deploy-context.ts'
import { withObjectLifecycle } from './object-lifecycle.ts'
import { buildRecord } from './record-builders.ts'

type Deploy = (parent: Object3D, record: ObjectRecord, context: DeployContext) => unknown

/** What differs between the dispatch of a load and that of a record added later. */
type Manner = { deployChild: Deploy; eachChild: typeof allAtOnce | typeof inTurn }

/** 2 for ordinary objects, then 3 for models, then 4 for domains; 0 builds nothing. */
export function recordDeployPhase(record: ObjectRecord) {
  const kind = kindOf(record)
  if (!kind || isRuntimeRecord(record)) return 0
  return kind === 'externalmodel' ? 3 : kind === 'domain' ? 4 : 2
}

/** One record of a load. */
export const deployCanonicalRecord: Deploy = (parent, record, context) =>
  inLifecycle(record, context, () => dispatch(parent, record, context, IN_A_LOAD), true)

/** One record and its children. The result is pending where something arrives later. */
export const deployObjectRecord: Deploy = (parent, record, context) =>
  recordDeployPhase(record) > 0 && dispatch(parent, record, context, ADDED)

/**
 * Gives false for a record of phase 0. The text flag is set on a copy, so the caller's context
 * stays unchanged.
 */
export async function deployObjectRecordAsync(
  parent: Object3D,
  record: ObjectRecord,
  context: DeployContext,
) {
  return (
    recordDeployPhase(record) > 0 && dispatch(parent, record, { ...context, awaitTextDeploy: true }, AWAITED)
  )
}

export function inLifecycle(
  record: ObjectRecord,
  context: DeployContext,
  deploy: () => unknown,
  awaited = false,
) {
  return withObjectLifecycle(record, context.objectLifecycle, deploy, {
    awaitSideEffects: awaited,
    dynamicReadyElm: context.dynamicLifecycleDispatch === true,
    scope: context.runtimeContext,
  })
}

const IN_A_LOAD: Manner = {
  eachChild: allAtOnce,
  // During a load, a child that builds nothing leaves nothing behind. The two manners below put a
  // box there instead.
  deployChild: (parent, child, context) =>
    inLifecycle(child, context, () => dispatch(parent, child, context, IN_A_LOAD)),
}
const ADDED: Manner = { eachChild: allAtOnce, deployChild: deployChildOrBox }
const AWAITED: Manner = {
  eachChild: inTurn,
  // Here a child's callbacks are awaited too, and `inTurn` holds back the next child until they
  // have ended.
  deployChild: (parent, child, context) => deployChildOrBox(parent, child, context, true),
}

function dispatch(parent: Object3D, record: ObjectRecord, context: DeployContext, manner: Manner): unknown {
  // The truthy answer says that the record was taken. Otherwise `deployChildOrBox` would add a box
  // to a scene that is gone.
  if (context.runtimeContext.disposed) return true
  if (kindOf(record) === 'group' && !isNativeRecord(record)) return deployGroup(parent, record, context)
  const built = buildRecord(record, parent, context)
  if (!isFilledList(record.subScene)) return built
  // Children wait for the object they belong to. With children the answer is truthy even if the
  // builder gave nothing, so such a record counts as taken.
  return after(built, object =>
    after(attachSubScene(parent, object, record, context, manner), () => object || true),
  )
}

function deployGroup(parent: Object3D, record: ObjectRecord, context: DeployContext): unknown {
  // The group is created before its children because they need it as their parent, but it is
  // handed out only when they are done.
  const group = createGroupObject(record, parent)
  return after(deployGroupChildren(group, record, context), () => group)
}

function deployGroupChildren(group: Object3D, record: ObjectRecord, context: DeployContext) {
  return allAtOnce(recordsOf(record.subScene), child => {
    // Inside a group, a child with children of its own is itself deployed as a group, whatever its
    // kind, unless it is a model.
    if (isFilledList(child.subScene) && !isModelRecord(child))
      return inLifecycle(child, context, () => deployGroup(group, child, context))
    // The domains get the first say; a falsy answer from them passes the child on to the ordinary
    // path.
    return interceptGroupChild(group, child, context) || deployChildOrBox(group, child, context)
  })
}

/** A child that builds nothing, and has nothing on its way, shows as a box. */
function deployChildOrBox(parent: Object3D, child: ObjectRecord, context: DeployContext, awaited = false) {
  const deploy = () => {
    // A builder may add an object without returning it, so the parent's children are counted as
    // well. A promise is truthy and gets no box, while an unknown kind that returns nothing and
    // adds nothing does. Text and info panels may stay empty.
    const before = parent.children.length
    const built = deployObjectRecord(parent, child, context)
    if (built || parent.children.length > before || ['text', 'infopanel'].includes(kindOf(child)))
      return built
    return createBoxObject(child, parent)
  }
  return inLifecycle(child, context, deploy, awaited)
}

function attachSubScene(
  root: Object3D,
  built: unknown,
  record: ObjectRecord,
  context: DeployContext,
  manner: Manner,
) {
  // Asked again because the scene may have been disposed while the parent object was loading.
  if (context.runtimeContext.disposed) return undefined
  // A builder may answer with a mere `true`; then the object is looked up by the record's id. If
  // that fails too, the children go to the deploy root with a warning, or the strict policy
  // throws.
  const parent = isObject3D(built) ? built : getObjectByHalvixId(idOf(record), context.runtimeContext)
  if (!parent) {
    const problem = `subScene parent object not found for halvixId "${idOf(record)}" — attaching children to deploy root`
    if (context.subSceneNormalizePolicy === 'strict') throw new Error(problem)
    if (context.onWarning) context.onWarning(problem)
    else sceneLogger.warn(`[subScene] ${problem}`)
  }
  return manner.eachChild(recordsOf(record.subScene), child =>
    manner.deployChild(parent ?? root, child, context),
  )
}
