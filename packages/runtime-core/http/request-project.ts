import { AsyncLocalStorage } from 'node:async_hooks'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { failure } from '#contracts/errors'

export const DEFAULT_PROJECT_ID = 'default'

const scopes = new AsyncLocalStorage<{ project: string | null; projectError?: unknown }>()

/** The project of the running request, empty when it names none. */
export function currentProject() {
  const scope = scopes.getStore()
  if (scope?.projectError) throw scope.projectError
  return scope?.project ?? ''
}

/** The project on which a request works. */
export const projectNow = () => currentProject() || DEFAULT_PROJECT_ID

/** Runs `work` for a project outside a request: an agent's turn, an outside tool's call. */
export function withWorkspaceProject<Result>(project: string | null | undefined, work: () => Result): Result {
  return scopes.run({ project: project ?? '' }, work)
}

/**
 * Binds the request's project to everything its handler awaits or starts. Contradicting names fail only where the
 * project is asked for: most routes have none.
 */
export function withRequestProject<Result>(
  handler: (request: IncomingMessage, response: ServerResponse) => Result,
) {
  return (request: IncomingMessage, response: ServerResponse): Result => {
    let scope
    try {
      scope = { project: workspaceProjectOf(request) }
    } catch (projectError) {
      scope = { project: null, projectError }
    }
    return scopes.run(scope, () => handler(request, response))
  }
}

/** The project that a request names by header or query, as written; the file store checks the id. */
function workspaceProjectOf(request?: Pick<IncomingMessage, 'headers' | 'url'>) {
  if (!request) return null
  const header = String(request.headers['x-workspace-project'] ?? '').trim()
  const { url = '' } = request
  const query = url.includes('?') // few have one, and reading an address takes its time
    ? (URL.parse(url, 'http://localhost')?.searchParams.get('project')?.trim() ?? '')
    : ''
  if (header && query && header !== query) throw failure('请求的工作区项目不一致，请重新读取', 409)
  return header || query || null
}
