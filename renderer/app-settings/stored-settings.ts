import { isRecord, type JsonRecord } from '#contracts/json'

const ADDRESS = '/api/imagine/app-settings'
const headers = { 'content-type': 'application/json', 'x-quorvex-workspace': '1' }

/** The main process's copy of the settings: null when it has none, nothing when it couldn't be read. */
export async function fetchAppSettings(): Promise<JsonRecord | null | undefined> {
  try {
    const reply = await fetch(ADDRESS, { cache: 'no-store', headers, signal: AbortSignal.timeout(5000) })
    const body: unknown = await reply.json()
    if (!reply.ok || !isRecord(body) || body.ok !== true) return undefined
    return isRecord(body.settings) ? body.settings : null
  } catch {
    return undefined // the page has a copy of its own
  }
}

/** Whether the main process has them now, or never will: only a full disk and a lost request are worth another try. */
export async function saveAppSettings(settings: JsonRecord) {
  const body = JSON.stringify({ settings })
  const signal = AbortSignal.timeout(10_000)
  const reply = await fetch(ADDRESS, { method: 'PUT', headers, body, signal }).catch(() => undefined)
  return reply !== undefined && reply.status < 500
}
