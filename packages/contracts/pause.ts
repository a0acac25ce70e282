import { untilAborted } from './until-aborted.ts'

/** Ends early, with the signal's reason, when that aborts. */
export const pause = (milliseconds: number, signal?: AbortSignal) =>
  untilAborted(new Promise<void>(resolve => setTimeout(resolve, milliseconds)), signal)
