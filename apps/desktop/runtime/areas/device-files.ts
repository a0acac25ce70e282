/*
 * Turns paths the page knows into places on this device and asks the native side to reveal them.
 * Workspace files are found through localFiles, device paths through locateDevicePath, and
 * restored work through restored. The computer's cancel and stop are handed on for a change of
 * account and for shutdown.
 */
import { homedir } from 'node:os'
import { locateDevicePath } from '#adapters/device/device-path'
import { deviceFilesApi } from '#contracts/api/device-files'
import { displayPath } from '#runtime-core/display-path'
import type { Area } from '#runtime-core/http/routes'
import { apiRoutes } from '#runtime/api-routes'
import { routeTable } from '#runtime/route-table'
import type { RuntimeServices } from '#runtime/services'

/** Shows the page where files are on this device, and opens their folders. Agents' work here ends with the account. */
export function createDeviceFilesArea({ computer, localFiles, restored, options }: RuntimeServices): Area {
  // Read once, when the area is created. APPDATA is normally set on Windows only.
  const folders = { home: homedir(), appData: process.env.APPDATA ?? '' }

  return {
    accountChanged: computer.cancel,
    stop: computer.stop,
    handle: routeTable(
      apiRoutes(deviceFilesApi, {
        async locate({ path: file, project, prepare }) {
          const { path, copy } = await localFiles(file, project || undefined, { prepare })
          return { path, display: displayPath(path, folders), copy }
        },
        async reveal({ path, project }) {
          // Always asks for preparation, where locate leaves that choice to its caller.
          const file = await localFiles(path, project || undefined, { prepare: true })
          options.native.reveal(file.path)
          return { copy: file.copy }
        },
        async devicePath({ path, action }) {
          const found = await locateDevicePath(path, computer.status().directory)
          if (action === 'reveal') options.native.reveal(found.path)
          return found
        },
        async restored() {
          const place = await restored.news()
          return { place: place ? displayPath(place, folders) : null }
        },
        async settleRestored({ show }) {
          // Has to be read before settle. Settling happens whether or not the place is shown, but
          // not if revealing it throws, so the news is then still unsettled.
          const place = await restored.news()
          if (show && place) options.native.reveal(place)
          await restored.settle()
          return { ok: true }
        },
      }),
    ),
  }
}
