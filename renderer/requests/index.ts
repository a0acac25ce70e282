/** Requests to the local server. */

export { ask } from './ask.ts'
export { readJsonLines, readNdjsonStream } from './ndjson-stream.ts'
export { addWorkspaceHeaders, installWorkspaceRequestHeaders } from './request-headers.ts'
export { requestJson } from './request-json.ts'
export { createSharedRead, type ReadOptions } from './shared-read.ts'
export { fetchStream, withStreamSlot } from './stream-budget.ts'
