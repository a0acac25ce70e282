/*
 * Answers GET /health with 200 and returns false for any other path or method, leaving that
 * request unanswered.
 */
import type { Area } from '#runtime-core/http/routes'

/** Says that the server answers. */
export function createHealthArea(): Area {
  return {
    async handle(request, response, url, { json }) {
      if (url.pathname !== '/health' || request.method !== 'GET') return false
      json(response, 200, { ok: true })
      return true
    },
  }
}
