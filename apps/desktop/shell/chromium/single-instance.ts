import { mkdirSync, rmSync } from 'node:fs'
import { createConnection, createServer } from 'node:net'
import { json } from 'node:stream/consumers'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { holdProcessLock } from '#shell/process-lock'

/**
 * Answers whether this process is the one that runs for `folder`. The others hand it their arguments.
 *
 * A socket alone can't decide: one left by a killed process looks like one that isn't listening yet. The lock of a
 * database file goes with its process.
 */
export async function takeInstanceLock(
  folder: string,
  args: string[],
  onSecondStart: (args: string[]) => void,
): Promise<boolean> {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const path = join(folder, 'instance.sock')
  if (!holdProcessLock(join(folder, 'instance.lock'))) {
    await handOver(path, args)
    return false
  }
  rmSync(path, { force: true })
  const server = createServer(async socket => {
    socket.on('error', () => socket.destroy())
    const given = await json(socket).catch(() => null) // a start that was cut short says nothing
    if (Array.isArray(given)) onSecondStart(given.map(String))
  })
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(path, resolve))
  server.unref()
  return true
}

/** The first instance may be starting itself, so it gets a moment to listen. */
async function handOver(path: string, args: string[]) {
  for (let attempt = 0; attempt < 30; attempt++) {
    const delivered = await new Promise<boolean>(resolve => {
      const socket = createConnection(path, () => socket.end(JSON.stringify(args)))
      socket.on('error', () => resolve(false)).on('close', failed => resolve(!failed))
      socket.resume()
    })
    if (delivered) return
    await sleep(100)
  }
}
