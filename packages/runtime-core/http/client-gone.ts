import type { IncomingMessage, ServerResponse } from 'node:http'

/**
 * Calls `listener` when the client goes away before its request was read or its response written. Answers a
 * function that takes the listener off.
 */
export function onClientGone(request: IncomingMessage, response: ServerResponse, listener: () => void) {
  const requestClosed = () => {
    if (!request.complete) listener()
  }
  const responseClosed = () => {
    if (!response.writableEnded) listener()
  }
  request.on('close', requestClosed)
  response.on('close', responseClosed)
  return () => {
    request.off('close', requestClosed)
    response.off('close', responseClosed)
  }
}
