import { once } from 'node:events'
import type { AddressInfo, Server } from 'node:net'

/** Opens a server to this machine alone, at a port that is free, and gives its address. */
export async function openServer(server: Server) {
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}
