/*
 * Compares how fast a file of 512 MiB comes through the runtime and from a plain Node server that
 * pipes it from disk. The file is first uploaded into the project, then both addresses are read in
 * turn and the best rate of each is kept.
 */
import { once } from 'node:events'
import { createReadStream, openAsBlob, writeFileSync } from 'node:fs'
import { createServer, get, type IncomingMessage } from 'node:http'
import { join } from 'node:path'
import { startTestRuntime } from '#runtime/start-test-runtime'
import { openServer } from '#tests/support/open-server'
import type { Comparison } from './comparison.ts'

const MEGABYTES = 512
/**
 * The two take turns, so a slow spell of the machine tends to touch both, and the best of five
 * rounds leaves it out.
 */
const ROUNDS = 5

/** A project file through the local server, against a bare server that pipes it. */
export async function compareDownload(): Promise<Comparison> {
  const runtime = await startTestRuntime()
  const file = join(runtime.webRoot, 'film.mp4')
  writeFileSync(file, Buffer.alloc(MEGABYTES * 2 ** 20, 7))
  const path = '/api/imagine/workspace/files?path=film.mp4&exclusive=1'
  // The blob is backed by the file, so the upload reads it from disk piece by piece.
  const stored = await runtime.request(path, {
    method: 'PUT',
    headers: { origin: runtime.address, 'content-type': 'video/mp4' },
    body: await openAsBlob(file),
  })
  if (!stored.ok) throw new Error(`The upload was answered by ${stored.status}`)
  const bareServer = createServer((_request, response) => void createReadStream(file).pipe(response))
  const bareAddress = await openServer(bareServer)

  const headers = { cookie: `quor_desktop=${runtime.token}` }
  const rates = { ours: 0, bare: 0 }
  for (let round = 0; round < ROUNDS; round++) {
    rates.ours = Math.max(rates.ours, await rateOf(runtime.address + path, headers))
    rates.bare = Math.max(rates.bare, await rateOf(bareAddress, {}))
  }
  bareServer.close()
  await runtime.stop()
  return { name: 'Download', unit: 'MB/s', ...rates, goal: 'over 0.7' }
}

async function rateOf(address: string, headers: Record<string, string>) {
  // The clock starts before the connection, so the wait for the first byte counts as well.
  const start = performance.now()
  const [reply] = (await once(get(address, { headers }), 'response')) as [IncomingMessage]
  let received = 0
  for await (const piece of reply) received += piece.length
  // A reply that was cut short would look fast, so it ends the run instead. Both servers have to
  // send exactly this many bytes.
  if (received !== MEGABYTES * 2 ** 20) throw new Error(`Only ${received} bytes came`)
  // 512 MiB in 256 ms make 2,000 a second.
  return (MEGABYTES * 1000) / (performance.now() - start)
}
