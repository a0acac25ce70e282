import type { JsonRecord } from '#contracts/json'
import { get, put } from './endpoint.ts'

const SETTINGS = '/api/imagine/app-settings'

/** The page's settings, of whatever account; null as long as none were saved. */
export const appSettingsApi = {
  read: get(SETTINGS).gives<{ settings: JsonRecord | null }>(),
  save: put(SETTINGS).takes<{ settings: JsonRecord }>().gives(),
}

const MEMORY = '/api/imagine/page-memory'

/** What the page remembers besides, by its keys. A save leaves the keys alone that it doesn't name. */
export const pageMemoryApi = {
  read: get(MEMORY).gives<{ values: Record<string, string> }>(),
  save: put(MEMORY).takes<{ values: Record<string, string> }>().gives(),
}
