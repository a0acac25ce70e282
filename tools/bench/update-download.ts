import { once } from 'node:events'
import { createHash } from 'node:crypto'
import { appendFileSync, createWriteStream, mkdirSync, rmSync } from 'node:fs'
import { get, type IncomingMessage } from 'node:http'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { installApp } from '#tests/support/installed-app'
import type { Comparison } from './comparison.ts'

const MEGABYTES = 300
const ROUNDS = 3

/** An update of the app, against a plain stream through the same digest into a file. */
export async function compareUpdateDownload(megabytes = MEGABYTES): Promise<Comparison[]> {
  await using app = await installApp('darwin')
  const rates = { ours: 0, bare: 0 }
  for (let round = 0; round < ROUNDS; round++) {
    const address = await publish(app, `1.1.${round}`, megabytes)
    rates.ours = Math.max(rates.ours, await rateOf(megabytes, () => fetchUpdate(app)))
    rates.bare = Math.max(rates.bare, await rateOf(megabytes, () => fetchPlainly(address, app.folder)))
  }
  const address = await publish(app, '1.2.0', megabytes)
  const ours = await peakOf(() => fetchUpdate(app))
  const bare = await peakOf(() => fetchPlainly(address, app.folder))
  return [
    { name: 'Update download', unit: 'MB/s', ...rates, goal: 'over 0.6' },
    { name: 'Update memory', unit: 'MB', ours, bare, goal: 'under 1.5' },
  ]
}

type App = Awaited<ReturnType<typeof installApp>>

/**
 * Written in pieces, since one large buffer would count as the download's memory. Without the archive of the version
 * before, which would first be read to see whether it will do.
 */
async function publish({ cloud, waiting }: App, version: string, megabytes: number) {
  const name = `Quorvex-${version}-${process.arch}.zip`
  rmSync(waiting, { recursive: true, force: true })
  mkdirSync(cloud.releases.folder, { recursive: true })
  const file = join(cloud.releases.folder, name)
  rmSync(file, { force: true })
  const piece = Buffer.alloc(2 ** 20, version)
  for (let written = 0; written < megabytes; written++) appendFileSync(file, piece)
  await cloud.releases.publish(version)
  return `${cloud.origin}/desktop-downloads/updates/${name}`
}

async function fetchUpdate({ updates }: App) {
  const { state } = await updates.check()
  if (state !== 'ready') throw new Error(`The update is ${state}.`)
}

async function fetchPlainly(address: string, folder: string) {
  const [reply] = (await once(get(address), 'response')) as [IncomingMessage]
  const hash = createHash('sha512')
  reply.on('data', piece => hash.update(piece))
  await pipeline(reply, createWriteStream(join(folder, 'plain.zip'), { flush: true }))
  hash.digest()
}

async function rateOf(megabytes: number, work: () => Promise<void>) {
  const start = performance.now()
  await work()
  return (megabytes * 1000) / (performance.now() - start)
}

/** The most that was held in buffers meanwhile, in megabytes. */
async function peakOf(work: () => Promise<void>) {
  let peak = 0
  const look = setInterval(() => {
    peak = Math.max(peak, process.memoryUsage().arrayBuffers / 2 ** 20)
  }, 5)
  await work()
  clearInterval(look)
  return peak
}
