/*
 * Two kinds of page data share the desktop_meta table behind read and save routes. The settings
 * are one JSON row that each save replaces whole. The memory has a row per key under a common
 * prefix, so a save overwrites the keys it is sent and leaves the others.
 */
import { appSettingsApi, pageMemoryApi } from '#contracts/api/settings'
import { recordOf } from '#contracts/json'
import type { Area } from '#runtime-core/http/routes'
import { pageRoutes } from '#runtime/api-routes'
import { routeTable } from '#runtime/route-table'
import type { RuntimeServices } from '#runtime/services'

const KEY = 'app-settings'
const SETTINGS_BYTES = 4 * 1024 * 1024

const MEMORY = 'memory:'
/** The page's own storage takes no more. */
const MEMORY_BYTES = 16 * 1024 * 1024

/** Keeps the page's settings, and what it remembers besides, so that both outlive the page's own storage. */
export function createSettingsArea({ store }: RuntimeServices): Area {
  const settingsRoutes = pageRoutes(
    appSettingsApi,
    {
      async read() {
        const row = await store.get<{ value: string }>('SELECT value FROM desktop_meta WHERE key = ?', KEY)
        // A missing row and a saved null read the same: both give null.
        return { settings: row ? JSON.parse(row.value) : null }
      },
      async save({ settings = null }) {
        await store.run('INSERT OR REPLACE INTO desktop_meta VALUES (?, ?)', KEY, JSON.stringify(settings))
      },
    },
    SETTINGS_BYTES,
  )
  const memoryRoutes = pageRoutes(
    pageMemoryApi,
    {
      async read() {
        // SQL counts characters from 1, so the 7 of the prefix make the key start at 8. In ASCII
        // ';' follows ':', which bounds the range to keys with the prefix.
        const rows = await store.all<{ key: string; value: string }>(
          `SELECT substr(key, ${MEMORY.length + 1}) AS key, value FROM desktop_meta WHERE key > '${MEMORY}' AND key < 'memory;'`,
        )
        return { values: Object.fromEntries(rows.map(({ key, value }) => [key, value])) }
      },
      async save({ values }) {
        // One statement writes all entries, and those whose value isn't a string are skipped.
        await store.run(
          `INSERT OR REPLACE INTO desktop_meta SELECT '${MEMORY}' || key, value FROM json_each(?) WHERE type = 'text'`,
          JSON.stringify(recordOf(values)),
        )
      },
    },
    MEMORY_BYTES,
  )
  return { handle: routeTable({ ...settingsRoutes, ...memoryRoutes }) }
}
