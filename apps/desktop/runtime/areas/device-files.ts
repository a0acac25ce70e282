import { homedir } from 'node:os'
import { locateDevicePath } from '#adapters/device/device-path'
import type { JsonRecord } from '#contracts/json'
import { displayPath } from '#runtime-core/display-path'
import type { Area } from '#runtime-core/routes'
import { type RouteCall, routeTable } from '#runtime/route-table'
import type { RuntimeServices } from '#runtime/services'

/** Shows the page where files are on this device, and opens their folders. Agents' work here ends with the account. */
export function createDeviceFilesArea({ computer, localFiles, options }: RuntimeServices): Area {
  const body = async ({ request, helpers }: RouteCall) => (await helpers.readJson(request)) as JsonRecord
  const locate = ({ path, project }: JsonRecord, prepare: boolean) =>
    localFiles(String(path), project ? String(project) : undefined, { prepare })
  const folders = { home: homedir(), appData: process.env.APPDATA ?? '' }

  return {
    accountChanged: computer.cancel,
    stop: computer.stop,
    handle: routeTable({
      'POST /api/desktop/local-path': async call => {
        const request = await body(call)
        const { path, copy } = await locate(request, request.prepare === true)
        return { path, display: displayPath(path, folders), copy }
      },
      'POST /api/desktop/reveal': async call => {
        const { path } = await locate(await body(call), true)
        options.native.reveal(path)
        return { ok: true }
      },
      'POST /api/desktop/device-path': async call => {
        const { path, action } = await body(call)
        const found = await locateDevicePath(path, computer.status().directory)
        if (action === 'reveal') options.native.reveal(found.path)
        return found
      },
    }),
  }
}
