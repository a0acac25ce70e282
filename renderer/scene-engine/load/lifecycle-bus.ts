/*
 * Carries the events of a load, its teardown and its frames to their handlers. Handlers are kept
 * in one table by event name, sorted by priority as they are added. Creating a bus registers the
 * hooks found in the load options, and later callers add theirs through `on`. Of the three ways to
 * emit, one awaits each handler, one warns about promises, and one is made for frames.
 */
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { isPending } from '#renderer/scene-engine/basics/pending'
import { finite } from '#renderer/scene-engine/basics/values'
import {
  buildFrameEventPayload,
  buildLoadEventPayload,
  FRAME_EVENTS,
  LOAD_EVENTS,
  type FrameEvent,
  type LoadEvent,
} from './lifecycle-events.ts'
import type { LoadOptions } from './load-options.ts'

/**
 * The type of a handler's event follows from the prefix of the event name.
 */
type EventOf<Name> = Name extends `frame:${string}` ? FrameEvent : LoadEvent
type Registration<Event> = { name?: string; priority?: number; handler: (event: Event) => unknown }

/** Through it the host, its plug-ins and the engine's own wirings take part in one load. */
export type LifecycleBus = {
  loadOptions: LoadOptions
  /** Handlers run by rising priority, 100 unless given. */
  on<Name extends string>(eventName: Name, registration: Registration<EventOf<Name>>): void
  has(eventName: string): boolean
  /** Waits for each handler in turn, until nobody needs to hear of it any more. */
  emit(eventName: string, event?: LoadEvent, isOver?: () => boolean): Promise<void>
  emitLoadSync(eventName: string, event?: LoadEvent, label?: string): void
  emitSync(eventName: string, event?: FrameEvent): void
}

const { onRuntimeReady, onSceneReady, onDeployProgress, onAssetsReady } = LOAD_EVENTS
const OPTION_EVENTS = { onRuntimeReady, onSceneReady, onDeployProgress, onAssetsReady, ...FRAME_EVENTS }

export function createLifecycleBus(loadOptions: LoadOptions = {}) {
  const table = new Map<string, Required<Registration<never>>[]>()
  // Makes a new array for each emit, so a handler that is added while an event runs is first
  // called at the next one.
  const handlersOf = (eventName: string) =>
    (table.get(eventName) ?? []).map(({ handler }) => handler as (event: unknown) => unknown)

  const bus: LifecycleBus = {
    loadOptions,
    on(eventName, { name = eventName, priority, handler }) {
      // Anything but a function is ignored, which lets the loop at the end register hooks without
      // checking that they were given.
      if (!eventName || typeof handler !== 'function') return
      const added = { name, priority: finite(priority) ?? 100, handler }
      // Sorting is stable, so equal priorities run in the order they were added. After two
      // handlers at 100, one added with 50 runs first.
      table.set(
        eventName,
        [...(table.get(eventName) ?? []), added].sort((a, b) => a.priority - b.priority),
      )
    },
    has: eventName => table.has(eventName),
    async emit(eventName, event = buildLoadEventPayload(eventName), isOver = () => false) {
      // The caller's own event object is changed, so one object can pass through several phases. A
      // handler that keeps it will see later phases.
      event.phase = eventName
      for (const handler of handlersOf(eventName)) if (!isOver()) await handler(event)
    },
    emitLoadSync(eventName, event = buildLoadEventPayload(eventName), label = 'createJsonSceneSimple') {
      event.phase = eventName
      for (const handler of handlersOf(eventName))
        if (isPending(handler(event)))
          sceneLogger.warn(
            `[${label}] ${eventName} returned Promise; use createJsonScene to await async hooks`,
          )
    },
    emitSync(eventName, event = buildFrameEventPayload(eventName)) {
      // Unlike the load events, a frame event is copied, and the caller's object stays as it was.
      const stamped = { ...event, phase: eventName }
      for (const handler of handlersOf(eventName)) handler(stamped)
    },
  }
  for (const [key, eventName] of Object.entries(OPTION_EVENTS)) {
    // Each hook is read once, when the bus is made, and called without its owner as `this`. With
    // equal priorities, the one directly on the options runs before its namesake under
    // `lifecycle`.
    bus.on(eventName, { name: key, handler: Reflect.get(loadOptions, key) })
    bus.on(eventName, { name: `lifecycle.${key}`, handler: Reflect.get(loadOptions.lifecycle ?? {}, key) })
  }
  return { bus }
}
