import { watch } from 'vue'
import { createQueue } from '#contracts/in-turn'
import type { JsonRecord } from '#contracts/json'
import type { DirectorSession } from '#director-document/contract/sessions'
import {
  closeDirectorSession,
  heartbeatDirectorSession,
  openDirectorSession,
} from '#renderer/director/document/director-client'
import type { DirectorState } from './director-state.ts'

const HEARTBEAT_MS = 5000

/** Tells the local server what the editor shows, for as long as it is open. */
export function useEditorSession(
  { nodeId, store, editorOpen }: DirectorState,
  sessionState: () => JsonRecord,
) {
  let session: DirectorSession | undefined
  // one call at a time, so that a closing can't overtake its opening
  const inTurn = createQueue()

  /** A heartbeat that is refused opens the session again, which gives its revision. */
  async function beat() {
    if (!editorOpen.value) return
    const state = sessionState()
    session &&= await heartbeatDirectorSession(session, state, store.revision)
    session ??= await openDirectorSession(store.sessionId, nodeId, store.revision, state)
  }

  async function close() {
    if (session) await closeDirectorSession(session)
    session = undefined
  }

  watch(editorOpen, (open, _, onCleanup) => {
    if (!open) return
    void inTurn(beat)
    const timer = setInterval(() => inTurn(beat), HEARTBEAT_MS)
    onCleanup(() => {
      clearInterval(timer)
      void inTurn(close)
    })
  })
  return () => session
}
