import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type DesktopRuntimeOptions, startDesktopRuntime } from './index.ts'

/** Starts the local server without a window, in a folder of its own that goes away when it stops. */
export async function startTestRuntime(options: Partial<DesktopRuntimeOptions> = {}) {
  const folder = await mkdtemp(join(tmpdir(), 'quorvex-runtime-'))
  const webRoot = join(folder, 'page')
  await mkdir(join(webRoot, 'assets'), { recursive: true })
  await writeFile(join(webRoot, 'index.html'), '<!doctype html><title>Quorvex</title>')

  const runtime = await startDesktopRuntime({
    directory: folder,
    webRoot,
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
  })
  return {
    ...runtime,
    webRoot,
    /** A request as the window sends it. */
    request: (path: string, init: RequestInit = {}) =>
      fetch(new URL(path, runtime.address), {
        ...init,
        headers: { cookie: `quor_desktop=${runtime.token}`, ...init.headers },
      }),
    async stop() {
      await runtime.stop()
      await rm(folder, { recursive: true, force: true })
    },
  }
}
