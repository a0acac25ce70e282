import { statusOf } from '#contracts/errors'
import { isUnsaved, savedState, step, type SavingEvent } from './save-step.ts'

export type SelfSavingOptions = {
  /** The rest after an edit, in ms. */
  pause: number
  /** Stores the text as it is now. A failure with status 409 is a conflict. */
  write(): Promise<unknown>
  /** A write has ended. `error` is why it failed; `heard`, whether somebody waits for it and hears of that. */
  onEnd(error?: unknown, heard?: boolean): void
}

/** Carries out what `step` decides: one write at a time, with a timer in between. */
export function createSelfSaving({ pause, write, onEnd }: SelfSavingOptions) {
  let state = savedState
  let timer: ReturnType<typeof setTimeout> | undefined
  let running: Promise<void> = Promise.resolve()
  let waiting = 0

  function tell(event: SavingEvent) {
    clearTimeout(timer)
    const now = Date.now()
    const next = step(state, event, now, pause)
    state = next.state
    if (next.task === 'wait') timer = setTimeout(() => tell({ type: 'due' }), state.due! - now)
    if (next.task === 'write') {
      running = run()
      running.catch(() => {}) // `onEnd` tells
    }
  }

  async function run() {
    try {
      await write()
    } catch (error) {
      tell({ type: 'failed', conflict: statusOf(error) === 409 })
      onEnd(error, waiting > 0)
      throw error
    }
    tell({ type: 'written' })
    onEnd()
  }

  return {
    edited: () => tell({ type: 'edited' }),
    hold: () => tell({ type: 'held' }),
    release: () => tell({ type: 'released' }),
    replaced: () => tell({ type: 'replaced' }),
    isUnsaved: () => isUnsaved(state),
    /** Tells whether there was an edit in between. */
    edits: () => state.edits,
    /** Resolves once no write is under way, however it ended. */
    idle: () => running.catch(() => {}),
    /** Resolves once all edits made before or meanwhile are stored, or held. What is under way may fail once. */
    async flush() {
      waiting++
      try {
        await running.catch(() => {})
        while (isUnsaved(state) && !state.held) {
          tell({ type: 'due' })
          await running
        }
      } finally {
        waiting--
      }
    },
  }
}
