import { join } from 'node:path'
import { writePreloadFiles } from '#shell/electron/preload-files'
import { pageBridge } from './bridge/page-bridge.ts'
import { dragHelperBridge } from './bridge/permission-drag-helper.ts'

/** Where the first scripts of Electron's pages are, from the app's root. */
export const PRELOADS = 'dist/preload'

const systems = ['darwin', 'win32'] as const
const bridges = [
  dragHelperBridge,
  ...systems.map(platform => pageBridge({ platform, systemTitleBar: false })),
]

// Staging runs this module as the app will have it: translated once more, its text would be another.
if (import.meta.main) writePreloadFiles(join(import.meta.dirname, '../../..', PRELOADS), bridges)
