import { failure } from '#contracts/errors'
import { chosenScopeProject } from '#renderer/scope'

/**
 * Puts project, language and document epoch on requests to our own server and leaves others alone. For senders
 * that don't go through `fetch`, such as uploads with progress.
 */
export async function addWorkspaceHeaders(address: string, headers: Headers) {
  if (!isOwnApi(address)) return
  const project = chosenScopeProject()
  // An address that names its project is refused when a header does so too.
  if (project && !new URL(address, location.origin).searchParams.has('project')) {
    headers.set('x-workspace-project', project)
  }
  const language = document.documentElement.lang
  if (language) headers.set('accept-language', language)
  const epoch = await loadDocumentEpoch()
  if (epoch) headers.set('x-quorvex-document', epoch)
}

let installed = false

/** From here on every `fetch` of the page carries the headers of its workspace. */
export function installWorkspaceRequestHeaders() {
  if (installed) return
  installed = true
  const send = window.fetch.bind(window)
  window.fetch = async (input, init) => {
    const request = input instanceof Request ? input : undefined
    const address = request?.url ?? String(input)
    if (!isOwnApi(address)) return send(input, init)
    const headers = new Headers(init?.headers ?? request?.headers)
    await addWorkspaceHeaders(address, headers)
    return request ? send(new Request(request, { ...init, headers })) : send(input, { ...init, headers })
  }
}

let epoch: Promise<string | undefined> | undefined

/** The id by which the main process knows this page; nothing in a plain browser. */
function loadDocumentEpoch() {
  return (epoch ??= readDocumentEpoch())
}

async function readDocumentEpoch() {
  if (!window.quorDesktop) return undefined
  const answer = await window.quorDesktop.getDocumentEpoch().catch(() => '')
  if (/^[\da-f-]{36}$/.test(answer)) return answer
  throw failure('工作区页面初始化失败，请重新打开', 409)
}

function isOwnApi(address: string) {
  const url = URL.parse(address, location.origin)
  return url?.origin === location.origin && url.pathname.startsWith('/api/')
}
