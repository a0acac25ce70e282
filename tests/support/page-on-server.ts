import { vi } from 'vitest'
import type { startTestRuntime } from '#runtime/start-test-runtime'

type Runtime = Awaited<ReturnType<typeof startTestRuntime>>

/**
 * Lets the page's clients run without a page: their requests reach the server with the window's cookie and language.
 * `passing` sees each request first, and may answer in the server's place.
 */
export function openPageOn(runtime: Runtime, passing?: (request: Request) => unknown) {
  const send = globalThis.fetch
  const page = Object.assign(new EventTarget(), { fetch: sendToServer })
  vi.stubGlobal('location', new URL(runtime.address))
  vi.stubGlobal('document', { documentElement: { lang: 'zh-CN' } })
  vi.stubGlobal('window', page)
  vi.stubGlobal('fetch', (address: string, init?: RequestInit) => page.fetch(address, init))

  async function sendToServer(address: string, init: RequestInit = {}) {
    const request = new Request(new URL(address, runtime.address), init)
    request.headers.set('cookie', `quor_desktop=${runtime.token}`)
    if (request.method !== 'GET') request.headers.set('origin', runtime.address)
    const answer = await passing?.(request)
    return answer instanceof Response ? answer : send(request)
  }
}
