import { readFileSync } from 'node:fs'
import { join } from 'node:path'

/** What the app knows of itself: fields of the `package.json` at its root, which packing completes. */
export type AppManifest = {
  /** Names the app while it runs from its sources. */
  name: string
  /** Names the packaged app, its bundle and its user-data folder. */
  productName: string
  version: string
  /** Tells builds of one version apart: a positive whole number, 0 for the sources. */
  desktopBuild: number
  /** What keeps the credentials' key on macOS: a file of the app's own, or the system. */
  macCredentialProtection: 'local-key' | 'system'
  /** The product's own site, where the cloud service and the updates are unless a setting says otherwise. */
  webOrigin: string
}

/** `root` is the folder that holds `apps` and `packages`, of the sources as of the packaged app. */
export function readAppManifest(root: string): AppManifest {
  return { ...sourceDefaults, ...JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')) }
}

const sourceDefaults = {
  productName: 'Quorvex',
  desktopBuild: 0,
  macCredentialProtection: 'system',
  webOrigin: 'https://quorvex.example',
}

/** Where a site keeps the releases; packing writes it into the app, and the host falls back to it. */
export const updateFeedOf = (webOrigin: string) => `${webOrigin}/desktop-downloads/updates/`

/** By this name the app offers its installer when a feed names no other. */
export const WINDOWS_DOWNLOAD = 'quorvex-desktop-windows.exe'
