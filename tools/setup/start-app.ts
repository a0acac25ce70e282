import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { searchAddress } from '#tools/local-cloud/search/address'
import { builtPage } from './page-build.ts'

/** Always the same, so that an account signed in today still has its service tomorrow. */
const CLOUD_PORT = 28470
const CLOUD_ORIGIN = `http://127.0.0.1:${CLOUD_PORT}`

/** Runs the app until it ends, with a cloud service on this machine unless another one is set. */
export async function startApp(args: string[]) {
  const ownCloud = !process.env.QUOR_CLOUD_ORIGIN
  const env = ownCloud && {
    QUOR_WEB_SEARCH_URL: process.env.QUOR_WEB_SEARCH_URL || searchAddress(CLOUD_ORIGIN),
    QUOR_CLOUD_ORIGIN: CLOUD_ORIGIN,
    QUOR_ALLOW_INSECURE_CLOUD_ORIGIN: '1',
  }
  const program = process.platform === 'linux' ? ['apps/desktop/host/main.ts'] : await prepareElectron()
  const app = spawn(process.execPath, [...program, ...args], {
    stdio: 'inherit',
    env: { ...process.env, ...env },
  })
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => app.kill(signal))
  const ended = once(app, 'exit')
  // starts beside the app, which takes longer until it needs it
  const stopCloud = ownCloud ? await openLocalCloud().catch(giveUp) : undefined
  const [code] = await ended
  await stopCloud?.()
  process.exit(code ?? 1)

  function giveUp(error: unknown): never {
    app.kill()
    throw error
  }
}

/** Electron reads no TypeScript, so it gets the app as a package would hold it; the packages it finds above. */
async function prepareElectron() {
  const { stageApp } = await import('#scripts/stage')
  const folder = join(process.cwd(), '.build/desk')
  stageApp(process.cwd(), { folder, page: builtPage(), packages: false })
  return ['node_modules/electron/cli.js', folder]
}

/** Answers what stops it again. */
async function openLocalCloud() {
  const { startCloud } = await import('#tools/local-cloud/cloud')
  try {
    const cloud = await startCloud({ directory: '.build/local-cloud', port: CLOUD_PORT })
    console.log(`Local cloud at ${cloud.origin}: sign in with any e-mail address and the code 123456.`)
    return cloud.stop
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
    // the app runs already, and this start only brings its window to the front
    return undefined
  }
}
