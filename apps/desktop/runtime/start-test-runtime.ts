import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { DesktopRuntimeOptions } from './desktop-runtime.ts'
import { areas } from './areas.ts'
import { startServer } from './server.ts'

/** Starts the local server without a window, in a folder of its own that goes away when it stops. */
export async function startTestRuntime(options: Partial<DesktopRuntimeOptions> = {}, areaTable = areas) {
  const folder = await mkdtemp(join(tmpdir(), 'quorvex-runtime-'))
  const webRoot = join(folder, 'page')
  await mkdir(join(webRoot, 'assets'), { recursive: true })
  await writeFile(join(webRoot, 'index.html'), '<!doctype html><title>Quorvex</title>')

  const { KVT_MEDIA_ROOT: mediaRoot = '' } = process.env
  process.env.KVT_MEDIA_ROOT = join(options.directory ?? folder, 'projects')
  const runtime = await startServer(
    {
      directory: folder,
      restoredFolder: join(folder, 'Restored'),
      webRoot,
      packaged: false,
      credentialProtection: 'local-key',
      getSafeStorage: () => {
        throw new Error('The system protects nothing here')
      },
      origin: 'https://cloud.invalid',
      requestFetch: async () => {
        throw new TypeError('fetch failed')
      },
      native: {
        changeSession: async apply => apply(),
        reveal() {},
        trash: path => rm(path, { recursive: true }),
        save: async () => false,
      },
      ...options,
    },
    areaTable,
  )
  /** A request as the window sends it. */
  const request = (path: string, init: RequestInit = {}) =>
    fetch(new URL(path, runtime.address), {
      ...init,
      headers: {
        cookie: `quor_desktop=${runtime.token}`,
        'accept-language': 'zh-CN',
        ...init.headers,
      },
    })
  return {
    ...runtime,
    directory: folder,
    webRoot,
    request,
    /** A request that asks and answers in JSON. */
    async ask(method: string, path: string, body?: unknown) {
      const reply = await request(path, {
        method,
        headers: { origin: runtime.address, 'x-quorvex-workspace': '1' },
        body: body === undefined ? undefined : JSON.stringify(body),
      })
      return { status: reply.status, body: await reply.json() }
    },
    async stop() {
      await runtime.stop()
      process.env.KVT_MEDIA_ROOT = mediaRoot
      await rm(folder, { recursive: true, force: true })
    },
  }
}
