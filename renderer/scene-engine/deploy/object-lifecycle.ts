/*
 * Lets a host follow the deploy of each object. A config is taken from the options or created from
 * their callbacks, and for a load also when the document asks for it or one of its records listens
 * to its own events. `withObjectLifecycle` then wraps a single deploy: before-create first, then
 * the build, then either deployed and the ready events, or failed. A callback's failure is logged,
 * whereas a failure of the build is reported to the host and thrown on.
 */
import { isRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { attempt, isPending } from '#renderer/scene-engine/basics/pending'
import { recordOf } from '#renderer/scene-engine/basics/values'
import { listensTo } from '#renderer/scene-engine/document/event-entries'
import { listFriendlyListSpecs, readFriendlyList } from '#renderer/scene-engine/document/friendly-lists'
import { idOf } from '#renderer/scene-engine/document/identities'
import { isRuntimeRecord, kindOf } from '#renderer/scene-engine/document/record-kinds'
import type { ObjectRecord, SceneDocument } from '#renderer/scene-engine/document/scene-document'
import { flattenRecords } from '#renderer/scene-engine/document/sub-scenes'
import { getObjectByHalvixId } from '#renderer/scene-engine/scope/live-objects'
import type { Scope } from '#renderer/scene-engine/scope/runtime-context'
import type { Object3D } from 'three'

/**
 * What a callback receives. The object is null when none is found under the id, as is usual before
 * creation; `error` is filled for a failed deploy.
 */
export type ObjectEventTarget = {
  halvixId: string
  record: ObjectRecord
  object3D: Object3D | null
  objType: string
  source?: 'replay' | 'dynamic'
  error?: unknown
}

const CALLBACKS = [
  'onObjectBeforeCreate',
  'onObjectDeployed',
  'onObjectBeforeRemove',
  'onObjectDeployFailed',
] as const
type CallbackName = (typeof CALLBACKS)[number]
type Callback = (target: ObjectEventTarget) => unknown

/** How a host follows each object of a scene. */
export type ObjectLifecycleConfig = {
  /**
   * Each name is present, with null where the host gave no function, so callers need not check for
   * missing keys.
   */
  callbacks: Record<CallbackName, Callback | null>
  elmDispatchEnabled: boolean
  sceneJsonRoot: SceneDocument | null
  assetLibrary: unknown
}

export type ObjectLifecycleOptions = Partial<Record<CallbackName, Callback>> & {
  objectLifecycle?: ObjectLifecycleConfig | null
  _objectLifecycle?: ObjectLifecycleConfig | null
  enableObjectLifecycle?: boolean
  bindSceneEvents?: boolean
  sceneConfig?: SceneDocument
  sceneJsonRoot?: SceneDocument
  jsonData?: SceneDocument
  assetLibrary?: unknown
}

export function createObjectLifecycleConfig(options: ObjectLifecycleOptions = {}): ObjectLifecycleConfig {
  // `sceneJsonRoot` goes before `jsonData`. The asset library is taken from the options first and
  // then from these two in the same order.
  const { sceneJsonRoot, jsonData, assetLibrary } = options
  const callbacks = CALLBACKS.map(name => [name, typeof options[name] === 'function' ? options[name] : null])
  return {
    callbacks: Object.fromEntries(callbacks),
    elmDispatchEnabled: options.bindSceneEvents !== false,
    sceneJsonRoot: sceneJsonRoot ?? jsonData ?? null,
    assetLibrary: assetLibrary ?? sceneJsonRoot?.assetLibrary ?? jsonData?.assetLibrary ?? null,
  }
}

export function resolveObjectLifecycle(options: ObjectLifecycleOptions = {}) {
  const hasCallbacks = CALLBACKS.some(name => typeof options[name] === 'function')
  // A finished config wins outright, and callbacks given beside it are not merged in. Without a
  // config or callbacks the result is null, which makes `withObjectLifecycle` run the bare deploy.
  return (
    options.objectLifecycle ??
    options._objectLifecycle ??
    (hasCallbacks ? createObjectLifecycleConfig(options) : null)
  )
}

/** Also on where the options or the document switch it on, or a record listens to its own coming and going. */
export function resolveLoadObjectLifecycle(options: ObjectLifecycleOptions, payload: unknown) {
  const { sceneConfig, worldInfo } = recordOf(payload)
  // The first block that has an `interaction` supplies it whole; the blocks are not merged. An
  // `interaction` in the options therefore hides the one in the document.
  const interaction = [options.sceneConfig, sceneConfig, worldInfo]
    .map(block => recordOf(block).interaction)
    .find(Boolean)
  // An explicit `false` in the options overrides the document's switch. It doesn't overrule
  // callbacks, a given config or a record that listens to its own events, which are looked at
  // separately below.
  const enabled = options.enableObjectLifecycle ?? recordOf(interaction).enableObjectLifecycle === true
  return (
    resolveObjectLifecycle(options) ??
    (enabled || needsObjectLifecycle(payload) ? createObjectLifecycleConfig(options) : null)
  )
}

function needsObjectLifecycle(payload: unknown) {
  if (!isRecord(payload)) return false
  const lists = listFriendlyListSpecs(payload).map(spec => readFriendlyList(payload, spec))
  // A payload with an `objType` is a record itself, so it is searched along with the lists it
  // holds.
  if (typeof payload.objType === 'string') lists.push([payload])
  return lists.some(list =>
    flattenRecords(list).some(record => listensTo(record, 'object.ready', 'object.dispose')),
  )
}

/**
 * An id is required because the object is looked up by it when the callbacks are told.
 */
export const isLifecycleRecord = (record: unknown) =>
  idOf(record) !== '' && !isRuntimeRecord(record) && !['', 'pass', 'default'].includes(kindOf(record))

export function buildObjectEventTarget(
  record: ObjectRecord,
  source?: ObjectEventTarget['source'],
  scope?: Scope,
): ObjectEventTarget {
  const halvixId = idOf(record)
  // Looked up anew for each callback: the same record can give null before the build and the
  // finished object after it.
  const object3D = getObjectByHalvixId(halvixId, scope)
  return { halvixId, record, object3D, objType: kindOf(record), ...(source && { source }) }
}

/** Tells a record that is added to a running scene that its object is there. The events' own row. */
type ReadyEvent = {
  isAwaited(record: ObjectRecord, config: ObjectLifecycleConfig, scope: Scope): boolean
  dispatch(record: ObjectRecord, scope: Scope): Promise<void>
}
/**
 * Starts empty, and as long as it stays so no ready event is dispatched and the callbacks alone
 * decide whether a deploy is wrapped.
 */
export const readyEvents: ReadyEvent[] = []

type LifecycleSettings = {
  /** The result is pending until every callback has ended. */
  awaitSideEffects?: boolean
  /** The scene is already running. */
  dynamicReadyElm?: boolean
  scope: Scope
}

/** Runs one record's deploy between the host's callbacks, which can't make it fail. */
export function withObjectLifecycle(
  record: ObjectRecord,
  config: ObjectLifecycleConfig | null | undefined,
  deploy: () => unknown,
  { awaitSideEffects = false, dynamicReadyElm = false, scope }: LifecycleSettings,
) {
  if (!config || !isLifecycleRecord(record)) return deploy()
  const { onObjectBeforeCreate, onObjectDeployed, onObjectDeployFailed } = config.callbacks
  // Chosen before the build starts, and only for a running scene; during a load the list is empty.
  const ready = readyEvents.filter(event => dynamicReadyElm && event.isAwaited(record, config, scope))
  // With nobody to tell, the deploy's own result goes back untouched. `onObjectBeforeRemove` is
  // left out of the test because nothing in this function calls it.
  if (!(onObjectBeforeCreate || onObjectDeployed || onObjectDeployFailed) && ready.length === 0)
    return deploy()

  // The target is built inside the attempt, so an error while looking up the object is logged like
  // one from the callback. Rejected promises are logged too, and the deploy goes on.
  const call = (callback: Callback | null, complaint: [string, ...string[]], fields = {}) =>
    attempt(
      () => callback?.({ ...buildObjectEventTarget(record, undefined, scope), ...fields }),
      error => sceneLogger.warn(...complaint, idOf(record), error),
    )
  const beforeCreate = () => call(onObjectBeforeCreate, ['[objectLifecycle] onObjectBeforeCreate failed:'])
  const failed = (error: unknown) =>
    call(onObjectDeployFailed, ['[objectLifecycle] onObjectDeployFailed hook failed:'], { error })
  return awaitSideEffects ? awaited() : immediate()

  async function awaited() {
    // The build doesn't begin until the host's callback has ended, which is the main difference
    // from `immediate`.
    await beforeCreate()
    try {
      const result = await deploy()
      await call(onObjectDeployed, ['[objectLifecycle] host hook failed:', 'object.ready'])
      for (const event of ready) await event.dispatch(record, scope)
      return result
    } catch (error) {
      await failed(error)
      // Thrown on after the host has been told, so that the caller still learns of the failure.
      throw error
    }
  }

  // Starts the callbacks without waiting for them. A build that finishes at once gives its plain
  // result, so callers that need the object straight away can use it.
  function immediate() {
    const succeed = (result: unknown) => {
      call(onObjectDeployed, ['[objectLifecycle] onObjectDeployed failed:'])
      for (const event of ready)
        attempt(
          () => event.dispatch(record, scope),
          error =>
            sceneLogger.warn('[objectLifecycle] dynamic object.ready dispatch failed:', idOf(record), error),
        )
      return result
    }
    const fail = (error: unknown) => {
      failed(error)
      throw error
    }
    beforeCreate()
    try {
      const result = deploy()
      // A pending build reports success or failure when it settles. Passing both handlers to one
      // `then` means that `fail` answers for the build alone, not for anything thrown in
      // `succeed`.
      return isPending(result) ? result.then(succeed, fail) : succeed(result)
    } catch (error) {
      return fail(error)
    }
  }
}
