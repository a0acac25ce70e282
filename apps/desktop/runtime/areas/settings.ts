import type { Area } from '#runtime-core/routes'
import { assertWorkspaceRequest } from '#runtime-core/workspace-request'
import { routeTable } from '#runtime/route-table'
import type { RuntimeServices } from '#runtime/services'

const KEY = 'app-settings'
const SETTINGS_BYTES = 4 * 1024 * 1024

/** Keeps the page's settings record, so that it outlives the page's own storage. */
export function createSettingsArea({ store }: RuntimeServices): Area {
  return {
    handle: routeTable({
      'GET /api/imagine/app-settings': async () => {
        const row = await store.get<{ value: string }>('SELECT value FROM desktop_meta WHERE key = ?', KEY)
        return { ok: true, settings: row ? JSON.parse(row.value) : null }
      },
      'PUT /api/imagine/app-settings': async ({ request, helpers }) => {
        assertWorkspaceRequest(request, helpers)
        const { settings = null } = (await helpers.readJson(request, SETTINGS_BYTES)) as {
          settings?: unknown
        }
        await store.run('INSERT OR REPLACE INTO desktop_meta VALUES (?, ?)', KEY, JSON.stringify(settings))
        return { ok: true }
      },
    }),
  }
}
