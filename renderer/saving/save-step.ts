/** How a text that saves itself stands. Its edits are counted, so that each is written once at most. */
export type SavingState = {
  edits: number
  /** The newest edit that is stored, and the one that is being written. */
  stored: number
  writing?: number
  /** When the oldest edit was made that no write has taken along. */
  since?: number
  /** When to write next by itself. */
  due?: number
  /** After a failure it is written again; after a conflict, only what the user does next can help. */
  trouble?: 'failure' | 'conflict'
  /** Nothing is written for now: the text is being replaced, or has nowhere to go. */
  held: boolean
}

export type SavingEvent =
  | { type: 'edited' }
  /** The time has come, or somebody can't wait. */
  | { type: 'due' }
  | { type: 'written' }
  | { type: 'failed'; conflict: boolean }
  | { type: 'held' }
  | { type: 'released' }
  /** What is shown now is what is stored. */
  | { type: 'replaced' }

/** What follows: write the text as it is now, ask again once it is `due`, or nothing until the next event. */
export type SavingTask = 'write' | 'wait' | 'rest'

/** Steady typing has no pause to wait for. */
export const LONGEST_UNSAVED_MS = 2000
/** After a failure of the server or the disk. */
export const RETRY_MS = 3000

export const savedState: SavingState = { edits: 0, stored: 0, held: false }
export const isUnsaved = ({ edits, stored }: SavingState) => edits > stored

/** Decides when a text is written. `pause` is the rest after an edit before that happens, in ms. */
export function step(before: SavingState, event: SavingEvent, now: number, pause: number) {
  const state = { ...before, ...changeBy(before, event, now, pause) }
  const waits = isUnsaved(state) && !state.held && state.writing === undefined && state.due !== undefined
  if (!waits) return { state, task: 'rest' as SavingTask }
  if (state.due! > now) return { state, task: 'wait' as SavingTask }
  const writing = { ...state, writing: state.edits, since: undefined, due: undefined }
  return { state: writing, task: 'write' as SavingTask }
}

function changeBy(
  { edits, stored, writing, since, due, trouble }: SavingState,
  event: SavingEvent,
  now: number,
  pause: number,
): Partial<SavingState> {
  const soon = (first = now) => Math.min(now + pause, first + LONGEST_UNSAVED_MS)
  switch (event.type) {
    case 'edited': {
      // the next try is near, and typing mustn't put it off
      const next = trouble === 'failure' && due !== undefined ? due : soon(since)
      return { edits: edits + 1, since: since ?? now, due: next }
    }
    case 'due':
      return { due: now }
    case 'written':
      return { stored: Math.max(stored, writing!), writing: undefined, trouble: undefined }
    case 'failed': {
      if (edits === stored) return { writing: undefined } // what was to be written has been replaced meanwhile
      const trouble = event.conflict ? 'conflict' : 'failure'
      return { writing: undefined, trouble, due: event.conflict ? due : now + RETRY_MS }
    }
    case 'held':
      return { held: true }
    case 'released':
      return { held: false, due: soon() }
    case 'replaced':
      return { edits: edits + 1, stored: edits + 1, since: undefined, due: undefined, trouble: undefined }
  }
}
