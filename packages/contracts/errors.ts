import { fillPlain, type Message } from './i18n/message.ts'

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
