/*
 * Runs the HTTP server on the loopback address and takes each request through the same steps: find
 * the route, check the demanded headers, identify the account, then let the route answer. Any step
 * may throw; one handler turns the error into a JSON reply, or cuts the connection if a reply has
 * begun. `serve` resolves once the port is open and returns its real number and a way to stop.
 */
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { failure, StatusError } from '#contracts/errors'
import type { Accounts } from '#tools/local-cloud/account/accounts'
import { assertComplete } from './demands.ts'
import { createRouter, sendJson, type Route } from './route.ts'

type ServeOptions = {
  routes: Route[]
  accounts: Accounts
  port: number
  /** Fail when the port is taken, rather than take another one. */
  strict: boolean
}

/** Opens the port and answers from the table of routes. */
export async function serve({ routes, accounts, port, strict }: ServeOptions) {
  const route = createRouter(routes)

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const url = new URL(request.url ?? '/', `http://${request.headers.host ?? 'localhost'}`)
    const match = route(request.method ?? 'GET', url.pathname)
    if (!match) throw failure('请求的内容不存在', 404)
    // This comes before the account check, so a forgotten header shows as 400 even when the
    // session has expired.
    assertComplete(request, url.pathname)
    const account = accounts.identify(request)
    if (!match.route.open) {
      if (!account) throw failure('登录已过期，请重新登录', 401)
      accounts.assertIntended(request)
    }
    const reply = await match.route.answer({ request, response, url, params: match.params, account })
    // Only `undefined` means that the route has answered by itself; `null` is still sent as JSON.
    if (reply !== undefined) sendJson(response, 200, reply)
  }

  const server = createServer((request, response) => {
    answer(request, response).catch((error: unknown) => {
      // After the headers are out the status can't change. Breaking the connection is the way left
      // to show that the body is incomplete.
      if (response.headersSent) {
        if (!response.destroyed) console.error(error)
        return response.destroy()
      }
      const { status, body } = describe(error)
      sendJson(response, status, body)
    })
  })
  try {
    await listen(server, port)
  } catch (error) {
    if (strict || (error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
    // Port 0 lets the system choose a free port, which is why the port is read from the server
    // afterwards.
    await listen(server, 0)
  }
  const address = server.address() as AddressInfo
  return {
    port: address.port,
    origin: `http://127.0.0.1:${address.port}`,
    async stop() {
      server.close()
      // `close` alone waits for connections that are still open, so a kept-alive or streaming
      // client could hold up the stop.
      server.closeAllConnections()
      await once(server, 'close')
    },
  }
}

async function listen(server: ReturnType<typeof createServer>, port: number) {
  server.listen(port, '127.0.0.1')
  // `once` rejects when the server emits `error`, which is how a taken port reaches the `catch` in
  // `serve`.
  await once(server, 'listening')
}

/** What a caller learns about a failure: our own words, never those of a library. */
function describe(error: unknown) {
  if (!(error instanceof StatusError)) {
    console.error(error)
    return { status: 500, body: { error: '服务暂时不可用，请稍后重试' } }
  }
  // Whatever else the error carries goes to the caller. A failure with `missing: 'origin'` gives
  // `{ error, missing: 'origin' }`, while stack and cause stay here.
  const { message, status, name: _name, stack: _stack, cause: _cause, ...details } = error
  return { status, body: { error: message, ...details } }
}
