/*
 * Reads the events written in an object's record and adds bindings for those that can run. Entries
 * with a problem are logged and passed over, as are events that the object's type does not allow.
 * The script source is resolved next, then the binding goes into the store of the scope, and the
 * manager, if there is one, is told so that it can listen.
 */
import { isRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { actionsOf, writtenEventEntries } from '#renderer/scene-engine/document/event-entries'
import { attachedRecordOf } from '#renderer/scene-engine/scope/attached-record'
import type { Scope } from '#renderer/scene-engine/scope/runtime-context'
import type { EventListenerManager } from '#renderer/scene-engine/complete/services/event-manager-slot'
import type { Object3D } from 'three'
import { addBinding, describeEventTarget } from './event-bindings.ts'
import { isEventAllowedForObjType } from './event-capabilities.ts'
import { resolveEventScriptSource } from './script-sources.ts'

export type BindContext = { manager?: EventListenerManager | null; sceneToken?: string; runtimeScope?: Scope }

/** Turns the `events` of an object's record into bindings, and gives their ids. */
export async function bindEventsFromRecord(object: Object3D, context: BindContext = {}) {
  const target = describeEventTarget(object)
  const events = attachedRecordOf(object)?.events
  if (!target || !isRecord(events)) return []
  const runtimeScope = context.runtimeScope ?? object
  const { halvixId, objType, domainKey, executorKind } = target
  const ids: string[] = []
  const entries = writtenEventEntries(events)
  for (const { eventName, problem } of entries)
    if (problem)
      sceneLogger.warn('[eventMechanism] rejected events config', {
        reason: `[${halvixId}] ${eventName}: ${problem}`,
      })
  for (const { eventName, entry, problem } of entries) {
    if (problem || !isRecord(entry)) continue
    if (!isEventAllowedForObjType(objType, eventName)) {
      sceneLogger.warn('[eventMechanism] bindEventsFromRecord skipped: event not allowed for objType', {
        halvixId,
        objType,
        eventName,
      })
      continue
    }
    const actions = actionsOf(entry)
    // Awaited one entry at a time, so bindings are made in the order of the entries. Other code
    // can run during the wait.
    const scriptSource = await resolveEventScriptSource(entry, { halvixId, eventName, runtimeScope })
    // An entry with neither actions nor a script gets no binding, so it doesn't make the manager
    // listen.
    if (!scriptSource && actions.length === 0) continue
    if (executorKind === 'domain')
      sceneLogger.info(
        '[eventMechanism] domain object has json event payload; domain executeBoundEvent runs before actions/script (§3.1.8)',
        { halvixId, domainKey, eventName },
      )
    const payload = { actions, scriptSource, scriptText: scriptSource?.source ?? '', eventConfig: entry }
    const binding = addBinding(
      { ...target, eventName, source: 'json', payload, sceneToken: context.sceneToken },
      runtimeScope,
    )
    // A refused binding must not be counted, or the manager would listen for an event with nothing
    // to run.
    if (!binding) continue
    context.manager?.notifyBindingAdded(eventName)
    ids.push(binding.id)
  }
  return ids
}
