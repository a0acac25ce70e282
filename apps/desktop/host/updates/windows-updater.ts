import type { AppUpdater, UpdateInfo } from 'electron-updater'
import { failure } from '#contracts/errors'
import { WINDOWS_DOWNLOAD } from './app-manifest.ts'
import { assertSafeFeed } from './feed.ts'
import { pickWindowsInstaller, type ReleaseFile } from './release-description.ts'
import { newerDesktopRelease, type Release } from './release-order.ts'
import type { SystemUpdater, UpdateState } from './update-state.ts'

/** Checks, fetches and runs the installers that the packager makes. */
export type PackageUpdater = AppUpdater

export type WindowsUpdaterOptions = {
  feed: string
  /** The package updater finds the feed by itself, in the file that packing wrote. */
  packedFeed: boolean
  running: Release
  load(): Promise<PackageUpdater>
  state: UpdateState
  /** Saves, and ends the app by `then`. */
  quit(then: () => void): Promise<void>
}

/**
 * Updates on Windows are the package updater's work. It goes by versions alone, so a new build of the running version
 * is offered here, for the user to fetch.
 */
export function createWindowsUpdater(options: WindowsUpdaterOptions): SystemUpdater {
  const { feed, running, state } = options
  let manualAddress = feed + WINDOWS_DOWNLOAD
  let loading: Promise<PackageUpdater | null> | undefined

  async function load() {
    try {
      const updater = await options.load()
      if (!options.packedFeed) updater.setFeedURL({ provider: 'generic', url: feed })
      updater.autoDownload = true
      updater.autoInstallOnAppQuit = false
      updater.logger = null // its failures come as events, too
      refuseUnsafeAddresses(updater)
      reportTo(state, updater)
      return updater
    } catch (error) {
      console.error(`Quorvex更新模块不可用：${(error as Error).message}`)
      return null
    }
  }
  const packageUpdater = () => (loading ??= load())

  function offerBuild({ version, files, build }: UpdateInfo & { build?: unknown }) {
    const sameVersion = state.status.state === 'latest' && version === running.version
    if (!sameVersion || !newerDesktopRelease({ version, build }, running)) return
    const installer = pickWindowsInstaller(files as ReleaseFile[])
    const address = installer && URL.parse(installer.url, feed)
    if (!address) throw failure('更新源缺少有效的 Windows 安装包', 502)
    manualAddress = address.href
    state.change({ canInstall: false, state: 'available', version, percent: null })
  }

  return {
    async check() {
      const updater = await packageUpdater()
      if (!updater) return state.change({ canCheck: false, state: 'idle' })
      const result = await updater.checkForUpdates()
      if (result?.isUpdateAvailable) await result.downloadPromise
      else if (result) offerBuild(result.updateInfo)
    },
    async install() {
      const updater = await packageUpdater()
      await options.quit(() => updater?.quitAndInstall(true, true))
      return true
    },
    manualAddress: () => manualAddress,
  }
}

function reportTo({ change }: UpdateState, updater: PackageUpdater) {
  updater.on('checking-for-update', () => change({ state: 'checking', version: null, percent: null }))
  updater.on('update-not-available', () =>
    change({ canInstall: true, state: 'latest', version: null, percent: null }),
  )
  updater.on('update-available', ({ version }) =>
    change({ canInstall: true, state: 'available', version, percent: null }),
  )
  updater.on('download-progress', ({ percent }) =>
    change({ state: 'downloading', percent: Math.min(Math.max(Math.round(percent), 0), 100) }),
  )
  updater.on('update-downloaded', ({ version }) => change({ state: 'ready', version, percent: 100 }))
  updater.on('error', error => {
    console.error(`Quorvex更新检查失败：${error.message}`)
    change({ state: 'failed', percent: null })
  })
}

/** The package updater follows any address and redirect that a feed names; each of its requests passes here. */
function refuseUnsafeAddresses(updater: PackageUpdater) {
  type Request = { protocol?: string; hostname?: string; port?: number | string }
  const { httpExecutor } = updater as unknown as {
    httpExecutor: { createRequest(request: Request, callback: unknown): unknown }
  }
  const createRequest = httpExecutor.createRequest.bind(httpExecutor)
  httpExecutor.createRequest = (request, callback) => {
    assertSafeFeed(`${request.protocol ?? 'https:'}//${request.hostname}`)
    return createRequest(request, callback)
  }
}
