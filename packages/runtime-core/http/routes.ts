import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http'

/** What the server frame lends to every route module. */
export type RouteHelpers = {
  /** Writes one complete JSON reply, in the language of the request. */
  json(response: ServerResponse, status: number, body: unknown, headers?: OutgoingHttpHeaders): void
  /** Reads and parses the whole body; 413 when it is longer than `limit` bytes. */
  readJson(request: IncomingMessage, limit?: number, signal?: AbortSignal): Promise<unknown>
  /** Refuses a request that another origin, or none, sent. */
  sameOrigin(request: IncomingMessage): void
}

/** Answers its own paths, matched by exact path and method, and says whether it did. */
export type RouteHandler = (
  request: IncomingMessage,
  response: ServerResponse,
  url: URL,
  helpers: RouteHelpers,
) => Promise<boolean>

/**
 * One subject of the local server. `create…Area(services)` in `apps/desktop/runtime/areas` wires it; the frame
 * offers each request to the areas in turn and stops them together.
 */
export type Area = {
  handle?: RouteHandler
  /** The signed-in cloud account has changed: drop what belonged to the old one. */
  accountChanged?(): void | Promise<void>
  /** A page document has gone: end what it held. Called again once its requests have settled. */
  retireDocument?(epoch: string): void | Promise<void>
  /** Forget the document. */
  finishDocument?(epoch: string): void | Promise<void>
  /** Paths for callers outside the window, who bring their own credentials in place of its cookie. */
  ownCredentials?(pathname: string): boolean
  stop?(): Promise<void>
}
