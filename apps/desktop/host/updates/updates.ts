import { join } from 'node:path'
import type { UpdateStatus } from '#contracts/desktop/bridge'
import { failure } from '#contracts/errors'
import type { Clock } from './clock.ts'
import { createMacUpdater } from './mac-updater.ts'
import type { Release } from './release-order.ts'
import { watchDesktopReleases } from './release-watch.ts'
import { createUpdateState } from './update-state.ts'
import { createWindowsUpdater, type PackageUpdater } from './windows-updater.ts'

export type UpdateOptions = {
  platform: NodeJS.Platform
  arch: string
  packaged: boolean
  disabled: boolean
  running: Release & { version: string }
  /** The folder of the releases; ends in "/". */
  feed: string
  /** The feed is the one that packing wrote into the app. */
  packedFeed: boolean
  executable: string
  userData: string
  fetch: typeof globalThis.fetch
  clock: Clock
  loadPackageUpdater(): Promise<PackageUpdater>
  onChange(status: UpdateStatus): void
  openExternal(address: string): Promise<void>
  /** Saves, stops the server and calls `then`. */
  quit(then: () => void): Promise<void>
  /** Ends the desktop side. */
  end(): void
}

export type Updates = ReturnType<typeof createUpdates>

/** Whether an app finds new versions by itself. Such an app keeps running when its window is closed. */
export const hasUpdates = ({
  platform,
  packaged,
  disabled,
}: Pick<UpdateOptions, 'platform' | 'packaged' | 'disabled'>) =>
  packaged && !disabled && (platform === 'darwin' || platform === 'win32')

/** Keeps an installed app current: what the page may ask, and what it is told. */
export function createUpdates(options: UpdateOptions) {
  const { platform, packaged, disabled, running, feed, fetch, clock, userData } = options
  const { onChange } = options
  const canInstall = platform === 'win32' // on macOS that hangs on the release
  const state = createUpdateState(running.version, { canCheck: !disabled, canInstall, onChange })
  const access = { fetch, clock }
  const common = { ...options, state, access }
  const updater =
    platform === 'win32'
      ? createWindowsUpdater({ ...common, load: options.loadPackageUpdater })
      : createMacUpdater({ ...common, folder: join(userData, 'desktop-update') })
  let checking: Promise<void> | null = null
  let installing = false

  async function runCheck() {
    try {
      await updater.check()
    } catch (error) {
      console.error(`桌面更新失败：${(error as Error).message}`)
      state.change({ state: 'failed', percent: null })
    }
  }

  async function check() {
    if (!packaged) state.change({ state: 'dev', version: null, percent: null })
    else if (state.status.canCheck && !installing)
      await (checking ??= runCheck().finally(() => (checking = null)))
    return state.status
  }

  async function openPage() {
    const address = updater.manualAddress()
    // the feed names it, and the system would open anything
    if (/^https?:\/\//i.test(address)) await options.openExternal(address)
  }

  async function download() {
    const { state: step, canInstall } = state.status
    if (checking) return check()
    if (step === 'available' && !canInstall) await openPage()
    else if (step !== 'ready') return check()
    return state.status
  }

  async function install() {
    if (installing) return
    const { state: step, canInstall } = state.status
    if (step !== 'ready' || !canInstall) throw failure('Verified update not ready', 409)
    installing = true
    try {
      if (!(await updater.install())) await openPage()
    } finally {
      installing = false
    }
  }

  return {
    status: () => state.status,
    check,
    download,
    install,
    openPage,
    /** Checks at each release that the feed announces. Answers how to stop. */
    watch() {
      if (!hasUpdates(options)) return () => {}
      const system = platform === 'darwin' ? 'mac' : 'windows'
      return watchDesktopReleases(
        `${feed}events/${system}`,
        async () => {
          const { state: step, canCheck } = await check()
          return !(step === 'failed' && canCheck && !installing)
        },
        access,
      )
    },
  }
}
