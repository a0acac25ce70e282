/*
 * Keeps a scene's event manager together with the token it was attached under. The exported
 * functions find the slot through the scope's context; without a scope that is the active context,
 * or else the fallback.
 */
import { trimmed } from '#renderer/scene-engine/basics/values'
import { getRuntimeContext, type Scope } from '#renderer/scene-engine/scope/runtime-context'

/**
 * Declares the type only. A maker of the same name must reach `addContextSlots` before a context
 * is created, because `slotOf` reads the slot without a check.
 */
declare module '#renderer/scene-engine/scope/runtime-context' {
  interface ContextSlots {
    eventManagerSlot: ReturnType<typeof createEventManagerSlot>
  }
}

/** All that the slot asks of it. */
export interface EventListenerManager {
  dispose(): void
}

/** Holds the one manager that serves a scene's events. */
export function createEventManagerSlot() {
  let attached: EventListenerManager | null = null
  let sceneToken = ''

  function hold(manager: EventListenerManager | null, token?: unknown) {
    // Attaching the same manager again only renews the token; disposing it here would kill a
    // manager still in use.
    if (attached !== manager) attached?.dispose()
    attached = manager
    sceneToken = trimmed(token)
  }
  return {
    attachEventListenerManager: hold,
    getActiveEventListenerManager: () => attached,
    getActiveEventSceneToken: () => sceneToken,
    detachEventListenerManager: () => hold(null),
    dispose: () => hold(null),
  }
}

const slotOf = (scope?: Scope) => getRuntimeContext(scope).eventManagerSlot

export const attachEventListenerManager = (manager: EventListenerManager, token?: string, scope?: Scope) =>
  slotOf(scope).attachEventListenerManager(manager, token)

export const getActiveEventListenerManager = (scope?: Scope) => slotOf(scope).getActiveEventListenerManager()

export const getActiveEventSceneToken = (scope?: Scope) => slotOf(scope).getActiveEventSceneToken()

export const detachEventListenerManager = (scope?: Scope) => slotOf(scope).detachEventListenerManager()
