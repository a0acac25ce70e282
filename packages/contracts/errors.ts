import { fillPlain, type Message } from './i18n/message.ts'
import { isRecord } from './json.ts'

/** A failure as every process knows it: a message key, an HTTP status and what the reply needs beside them. */
export class StatusError extends Error {
  override name = 'StatusError'
  status: number
  /** Upper snake case, where callers must tell failures apart. */
  code?: string;
  [detail: string]: unknown

  constructor(message: string, status: number, details: FailureDetails = {}) {
    super(message, 'cause' in details ? { cause: details.cause } : undefined)
    this.status = status
    Object.assign(this, details)
  }
}

export type FailureDetails = { code?: string; cause?: unknown; [detail: string]: unknown }

/**
 * Makes the error to throw. The message is a simplified-Chinese key or `msg` template; the edge words it in the
 * reader's language.
 */
export function failure(message: string | Message, status = 422, details?: FailureDetails) {
  return new StatusError(typeof message === 'string' ? message : fillPlain(message), status, details)
}

/** The HTTP status of whatever was thrown, if it has one. */
export const statusOf = (error: unknown) => (error as { status?: number } | null | undefined)?.status

export function messageOf(error: unknown) {
  const message = isRecord(error) ? error.message : error
  return typeof message === 'string' ? message : ''
}

/** For `catch`: what to do at one status. Every other failure goes on. */
export const onStatus =
  <Result>(status: number, instead: () => Result) =>
  (error: unknown) =>
    statusOf(error) === status ? instead() : Promise.reject<never>(error)

/** For `catch`: what isn't there is no failure. */
export function unlessMissing(error: unknown): undefined {
  if (statusOf(error) !== 404) throw error
}
