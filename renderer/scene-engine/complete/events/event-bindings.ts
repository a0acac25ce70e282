/*
 * Keeps the bindings of a context and finds them by object, event, type, domain or scene token. A
 * map holds the bindings by id, and an index holds the ids under keys such as `eventName:click`;
 * the two must change together. The exported functions after the store reach it through a scope.
 * Other helpers describe an object as a target and sort bindings into the groups in which the
 * mechanism runs them.
 */
import { isRecord, type JsonRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { isFilledList, kindKey, recordOf, trimmed } from '#renderer/scene-engine/basics/values'
import { isCoreEventName } from '#renderer/scene-engine/document/event-entries'
import { idOf } from '#renderer/scene-engine/document/identities'
import { attachedRecordOf } from '#renderer/scene-engine/scope/attached-record'
import { createIdIndex } from '#renderer/scene-engine/scope/id-index'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { Scope } from '#renderer/scene-engine/scope/runtime-context'
import type { Object3D } from 'three'
import type { EventHandler } from './event-context.ts'

/**
 * Only tells the type checker of the slot that `storeOf` reads; it makes no store.
 */
declare module '#renderer/scene-engine/scope/runtime-context' {
  interface AddedSlots {
    eventBindingRegistry: ReturnType<typeof createEventBindingStore>
  }
}

/** What to run: actions, a script and a handler, each only where it is given. */
export type BindingPayload = JsonRecord & {
  actions?: JsonRecord[]
  scriptText?: string
  scriptSource?: { source?: string } | null
  handler?: EventHandler
  /** The event's entry in the record. */
  eventConfig?: JsonRecord
}

/** One reaction of one object to one event. */
export type EventBinding = {
  id: string
  halvixId: string
  eventName: string
  source: 'json' | 'runtime'
  objType: string
  domainKey: string
  executorKind: 'domain' | 'core'
  payload: BindingPayload | null
  /** Of the pass that made it, so that it can be taken back with the others. */
  sceneToken?: string
}
export type BindingInput = Partial<Omit<EventBinding, 'id'>>

export function createEventBindingStore() {
  const bindings = new Map<string, EventBinding>()
  const index = createIdIndex()
  // Goes on counting after a clear, so an id is not used twice within one store.
  let made = 0

  function addBinding(input: BindingInput) {
    const [halvixId, eventName] = [trimmed(input.halvixId), trimmed(input.eventName)]
    if (!halvixId || !isCoreEventName(eventName)) {
      sceneLogger.warn('[eventMechanism] addBinding rejected: invalid halvixId or eventName', {
        halvixId: input.halvixId,
        eventName: input.eventName,
      })
      return null
    }
    // Values are brought to one form here, because the index and the lookups compare exact
    // strings. Anything but 'json' counts as 'runtime', and anything but 'domain' as 'core'.
    const binding: EventBinding = {
      id: `eb-${++made}`,
      halvixId,
      eventName,
      source: input.source === 'json' ? 'json' : 'runtime',
      objType: kindKey(input.objType),
      domainKey: trimmed(input.domainKey),
      executorKind: input.executorKind === 'domain' ? 'domain' : 'core',
      payload: input.payload ?? null,
      ...(trimmed(input.sceneToken) && { sceneToken: trimmed(input.sceneToken) }),
    }
    bindings.set(binding.id, binding)
    index.replace(binding.id, keysOf(binding))
    return binding
  }

  // Leaves the manager's counts as they are. The caller has to pass the returned binding's event
  // name to `notifyBindingRemoved`, or the manager goes on listening.
  function removeBinding(id: unknown) {
    const binding = bindings.get(trimmed(id))
    if (!binding) return null
    bindings.delete(binding.id)
    index.forget(binding.id)
    return binding
  }

  // A blank value finds nothing, so a missing scene token can't sweep up the bindings made without
  // one. Ids that the map doesn't hold are dropped.
  const under = (key: string, value: unknown) =>
    trimmed(value) ? index.idsUnder(`${key}:${trimmed(value)}`).flatMap(id => bindings.get(id) ?? []) : []
  const removeAll = (found: EventBinding[]) => found.filter(({ id }) => removeBinding(id))
  function clearAllEventBindings() {
    bindings.clear()
    index.clear()
  }

  return {
    addBinding,
    removeBinding,
    /** Event after event, in the order in which each was first bound. */
    getBindings(halvixId: unknown, eventName?: unknown) {
      const own = under('halvixId', halvixId)
      if (trimmed(eventName)) return own.filter(binding => binding.eventName === trimmed(eventName))
      // Bindings for click, keydown, click come back as click, click, keydown.
      return [...Map.groupBy(own, binding => binding.eventName).values()].flat()
    },
    // An object with two bindings for the event is listed once; otherwise a dispatch to all would
    // run both of them twice.
    getHalvixIdsWithBindingsForEvent: (eventName: unknown) => [
      ...new Set(under('eventName', eventName).map(({ halvixId }) => halvixId)),
    ],
    clearBindingsForHalvixId: (halvixId: unknown) => removeAll(under('halvixId', halvixId)).length,
    clearBindingsForScene: (sceneToken: unknown) => removeAll(under('sceneToken', sceneToken)).length,
    /** The same, for whoever must tell the manager what has gone. */
    takeBindingsOfScene: (sceneToken: unknown) => removeAll(under('sceneToken', sceneToken)),
    takeBindingsOfObject: (halvixId: unknown) => removeAll(under('halvixId', halvixId)),
    clearAllEventBindings,
    listBindingsByObjType: (objType: unknown) => under('objType', kindKey(objType)),
    listBindingsByDomainKey: (domainKey: unknown) => under('domainKey', domainKey),
    getEventBindingRegistrySnapshot() {
      const distinct = (key: 'eventName' | 'objType' | 'domainKey' | 'sceneToken') =>
        new Set([...bindings.values()].map(binding => binding[key]).filter(Boolean)).size
      return {
        bindingCount: bindings.size,
        eventNameCount: distinct('eventName'),
        objTypeIndexCount: distinct('objType'),
        domainKeyIndexCount: distinct('domainKey'),
        sceneTokenCount: distinct('sceneToken'),
      }
    },
    dispose: clearAllEventBindings,
  }
}

const storeOf = (scope?: Scope) => completeContext(scope).eventBindingRegistry

export const addBinding = (input: BindingInput, scope?: Scope) => storeOf(scope).addBinding(input)
export const removeBinding = (id: unknown, scope?: Scope) => storeOf(scope).removeBinding(id)
export const getBindings = (halvixId: unknown, eventName?: unknown, scope?: Scope) =>
  storeOf(scope).getBindings(halvixId, eventName)
export const getHalvixIdsWithBindingsForEvent = (eventName: unknown, scope?: Scope) =>
  storeOf(scope).getHalvixIdsWithBindingsForEvent(eventName)
export const clearBindingsForScene = (sceneToken: unknown, scope?: Scope) =>
  storeOf(scope).clearBindingsForScene(sceneToken)

/** An object as a target of events; null for one without an id. */
export function describeEventTarget(object: Object3D | null, given?: unknown) {
  // A record handed in wins over the one attached to the object, so it serves even where the
  // object is null.
  const record = isRecord(given) ? given : object && attachedRecordOf(object)
  if (!record || !idOf(record)) return null
  const objType = kindKey(record.objType || record.type)
  const domainKey = trimmed(record.domain)
  // The type alone is not enough: a domain object without a key names no domain to call, and is
  // run as core.
  const executorKind: EventBinding['executorKind'] = objType === 'domain' && domainKey ? 'domain' : 'core'
  return { halvixId: idOf(record), objType, domainKey, executorKind }
}

/** In the order in which they run. A binding with actions and a script, or a handler, stands in two groups. */
export function partitionEventBindings(bindings: EventBinding[]) {
  const groups = {
    domainBindings: [] as EventBinding[],
    actionBindings: [] as EventBinding[],
    scriptBindings: [] as EventBinding[],
    handlerBindings: [] as EventBinding[],
  }
  for (const binding of bindings) {
    const hasActions = isFilledList(binding.payload?.actions)
    const hasScript = getBindingScriptText(binding) !== null
    // A domain binding goes to its domain only when it has neither actions nor a script. With
    // either, it is sorted like a core one.
    if (binding.executorKind === 'domain' && !hasActions && !hasScript) {
      groups.domainBindings.push(binding)
      continue
    }
    if (hasActions) groups.actionBindings.push(binding)
    // With both a script and a handler it stands among the scripts and not the handlers, and the
    // core executor then runs the handler in place of the script. A core binding with nothing to
    // run lands there too, so that the executor can log it.
    if (hasScript) groups.scriptBindings.push(binding)
    else if (typeof binding.payload?.handler === 'function') groups.handlerBindings.push(binding)
    else if (!hasActions) groups.scriptBindings.push(binding)
  }
  return groups
}

export function getBindingScriptText({ payload }: EventBinding) {
  // The binding's own text comes first; an empty one falls through to the source, and two empty
  // ones give null.
  const texts = [payload?.scriptText, recordOf(payload?.scriptSource).source]
  return texts.find((text): text is string => typeof text === 'string' && text !== '') ?? null
}

/**
 * Blank fields get no key. A box `a` bound to click without a domain or token gives `halvixId:a`,
 * `eventName:click` and `objType:box`.
 */
const keysOf = ({ halvixId, eventName, objType, domainKey, sceneToken }: EventBinding) =>
  Object.entries({ halvixId, eventName, objType, domainKey, sceneToken })
    .filter(([, value]) => value)
    .map(([key, value]) => `${key}:${value}`)
