import type { DesktopRuntime, DesktopRuntimeOptions } from './desktop-runtime.ts'

export type * from './desktop-runtime.ts'
export { setRuntimeEnvironment } from '#runtime-core/environment'

/** Starts the local server. Its modules load only now, so all of them see the environment that was set before. */
export async function startDesktopRuntime(options: DesktopRuntimeOptions): Promise<DesktopRuntime> {
  const { startServer } = await import('./server.ts')
  return startServer(options)
}
