import { fillPlain, msg } from '#contracts/i18n/message'
import type { GenerationJob, GenerationStatus } from './generation-records.ts'

type State = {
  /** What may follow. Nothing follows an end. */
  next: readonly GenerationStatus[]
  /** Only this device says so, never the service. */
  isLocal?: true
  /** The service has had the order, and answers for it: a doubt about that is over. */
  isCertain?: true
}

const ENDS = ['failed', 'cancelled', 'expired'] as const

/**
 * The life of a generation, for the main process and for the page. Whether one has ended, is in doubt or still waits is
 * asked below, and nowhere else.
 */
const GENERATION_STATES: Record<GenerationStatus, State> = {
  // nothing has been sent while it has a `submissionPhase`
  submitting: { next: ['confirming', 'queued', 'running', 'saving', ...ENDS], isLocal: true },
  // the answer to the order was lost
  confirming: { next: ['queued', 'running', 'saving', ...ENDS], isLocal: true },
  queued: { next: ['running', 'saving', ...ENDS] },
  running: { next: ['saving', 'succeeded', ...ENDS] },
  // it is made and paid for, and its files are yet to arrive
  saving: { next: ['succeeded', ...ENDS], isLocal: true, isCertain: true },
  succeeded: { next: [], isCertain: true },
  failed: { next: [] },
  cancelled: { next: [], isCertain: true },
  expired: { next: [], isCertain: true },
}

const stateOf = (status: unknown) =>
  Object.hasOwn(GENERATION_STATES, String(status)) ? GENERATION_STATES[status as GenerationStatus] : undefined

export const canTransition = (from: unknown, to: string) =>
  stateOf(from)?.next.some(state => state === to) === true

export function assertTransition<State extends string>(from: string, to: State) {
  if (!canTransition(from, to)) throw new Error(fillPlain(msg`不允许将生成状态从 ${from} 改为 ${to}`))
  return to
}

/** One of the words with which the service tells of a generation. */
export const isServiceStatus = (status: unknown) => stateOf(status) !== undefined && !stateOf(status)!.isLocal

/** What the questions below are asked of; the status may be one that only the service knows. */
type Told<Status extends string = string> = Pick<
  GenerationJob,
  'submissionUncertain' | 'parameters' | 'cancellationRequested'
> & { status?: Status }

/** Nobody is sure that the service has it: it may run although it is said to have failed. */
export const isUncertain = ({ status, submissionUncertain, parameters }: Told) =>
  !stateOf(status)?.isCertain && (submissionUncertain === true || parameters?.submissionUncertain === true)

/** The service hasn't said yet that it has the order. */
export const isUnanswered = ({ status }: Told) => canTransition(status, 'queued')

/** It hasn't begun, as far as the service has told. It may have by now: only what wasn't sent is free for sure. */
export const isWaiting = (phase?: string): phase is 'submitting' | 'confirming' | 'queued' =>
  canTransition(phase, 'running')

/** Nothing will happen to it any more. */
export const hasEnded = (job: Told) => stateOf(job.status)?.next.length === 0 && !isUncertain(job)

/** It has ended without a result. */
export const isFruitless = (job: Told) => hasEnded(job) && job.status !== 'succeeded'

/** It is yet to end. */
export const isOpen = (job: Told) => stateOf(job.status) !== undefined && !hasEnded(job)

/**
 * The user has cancelled it while nobody knew whether the service has it. Nobody waits for that: the main process sees to
 * it that it ends there as well.
 */
export const isGivenUp = (job: Told) =>
  Boolean(job.cancellationRequested) && (isUnanswered(job) || isUncertain(job))

/** What people are told that it does. */
export type GenerationPhase = GenerationStatus | 'cancelling'
export function phaseOf<Status extends string>(job: Told<Status>) {
  if (job.cancellationRequested && isOpen(job)) return 'cancelling'
  return isUncertain(job) ? 'confirming' : job.status
}
