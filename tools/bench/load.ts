/*
 * Runs as a worker that keeps 16 connections busy for half a second and posts the answers per
 * second to its parent.
 */
import { parentPort, workerData } from 'node:worker_threads'
import { Pool } from 'undici'

export type Load = { origin: string; headers: Record<string, string> }

const CONNECTIONS = 16
const MILLISECONDS = 500

const { origin, headers } = workerData as Load
const pool = new Pool(origin, { connections: CONNECTIONS, pipelining: 1 })
let answered = 0
const start = performance.now()

async function ask() {
  while (performance.now() - start < MILLISECONDS) {
    const { statusCode, body } = await pool.request({ path: '/api/bench', method: 'GET', headers })
    // The body has to be emptied before the connection can take the next request.
    await body.dump()
    if (statusCode !== 200) throw new Error(`The server answered ${statusCode}`)
    answered++
  }
}

await Promise.all(Array.from({ length: CONNECTIONS }, ask))
// Requests under way at 500 ms still finish and count, so the division is by the time really
// passed.
parentPort!.postMessage((answered / (performance.now() - start)) * 1000)
await pool.close()
