import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import type { Page } from 'puppeteer-core'
import { createAgentCanvasControl } from '#agent-core/canvas/canvas-control'
import { createPageLine } from '#agent-core/page-line/page-line'
import { statusOf } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'

// eslint-disable-next-line @typescript-eslint/no-explicit-any -- a test reads just what it expects
type Answer = any

const scope = { project: 'default', owner: 'local', accountVersion: 1 }

/**
 * Takes the agent's place: from its next load on, the window's control requests come to a channel of the caller's own,
 * through which it makes calls one by one and gets their whole answers.
 */
export async function takeCanvasChannel(page: Page) {
  const line = createPageLine()
  const control = createAgentCanvasControl(line)
  const server = createServer(async (request, response) => {
    const { pathname, searchParams } = new URL(request.url!, 'http://test')
    if (pathname.endsWith('/events'))
      return control.connect('page', response, { ...scope, ...Object.fromEntries(searchParams) })
    try {
      const body = (await json(request)) as JsonRecord
      control[pathname.endsWith('/state') ? 'updateState' : 'result']('page', body, 1)
    } catch (error) {
      response.statusCode = statusOf(error) ?? 500
    }
    response.end('{}')
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const port = String((server.address() as AddressInfo).port)

  const session = await page.createCDPSession()
  session.on('Fetch.requestPaused', ({ requestId, request }) => {
    const url = Object.assign(new URL(request.url), { port })
    session.send('Fetch.continueRequest', { requestId, url: url.href }).catch(() => {}) // its page has gone
  })
  await session.send('Fetch.enable', { patterns: [{ urlPattern: '*/api/agent/control/*' }] })

  return {
    control,
    tellOfFiles: line.tellOfFiles,
    /** What the guard of the files would be told. */
    views: () => line.fileViews(scope.project, scope.owner),
    /** Makes calls as one conversation does: it follows the canvas on which each has ended. */
    conversation(canvasId?: string) {
      const file = crypto.randomUUID()
      return async (
        name: string,
        args: JsonRecord = {},
        signal = new AbortController().signal,
      ): Promise<Answer> => {
        const answer = await control.call('page', {
          name,
          args,
          metadata: { canvasId, file },
          signal,
          accountVersion: 1,
        })
        canvasId = answer.canvasId
        return answer.result
      }
    },
    [Symbol.dispose]() {
      control.close()
      server.close().closeAllConnections()
    },
  }
}
