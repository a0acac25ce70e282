/*
 * Measures how many small JSON answers per second the runtime gives, next to a plain Node server
 * sending the same body. The test route joins the app's regular areas, so requests pass through
 * the full server. In each round both servers are loaded in turn by worker threads, and the best
 * round of each side counts, since disturbances only lower a rate.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import { Worker } from 'node:worker_threads'
import type { Area } from '#runtime-core/http/routes'
import { areas } from '#runtime/areas'
import { startTestRuntime } from '#runtime/start-test-runtime'
import { openServer } from '#tests/support/open-server'
import type { Comparison } from './comparison.ts'
import type { Load } from './load.ts'

const ROUNDS = 5

/** A small JSON route of the local server, asked as the page asks it, against a bare Node server. */
export async function compareServer(): Promise<Comparison> {
  const route: Area = {
    async handle(_request, response, url, { json }) {
      // False says that this area did not take the request.
      if (url.pathname !== '/api/bench') return false
      json(response, 200, { ok: true })
      return true
    },
  }
  const runtime = await startTestRuntime({}, [...areas, () => route])
  runtime.renderer.committed()
  const bareServer = createServer((_request, response) => {
    const body = JSON.stringify({ ok: true })
    response
      .writeHead(200, { 'content-type': 'application/json', 'content-length': Buffer.byteLength(body) })
      .end(body)
  })

  // Both servers receive the same headers, so parsing them weighs on both, though the bare one
  // ignores their content.
  const headers = {
    cookie: `quor_desktop=${runtime.token}`,
    'accept-language': 'zh-CN',
    'x-quorvex-document': runtime.renderer.epoch(),
    'x-workspace-project': 'default',
  }
  const bareOrigin = await openServer(bareServer)
  const ours: number[] = []
  const bare: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    ours.push(await requestsPerSecond({ origin: runtime.address, headers }))
    bare.push(await requestsPerSecond({ origin: bareOrigin, headers }))
  }
  bareServer.close()
  await runtime.stop()
  return {
    name: 'Small JSON route',
    unit: 'requests/s',
    ours: Math.max(...ours),
    bare: Math.max(...bare),
    goal: 'over 0.4',
  }
}

/** The load comes from other threads, more than the server can serve. */
async function requestsPerSecond(load: Load) {
  const rates = Array.from({ length: 3 }, async () => {
    const worker = new Worker(new URL('./load.ts', import.meta.url), { workerData: load })
    // The first message of a worker is taken as its rate. If the worker fails with an error
    // instead, the promise rejects and the comparison fails.
    const [rate] = await once(worker, 'message')
    return rate as number
  })
  // The three workers run at the same time, so their rates add up: three times 2,000 are 6,000
  // requests a second.
  return (await Promise.all(rates)).reduce((sum, rate) => sum + rate)
}
