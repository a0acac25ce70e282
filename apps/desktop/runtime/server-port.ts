import { randomInt } from 'node:crypto'
import { once } from 'node:events'
import { readFile } from 'node:fs/promises'
import type { AddressInfo, Server } from 'node:net'
import { join } from 'node:path'
import { writeFileAtomic } from '#runtime-core/atomic-file'

/**
 * Listens on the port that this data directory has always had: the page's storage and the settings of outside
 * programs are tied to it. When another program holds it, any free port serves for this start.
 */
export async function listenOnOwnPort(server: Server, directory: string): Promise<number> {
  const file = join(directory, 'server-port')
  const remembered = await readFile(file, 'utf8').then(Number, () => 0)
  if (Number.isInteger(remembered) && remembered > 0 && remembered < 65_536)
    return (await listen(server, remembered)) ?? (await listen(server, 0))!

  for (let attempt = 0; attempt < 50; attempt++) {
    // systems give outgoing connections the ports from 32768 up
    const port = await listen(server, randomInt(20_000, 32_768))
    if (!port) continue
    await writeFileAtomic(file, String(port))
    return port
  }
  throw new Error('No free port for the local server')
}

/** Nothing when the port is taken or reserved. */
async function listen(server: Server, port: number) {
  try {
    await once(server.listen(port, '127.0.0.1'), 'listening')
    return (server.address() as AddressInfo).port
  } catch (error) {
    if (['EADDRINUSE', 'EACCES'].includes((error as NodeJS.ErrnoException).code ?? '')) return undefined
    throw error
  }
}
