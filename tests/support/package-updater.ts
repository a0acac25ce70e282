/*
 * Runs electron-updater's `NsisUpdater` without Electron around it. An adapter made by hand gives
 * it the version and keeps its paths inside the given folder, and `install` takes the place of
 * `quitAndInstall`, so no installer is started.
 */
import { writeFileSync } from 'node:fs'
import { request as requestOverHttp } from 'node:http'
import { join } from 'node:path'
import { NsisUpdater } from 'electron-updater'
import type { AppAdapter } from 'electron-updater/out/AppAdapter.js'
import { ElectronHttpExecutor } from 'electron-updater/out/electronHttpExecutor.js'

type Build = {
  version: string
  folder: string
  /** Stands for the installer, which ends the app. */
  install?: () => void
}

/** The real updater of Windows builds, which asks the network through Node. */
export function createPackageUpdater({ version, folder, install = () => {} }: Build) {
  const appUpdateConfigPath = join(folder, 'app-update.yml')
  writeFileSync(appUpdateConfigPath, 'provider: generic\nurl: https://updates.example/\n')
  const app: AppAdapter = {
    version,
    name: 'Quorvex',
    isPackaged: true,
    appUpdateConfigPath,
    userDataPath: folder,
    baseCachePath: folder,
    whenReady: () => Promise.resolve(),
    relaunch() {},
    quit() {},
    onQuit() {},
  }
  const updater = new NsisUpdater(null, app)
  const httpExecutor = new ElectronHttpExecutor()
  // Replaced on the executor before it is handed to the updater. Node's `http` speaks no TLS, so
  // the feed has to be a plain http address.
  httpExecutor.createRequest = (options, callback) => requestOverHttp(options, callback) as never
  return Object.assign(updater, { httpExecutor, quitAndInstall: install })
}
