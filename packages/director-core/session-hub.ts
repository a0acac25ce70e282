import type { DirectorSessionEvent } from '#director-document/contract/sessions'

type Listener = (event: DirectorSessionEvent) => void

export type DirectorSessionHub = ReturnType<typeof createDirectorSessionHub>

/** Passes each change of a session to those who listen to it. */
export function createDirectorSessionHub() {
  const listeners = new Map<string, Set<Listener>>()
  return {
    subscribe(sessionId: string, listener: Listener) {
      listeners.set(sessionId, (listeners.get(sessionId) ?? new Set()).add(listener))
      return () => {
        listeners.get(sessionId)?.delete(listener)
        if (!listeners.get(sessionId)?.size) listeners.delete(sessionId)
      }
    },

    publish(event: DirectorSessionEvent) {
      for (const listener of listeners.get(event.session.id) ?? []) {
        try {
          listener(event)
        } catch {
          continue // a broken stream is no reason to fail the change, or the other listeners
        }
      }
    },
  }
}
