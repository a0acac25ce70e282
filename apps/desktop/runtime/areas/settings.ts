import { recordOf } from '#contracts/json'
import type { Area } from '#runtime-core/routes'
import { assertWorkspaceRequest } from '#runtime-core/workspace-request'
import { routeTable } from '#runtime/route-table'
import type { RuntimeServices } from '#runtime/services'

const KEY = 'app-settings'
const SETTINGS_BYTES = 4 * 1024 * 1024

const MEMORY = 'memory:'
/** The page's own storage takes no more. */
const MEMORY_BYTES = 16 * 1024 * 1024

/** Keeps the page's settings, and what it remembers besides, so that both outlive the page's own storage. */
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
      'GET /api/imagine/page-memory': async () => {
        const rows = await store.all<{ key: string; value: string }>(
          `SELECT substr(key, ${MEMORY.length + 1}) AS key, value FROM desktop_meta WHERE key > '${MEMORY}' AND key < 'memory;'`,
        )
        return { values: Object.fromEntries(rows.map(({ key, value }) => [key, value])) }
      },
      'PUT /api/imagine/page-memory': async ({ request, helpers }) => {
        assertWorkspaceRequest(request, helpers)
        const { values } = (await helpers.readJson(request, MEMORY_BYTES)) as { values?: unknown }
        await store.run(
          `INSERT OR REPLACE INTO desktop_meta SELECT '${MEMORY}' || key, value FROM json_each(?) WHERE type = 'text'`,
          JSON.stringify(recordOf(values)),
        )
        return { ok: true }
      },
    }),
  }
}
