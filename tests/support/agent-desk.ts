import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, vi } from 'vitest'
import { filterAsync } from '#contracts/sequential'
import { areas } from '#runtime/areas'
import type { RuntimeServices } from '#runtime/services'
import { startTestRuntime } from '#runtime/start-test-runtime'
import { startTestCloud } from '#tools/local-cloud/testing'
import { agentClient } from './agent-client.ts'

type Said = {
  role?: string
  type?: string
  content?: string | { type: string; text?: string; image_url?: string }[]
  output?: unknown
}

/** What a model was asked, in the Responses protocol. */
export type ModelRequest = { instructions: string; input: Said[]; tools?: { name: string }[]; model: string }

/** The texts of the user and of the model in a request. */
export const spokenIn = ({ input }: ModelRequest) =>
  input.flatMap(({ role, content = '' }) =>
    !role ? [] : typeof content === 'string' ? content : content.map(part => part.text ?? '').join(''),
  )

/** The local server and the local cloud for the tests of one file, with somebody signed in. */
export function useAgentDesk() {
  const desk = {} as Awaited<ReturnType<typeof start>>
  beforeAll(async () => void Object.assign(desk, await start()), 60_000)
  afterAll(async () => {
    await desk.runtime?.stop()
    await desk.cloud?.stop()
  })
  return desk
}

async function start() {
  vi.stubEnv('QUOR_ALLOW_INSECURE_CLOUD_ORIGIN', '1')
  vi.stubEnv('QUOR_AGENT_RETRY_DELAY_MS', '20')
  const cloud = await startTestCloud()
  const asked: ModelRequest[] = []
  const send = fetch // a test may put the page's in its place
  const requestFetch: typeof fetch = (url, init) => {
    if (String(url).endsWith('/model/responses')) asked.push(JSON.parse(String(init!.body)))
    return send(url, init)
  }
  let services!: RuntimeServices
  const runtime = await startTestRuntime({ origin: cloud.origin, requestFetch }, [
    ...areas,
    all => ((services = all), {}),
  ])
  const client = agentClient(runtime)
  await client.signIn()
  const { files } = services
  return {
    ...client,
    cloud,
    runtime,
    services,
    asked,
    put: (path: string, content: string | Uint8Array | object, mime = 'application/json') =>
      files.upsert(
        path,
        mime,
        content instanceof Uint8Array
          ? content
          : Buffer.from(typeof content === 'string' ? content : JSON.stringify(content)),
      ),
    stored: async (path: string) => JSON.parse(String((await files.read(path)).bytes)),
    /** Anywhere in the data folder, the databases too. */
    async filesHolding(text: string) {
      const all = await readdir(runtime.directory, { recursive: true })
      return filterAsync(all, async name =>
        (await readFile(join(runtime.directory, name)).catch(() => '')).includes(text),
      )
    },
    paths: async (project?: string) => (await files.list(project)).map(({ path }) => path),
  }
}
