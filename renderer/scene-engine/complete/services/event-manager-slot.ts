import type { JsonRecord } from '#contracts/json'
import { trimmed } from '#renderer/scene-engine/basics/values'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { Scope } from '#renderer/scene-engine/scope/runtime-context'

declare module '#renderer/scene-engine/scope/runtime-context' {
  interface AddedSlots {
    eventManagerSlot: ReturnType<typeof createEventManagerSlot>
  }
}

/** Serves one scene's events. Names that are no events of the engine are refused or passed over. */
export interface EventListenerManager {
  /** The page is listened to only while something is bound. */
  notifyBindingAdded(eventName: string): void
  notifyBindingRemoved(eventName: string): void
  getActivationRefcount(eventName: string): number
  /** To one object, or to all that listen where the id is null. True when any binding ran. */
  dispatchPlatformEvent(halvixId: string | null, eventName: string, context?: JsonRecord): Promise<boolean>
  registerGlobalListener(eventName: string, listener: GlobalListener): boolean
  unregisterGlobalListener(eventName: string, listener: GlobalListener): boolean
  dispose(): void
}
export type GlobalListener = (context: JsonRecord) => unknown

/** Holds the one manager that serves a scene's events. */
export function createEventManagerSlot() {
  let attached: EventListenerManager | null = null
  let sceneToken = ''

  function hold(manager: EventListenerManager | null, token?: unknown) {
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

const slotOf = (scope?: Scope) => completeContext(scope).eventManagerSlot

export const attachEventListenerManager = (manager: EventListenerManager, token?: string, scope?: Scope) =>
  slotOf(scope).attachEventListenerManager(manager, token)

export const getActiveEventListenerManager = (scope?: Scope) => slotOf(scope).getActiveEventListenerManager()

export const getActiveEventSceneToken = (scope?: Scope) => slotOf(scope).getActiveEventSceneToken()

export const detachEventListenerManager = (scope?: Scope) => slotOf(scope).detachEventListenerManager()
