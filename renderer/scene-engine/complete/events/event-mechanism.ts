/*
 * Listens to the page while some binding or global listener needs an event, and carries what comes
 * in to the objects bound to it. Bindings are counted by event name, and the count decides when a
 * page listener is attached or removed. The host can match an incoming event to an object. On
 * dispatch the bindings are gathered first, global listeners are told, and then the bindings run
 * object by object. After `dispose` the manager takes no new events or listeners.
 */
import type { JsonRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { runSteps, type Steps } from '#renderer/scene-engine/basics/pending'
import { trimmed } from '#renderer/scene-engine/basics/values'
import { isCoreEventName } from '#renderer/scene-engine/document/event-entries'
import { idOf } from '#renderer/scene-engine/document/identities'
import { executeDomainBoundEvent } from '#renderer/scene-engine/complete/domains/domain-events'
import { attachedRecordOf } from '#renderer/scene-engine/scope/attached-record'
import { isObject3D } from '#renderer/scene-engine/scope/context-binding'
import { getObjectByHalvixId } from '#renderer/scene-engine/scope/live-objects'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { Scope } from '#renderer/scene-engine/scope/runtime-context'
import type {
  EventListenerManager,
  GlobalListener,
} from '#renderer/scene-engine/complete/services/event-manager-slot'
import type { Object3D } from 'three'
import { runBindingActions } from './actions.ts'
import { createCoreBindingExecutor } from './core-binding-executor.ts'
import {
  getBindings,
  getHalvixIdsWithBindingsForEvent,
  partitionEventBindings,
  type EventBinding,
} from './event-bindings.ts'
import type { EventContext, EventHandler } from './event-context.ts'
import type { EventHost } from './event-host.ts'

type MechanismOptions = {
  host?: EventHost | null
  coreBindingExecutor?: EventHandler
  runtimeScope?: Scope
  logPrefix?: string
}

/** The host watches these two together. */
const HOVER_EVENTS = ['pointerover', 'pointerout']

export function createEventMechanism(options: MechanismOptions = {}): EventListenerManager {
  const { coreBindingExecutor, runtimeScope, logPrefix = '[eventMechanism]' } = options
  const host = options.host ?? {}
  const counts = new Map<string, number>()
  const globalListeners = new Map<string, Set<GlobalListener>>()
  const removers = new Map<string, () => void>()
  let disposed = false

  const countOf = (eventName: unknown) => counts.get(trimmed(eventName)) ?? 0
  const accepts = (eventName: unknown) => !disposed && isCoreEventName(eventName)

  function count(eventName: string, change: number) {
    if (!accepts(eventName)) return
    // Held at zero, because one removal too many would otherwise cancel out the next binding
    // added, and its event would go unheard.
    counts.set(trimmed(eventName), Math.max(0, countOf(eventName) + change))
    updateListening(trimmed(eventName))
  }

  const manager: EventListenerManager = {
    notifyBindingAdded: eventName => count(eventName, 1),
    notifyBindingRemoved: eventName => count(eventName, -1),
    getActivationRefcount: countOf,
    registerGlobalListener(eventName, listener) {
      if (!accepts(eventName) || typeof listener !== 'function') return false
      const name = trimmed(eventName)
      globalListeners.set(name, (globalListeners.get(name) ?? new Set()).add(listener))
      updateListening(name)
      return true
    },
    unregisterGlobalListener(eventName, listener) {
      const name = trimmed(eventName)
      const listeners = globalListeners.get(name)
      if (!listeners) return false
      listeners.delete(listener)
      // An empty set must go, because `updateListening` takes a name in this map to mean that
      // someone listens.
      if (listeners.size === 0) globalListeners.delete(name)
      updateListening(name)
      return true
    },
    dispatchPlatformEvent,
    dispose() {
      if (disposed) return
      // Set before the removers run, so that a binding notice or a new listener arriving from one
      // of them is refused.
      disposed = true
      for (const remove of removers.values()) remove()
      for (const map of [removers, counts, globalListeners]) map.clear()
    },
  }
  return manager

  /** Listens to the page exactly while something needs the event. */
  function updateListening(eventName: string) {
    const isHover = HOVER_EVENTS.includes(eventName) && host.createPointerHoverListener !== undefined
    const names = isHover ? HOVER_EVENTS : [eventName]
    // With a host hover listener, both events share the key 'pointerover', so that listener is
    // made once and stays until neither is needed. A binding for pointerout alone starts it too.
    const key = names[0]!
    const isNeeded = names.some(name => countOf(name) > 0 || globalListeners.has(name))
    if (isNeeded && !removers.has(key)) {
      const remove = isHover ? host.createPointerHoverListener?.(manager) : listenTo(eventName)
      if (remove) removers.set(key, remove)
    }
    if (!isNeeded) {
      removers.get(key)?.()
      removers.delete(key)
    }
  }

  function listenTo(eventName: string) {
    // the engine's own events have a dot, and don't come from the page
    if (eventName.includes('.')) return undefined
    const page = host.document ?? globalThis.document
    // Hover without a host listener of its own goes to the canvas if there is one. Other events go
    // to the page, and to the canvas only where there is no page.
    const target = (HOVER_EVENTS.includes(eventName) ? host.canvas : null) ?? page ?? host.canvas
    const listener = (event: Event) => receive(eventName, event)
    target?.addEventListener(eventName, listener)
    return () => target?.removeEventListener(eventName, listener)
  }

  async function receive(eventName: string, event: Event) {
    // Only a plain false drops the event; a host without this method lets it through.
    if (host.isCanvasPickEvent?.(event) === false) return
    if (host.dispatchFromNativeEvent) return void host.dispatchFromNativeEvent(eventName, event)
    const isForAll = host.isForAll?.(event) === true
    // Null stands for everyone and an empty string for no object hit. The two must stay apart: a
    // click that picks nothing ends here, while an event for all goes on to the objects bound to
    // it.
    const halvixId = isForAll ? null : trimmed(await host.resolvePickHalvixId?.(eventName, event))
    if (halvixId !== '')
      await dispatchPlatformEvent(halvixId, eventName, { ...host.getDispatchContext?.(), nativeEvent: event })
  }

  async function dispatchPlatformEvent(halvixId: string | null, name: string, context: JsonRecord = {}) {
    if (disposed) return false
    if (!isCoreEventName(name)) {
      sceneLogger.warn(`${logPrefix} dispatch rejected: unknown platform event`, name)
      return false
    }
    const eventName = trimmed(name)
    const runtimeContext = completeContext(runtimeScope)
    const ids = halvixId === null ? getHalvixIdsWithBindingsForEvent(eventName, runtimeScope) : [halvixId]
    // All are taken now, and run without a wait of ours between them: this may be the scene's end.
    const runs = ids
      .map(id => ({ id: trimmed(id), bindings: getBindings(id, eventName, runtimeScope) }))
      .filter(({ bindings }) => bindings.length > 0)
      .map(({ id, bindings }) => ({
        bindings,
        context: { ...context, runtimeContext, object: resolveTarget(id, context), halvixId: id, eventName },
      }))
    await runSteps(tellAll())
    runtimeContext.view?.invalidate?.()
    // Global listeners don't count here: true means that at least one object had a binding.
    return runs.length > 0

    function* tellAll(): Steps<void> {
      // A copy, so that listeners can come and go while the walk goes on. They are told once per
      // dispatch, also when no object is bound.
      for (const listener of [...(globalListeners.get(eventName) ?? [])])
        yield listener({ ...context, eventName })
      for (const run of runs) yield* runBindings(run.bindings, run.context)
    }
  }

  // An object may no longer be live when its event runs, so the context is searched next: scene,
  // camera, controls, then the given object and its parents. If none carries the id, the given
  // object itself is the answer.
  function resolveTarget(id: string, context: EventContext): Object3D | null {
    const carriesId = (object: unknown): object is Object3D =>
      isObject3D(object) && idOf(attachedRecordOf(object)) === id
    const live = getObjectByHalvixId(id, runtimeScope)
    if (live) return live
    const listed: unknown[] = [context.scene, context.camera, context.controls]
    for (let object = context.object; object; object = object.parent) listed.push(object)
    return listed.find(carriesId) ?? context.object ?? null
  }

  function* runBindings(bindings: EventBinding[], context: EventContext): Steps<void> {
    const groups = partitionEventBindings(bindings)
    // This fallback is made without `enablePageScripts`, so page scripts run only where a
    // `coreBindingExecutor` that allows them was passed in.
    const execute = coreBindingExecutor ?? createCoreBindingExecutor({ sceneConfig: context.sceneConfig })
    for (const binding of groups.domainBindings) {
      const { domainKey, payload } = binding
      yield executeDomainBoundEvent({ ...context, binding, domainKey, payload })
    }
    // The actions of all the object's bindings come before its first script, whatever the order of
    // binding. An action that throws without `continueOnError` therefore also keeps those scripts,
    // and the objects after this one, from running.
    for (const binding of groups.actionBindings) yield* runBindingActions(binding, { ...context, binding })
    for (const binding of groups.scriptBindings) yield execute({ ...context, binding })
    for (const binding of groups.handlerBindings)
      yield (binding.payload?.handler ?? execute)({ ...context, binding })
  }
}
