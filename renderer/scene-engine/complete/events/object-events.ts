// "object.ready" and "object.dispose": what an object's own record wants to hear of its coming and going.
import type { JsonRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { listOf, recordOf } from '#renderer/scene-engine/basics/values'
import {
  buildObjectEventTarget,
  isLifecycleRecord,
  readyEvents,
  type ObjectEventTarget,
  type ObjectLifecycleConfig,
} from '#renderer/scene-engine/deploy/object-lifecycle'
import { listensTo } from '#renderer/scene-engine/document/event-entries'
import { idOf } from '#renderer/scene-engine/document/identities'
import type { ObjectRecord, SceneDocument } from '#renderer/scene-engine/document/scene-document'
import { flattenRecords } from '#renderer/scene-engine/document/sub-scenes'
import { attachedRecordOf } from '#renderer/scene-engine/scope/attached-record'
import { getObjectByHalvixId } from '#renderer/scene-engine/scope/live-objects'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { Scope } from '#renderer/scene-engine/scope/runtime-context'
import {
  getActiveEventListenerManager,
  getActiveEventSceneToken,
} from '#renderer/scene-engine/complete/services/event-manager-slot'
import { bindEventsFromRecord } from './bind-events.ts'
import { getBindings, getHalvixIdsWithBindingsForEvent } from './event-bindings.ts'

type Replay = {
  objectList?: unknown
  sceneJsonRoot?: SceneDocument | null
  objectLifecycle?: ObjectLifecycleConfig | null
}

/** Tells every object of a loaded scene that listens, parents before their children. */
export async function replayObjectReady(
  { objectList, sceneJsonRoot, objectLifecycle }: Replay,
  scope?: Scope,
) {
  // Asked first, so that a scene in which nothing listens is spared the walk over its records.
  const listening = new Set(getHalvixIdsWithBindingsForEvent('object.ready', scope))
  // Only an explicit false keeps the replay quiet; a missing config lets it run.
  if (listening.size === 0 || objectLifecycle?.elmDispatchEnabled === false) return
  const { objectList: ownList, worldInfo } = recordOf(sceneJsonRoot)
  // The first value that is an array wins, even an empty one, so an empty `objectList` hides the
  // lists in the document.
  const records = [objectList, ownList, recordOf(worldInfo).objectList].find(Array.isArray)
  // One after the other on purpose: a parent's listeners have finished before its child is told. A
  // listener that fails ends the replay for the records after it. Records without a live object
  // are passed over.
  for (const record of flattenRecords(listOf(records)).filter(isLifecycleRecord))
    if (listening.has(idOf(record)) && getObjectByHalvixId(idOf(record), scope))
      await dispatchObjectReady(record, 'replay', scope)
}

/** For a record added to a running scene, whose events are not bound yet. */
export const dynamicReadyEvent: (typeof readyEvents)[number] = {
  isAwaited: (record, { elmDispatchEnabled }, scope) =>
    elmDispatchEnabled && listensTo(record, 'object.ready') && getActiveEventListenerManager(scope) !== null,
  async dispatch(record, scope) {
    const manager = getActiveEventListenerManager(scope)
    const object = getObjectByHalvixId(idOf(record), scope)
    // Bound only when nothing is there yet, because the store keeps duplicates and the object
    // would hear each event twice. The active token makes the new bindings part of the scene's
    // pass, so they go when that pass is released.
    if (manager && object && getBindings(idOf(record), 'object.ready', scope).length === 0)
      await bindEventsFromRecord(object, {
        manager,
        sceneToken: getActiveEventSceneToken(scope),
        runtimeScope: scope,
      })
    await dispatchObjectReady(record, 'dynamic', scope)
  },
}

/** The last event of an object that is about to be disposed, after which nothing of it listens any more. */
export function forgetObjectEvents(target: ObjectEventTarget, scope: Scope) {
  const context = completeContext(scope)
  const manager = getActiveEventListenerManager(scope)
  const fields: JsonRecord = { ...target, object: target.object3D }
  // Sent while the bindings still exist. As nothing waits for it, the listeners must be found
  // during the call itself: the code below goes straight on to take them away.
  manager
    ?.dispatchPlatformEvent(target.halvixId, 'object.dispose', fields)
    .catch(error =>
      sceneLogger.warn('[objectLifecycle] object.dispose dispatch failed:', target.halvixId, error),
    )
  // Children go with their parent, so their bindings are taken as well, though only the target is
  // sent the event here.
  target.object3D?.traverse(object => {
    const id = idOf(attachedRecordOf(object))
    // One notice for each binding taken, not one for each object, so the manager's count for an
    // event falls by as much as it had risen.
    for (const { eventName } of context.eventBindingRegistry.takeBindingsOfObject(id))
      manager?.notifyBindingRemoved(eventName)
  })
}

async function dispatchObjectReady(record: ObjectRecord, source: 'replay' | 'dynamic', scope?: Scope) {
  // Both callers wait for this, so a failing listener reaches them, where a failed
  // `object.dispose` is merely logged. Without an active manager nothing is sent.
  const target = buildObjectEventTarget(record, source, scope)
  await getActiveEventListenerManager(scope)?.dispatchPlatformEvent(target.halvixId, 'object.ready', {
    ...target,
  })
}
