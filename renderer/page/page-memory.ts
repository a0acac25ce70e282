import { pageMemoryApi } from '#contracts/api/settings'
import { listOf, parseJson } from '#contracts/json'
import { ask } from '#renderer/requests'
import { onPageSave } from './page-saves.ts'

// What is nice to find again, such as where a view stood or what was being written. The page's own storage answers at
// once, but the browser writes it late, and keeps one for each port: the main process has a copy.

/** Without a storage, or with a full one, work goes on. */
export function recall(key: string) {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

export function recallKeys(beginning: string) {
  try {
    return Object.keys(localStorage).filter(key => key.startsWith(beginning))
  } catch {
    return []
  }
}

export function remember(key: string, value: string) {
  try {
    localStorage.setItem(key, value)
  } catch {
    // the next start begins without it
  }
  copySoon(key, value)
}

export function forget(key: string) {
  try {
    localStorage.removeItem(key)
  } catch {
    // without a storage there is nothing to forget
  }
  copySoon(key, FORGOTTEN)
}

/** Whatever else is found there reads as an empty list. */
export const recallList = (key: string) => listOf(parseJson(recall(key) ?? ''))

export function rememberList<Item>(key: string, list: Item[]) {
  remember(key, JSON.stringify(list))
  return list
}

/** When the last copy was made: both sides have it, and the newer one counts. */
const COPIED_AT = 'quorvex.page-memory'
const FORGOTTEN = ''
/** As much as a crash may take. */
const COPY_AFTER_MS = 2000

const patience = (ms: number) => ({ anyAccount: true, signal: AbortSignal.timeout(ms) })

/** What isn't copied yet. */
let changes: Record<string, string> = {}
let timer: ReturnType<typeof setTimeout> | undefined
/** Only then is anything copied: an empty storage must not pass for one in which all was forgotten. */
let isRead = false

/** Brings back what this storage has lost or never had. */
export async function loadPageMemory() {
  onPageSave(copyNow)
  await readCopy()
}

async function readCopy() {
  try {
    const { values } = await ask(pageMemoryApi.read, {}, patience(3000))
    if (isRead) return
    isRead = true
    takeOver(values)
  } catch {
    timer ??= setTimeout(copyNow, COPY_AFTER_MS) // the page goes on with what it has
  }
}

function takeOver(values: Record<string, string>) {
  const isNewer = Number(values[COPIED_AT]) > Number(recall(COPIED_AT))
  for (const [key, value] of Object.entries(values)) {
    const own = recall(key) ?? FORGOTTEN
    if (own === value || key in changes) continue
    if (!isNewer) copySoon(key, own)
    else if (value === FORGOTTEN) localStorage.removeItem(key)
    else localStorage.setItem(key, value)
  }
}

function copySoon(key: string, value: string) {
  changes[key] = value
  timer ??= setTimeout(copyNow, COPY_AFTER_MS)
}

async function copyNow() {
  clearTimeout(timer)
  timer = undefined
  if (!isRead) await readCopy()
  if (!isRead || !Object.keys(changes).length) return
  const copiedAt = String(Math.max(Date.now(), Number(recall(COPIED_AT)) + 1)) // also when the clock was set back
  const values = { ...changes, [COPIED_AT]: copiedAt }
  changes = {}
  try {
    localStorage.setItem(COPIED_AT, copiedAt)
    await ask(pageMemoryApi.save, { values }, patience(10_000))
  } catch {
    changes = { ...values, ...changes } // goes with the next
  }
}
