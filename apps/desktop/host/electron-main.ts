// Where the app starts in Electron, and the only module that may import it: on plain Node that starts a download.
// Electron gets ready once this module has run, so nothing here waits.

import { createRequire } from 'node:module'
import { join, resolve } from 'node:path'
import electron from 'electron'
import { createElectronShell } from '#shell/electron/index'
import { PRELOADS } from './electron-preloads.ts'
import { engineSwitches } from './engine-switches.ts'
import { createSessionFetch, type OpenRequest } from './session-fetch.ts'
import { readHostSettings } from './settings.ts'
import { startDesktop } from './start.ts'
import { readAppManifest } from './updates/app-manifest.ts'

const { app, net, session } = electron
const require = createRequire(import.meta.url)
const root = join(import.meta.dirname, '../../..')
const manifest = readAppManifest(root)
const packaged = app.isPackaged
const ownFolder = packaged ? undefined : process.env.QUOR_DESKTOP_USER_DATA_DIR

const shell = createElectronShell(electron, {
  name: packaged ? manifest.productName : `${manifest.name}-dev`,
  resources: packaged ? process.resourcesPath : join(root, 'resources'),
  preloads: join(root, PRELOADS),
  userData: ownFolder && resolve(ownFolder),
  userAgent: `quorvex-desktop${packaged ? '' : '-dev'}/${manifest.version}`,
  switches: engineSwitches(process.platform),
})

/** In memory, and apart from the window's: no cookie of one reaches the other. */
const openRequest: OpenRequest = options =>
  net.request({ ...options, session: session.fromPartition('quor-cloud') }) as never
const sessionFetch = createSessionFetch(openRequest)

void startDesktop(
  shell,
  readHostSettings(process.env, { manifest, webRoot: join(root, 'dist/page'), packaged }),
  {
    // the local server starts beside Electron, and may send first
    requestFetch: (...request) => app.whenReady().then(() => sessionFetch(...request)),
    loadPackageUpdater: async () => require('electron-updater').autoUpdater,
  },
)
