/**
 * The local server in a process of its own, which a test can kill. Run with the data directory, the cloud's origin, and
 * optionally which reply of the cloud stops half-way: the end of its path and its number. The first line tells the
 * address and the token; the next ones what is asked of the cloud, and "half" once that reply has stopped.
 */
import { join } from 'node:path'
import { startServer } from '#runtime/server'

const [directory = '', origin = '', path, number = '1'] = process.argv.slice(2)
const print = (value: unknown) => process.stdout.write(`${JSON.stringify(value)}\n`)
let seen = 0

const { address, token } = await startServer({
  packaged: false,
  directory,
  restoredFolder: join(directory, 'Restored'),
  webRoot: directory,
  credentialProtection: 'local-key',
  getSafeStorage() {
    throw new Error('The system protects nothing here')
  },
  origin,
  async requestFetch(url, init) {
    const response = await fetch(url, init)
    print(`${init.method} ${url.pathname}`)
    if (!path || !url.pathname.includes(path) || ++seen !== Number(number)) return response
    const bytes = await response.bytes()
    const half = new ReadableStream({ start: body => body.enqueue(bytes.subarray(0, bytes.length >> 1)) })
    print('half')
    return new Response(half, response)
  },
  native: {
    changeSession: async apply => apply(),
    reveal() {},
    trash: async () => {},
    save: async () => false,
  },
})
print({ address, token })
