import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'
import type { ReceivedOrder } from './generation/received-order.ts'

export type TestCloud = Awaited<ReturnType<typeof startTestCloud>>

/** Runs the local cloud as its own process for a test. `stop` ends it and removes its data. */
export async function startTestCloud({ seed = '1' } = {}) {
  const directory = await mkdtemp(join(tmpdir(), 'quorvex-cloud-'))
  let { child, origin } = await launch(directory, seed)

  async function end(signal: NodeJS.Signals) {
    if (child.exitCode !== null || child.signalCode !== null) return
    child.kill(signal)
    await once(child, 'exit')
  }

  return {
    get origin() {
      return origin
    },
    directory,
    /** Ends the program as a crash does, and starts it again on the same data. */
    async crashAndRestart() {
      await end('SIGKILL')
      ;({ child, origin } = await launch(directory, seed))
    },
    control: (action: string, values?: ControlValues) => controlCloud({ origin, directory }, action, values),
    async stop() {
      await end('SIGTERM')
      await rm(directory, { recursive: true, force: true })
    },
  }
}

type ControlValues = { email?: string; to?: string; text?: string }

/** Asks a cloud for a fault or a change behind the app's back, such as "next" or "expire", or for its `orders`. */
export async function controlCloud(
  { origin, directory }: { origin: string; directory: string },
  action: string,
  values: ControlValues = {},
) {
  const token = await readFile(join(directory, 'control-token'), 'utf8')
  const response = await fetch(`${origin}/control/${action}`, {
    method: 'POST',
    headers: { 'x-control-token': token },
    body: JSON.stringify(values),
  })
  if (!response.ok) throw new Error(`control ${action}: ${response.status}`)
  return (await response.json()) as { orders: ReceivedOrder[] }
}

async function launch(directory: string, seed: string) {
  const program = fileURLToPath(new URL('main.ts', import.meta.url))
  const child = spawn(
    process.execPath,
    [program, '--data', basename(directory), '--port', '0', '--seed', seed],
    {
      cwd: dirname(directory),
      stdio: ['ignore', 'pipe', 'inherit', 'ipc'],
    },
  )
  const lines = createInterface({ input: child.stdout! })
  const [origin] = (await Promise.race([
    once(lines, 'line'),
    once(child, 'exit').then(([code]) => {
      throw new Error(`The local cloud ended with ${code} before it was ready.`)
    }),
  ])) as [string]
  return { child, origin }
}

/** What the app says in every request, whatever it asks. */
const spoken = ({ origin }: { origin: string }) => ({
  origin,
  'content-type': 'application/json',
  'x-workspace-project': 'default',
  'x-quorvex-workspace': '1',
})

/** A stranger's request. */
export const askCloud = (cloud: { origin: string }, path: string, body: object) =>
  fetch(new URL(path, cloud.origin), { method: 'POST', headers: spoken(cloud), body: JSON.stringify(body) })

/** A signed-in user who talks to the service directly. */
export async function signIn(cloud: { origin: string }, email = 'test@example.com') {
  const response = await askCloud(cloud, '/api/imagine/email/verify-code', { email, code: '123456' })
  const { session } = (await response.json()) as {
    session: { csrf: string; user: { email: string; points: number } }
  }
  const cookie = response.headers.getSetCookie()[0]!.split(';')[0]!

  async function send(method: string, path: string, body?: BodyInit | object, headers: HeadersInit = {}) {
    const raw = body === undefined || typeof body === 'string' || ArrayBuffer.isView(body)
    return fetch(new URL(path, cloud.origin), {
      method,
      headers: { ...spoken(cloud), cookie, 'x-csrf-token': session.csrf, ...headers },
      body: raw ? (body as BodyInit | undefined) : JSON.stringify(body),
    })
  }
  return {
    session,
    cookie,
    send,
    /** The JSON reply with its status beside it. */
    // eslint-disable-next-line @typescript-eslint/no-explicit-any -- a test reads just what it expects
    async ask(method: string, path: string, body?: BodyInit | object, headers?: HeadersInit): Promise<any> {
      const reply = await send(method, path, body, headers)
      return { httpStatus: reply.status, ...((await reply.json()) as object) }
    },
  }
}
