import type { EventListenerManager } from '#renderer/scene-engine/complete/services/event-manager-slot'
import type { EventContext } from './event-context.ts'

/** What the page provides so that its input reaches a scene's objects. */
export type EventHost = {
  document?: EventTarget | null
  canvas?: HTMLElement | null
  /** False drops the event. */
  isCanvasPickEvent?(event: Event): boolean
  /** True for an event that is for all who listen, such as a key. */
  isForAll?(event: Event): boolean
  /** Takes over every event, in place of what follows. */
  dispatchFromNativeEvent?(eventName: string, event: Event): unknown
  resolvePickHalvixId?(eventName: string, event: Event): string | null | Promise<string | null>
  getDispatchContext?(): EventContext
  /** Gives the function that stops it. */
  createPointerHoverListener?(manager: EventListenerManager): (() => void) | null
}
