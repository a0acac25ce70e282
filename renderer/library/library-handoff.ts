import { failure } from '#contracts/errors'
import { isRecord } from '#contracts/json'
import type { LibraryImage } from '#contracts/api/library'

/** What the user takes from the inspiration library to the canvas. */
export type LibrarySelection =
  | { type: 'prompt'; text: string }
  | { type: 'reference'; images: LibraryImage[] }
  | { type: 'video'; sources: string[] }

/** Carries a selection from the library's page to the studio's, within one tab and for ten minutes. */
export type LibraryHandoff = {
  handoffId: string
  createdAt: number
  expiresAt: number
  source: 'library'
  mode: LibrarySelection['type']
  selectedAt?: number
  /** Of the work from which it is. */
  title?: string
  /** The studio is bringing it: the next choice is another one. */
  taken?: boolean
} & Partial<LibrarySelection>

export const LIBRARY_PROMPT_LIMIT = 64_000
const KEY = 'quor-library-handoff'
const LIFETIME_MS = 600_000
const modes = ['prompt', 'reference', 'video']

/**
 * Selections of one kind within the ten minutes replace each other under the same id, as long as the studio hasn't
 * taken them.
 */
export function selectLibraryCase(selection: LibrarySelection, title?: string): LibraryHandoff {
  if (selection.type === 'prompt' && selection.text.length > LIBRARY_PROMPT_LIMIT) {
    throw failure('提示词太长，请复制后在画布中分段使用')
  }
  const stored = readStored()
  if (isRecord(stored) && typeof stored.expiresAt === 'number' && stored.expiresAt <= Date.now()) {
    clearLibraryHandoff()
    throw failure('这次选择已过期，请返回工作台重新打开案例')
  }
  const isOpen = isCurrent(stored) && stored.mode === selection.type && !stored.taken
  const current = isOpen ? stored : newHandoff(selection.type)
  const { handoffId, createdAt, expiresAt, source, mode } = current
  const handoff = {
    handoffId,
    createdAt,
    expiresAt,
    source,
    mode,
    title,
    selectedAt: Date.now(),
    ...bounded(selection),
  }
  store(handoff)
  return handoff
}

/** The selection on its way, for the studio to bring it. It stays until it is cleared: the page may go before that. */
export function takeLibraryHandoff() {
  const handoff = readLibraryHandoff()
  if (handoff) store({ ...handoff, taken: true })
  return handoff
}

function store(handoff: LibraryHandoff) {
  try {
    sessionStorage.setItem(KEY, JSON.stringify(handoff))
  } catch {
    throw failure('当前标签页无法保存选择')
  }
}

/** The selection on its way, if there is one. */
export function readLibraryHandoff() {
  const stored = readStored()
  if (isCurrent(stored)) return stored.type && modes.includes(stored.type) ? stored : undefined
  if (stored !== undefined) clearLibraryHandoff()
  return undefined
}

/** Forgets the selection of this id; a newer one stays. */
export function clearLibraryHandoff(id?: string) {
  const stored = readStored()
  if (!isCurrent(stored) || stored.handoffId === id) sessionStorage.removeItem(KEY)
}

function readStored(): unknown {
  try {
    return JSON.parse(sessionStorage.getItem(KEY) ?? '') as unknown
  } catch {
    return undefined // nothing there, or nothing that can be read
  }
}

const isCurrent = (stored: unknown): stored is LibraryHandoff =>
  isRecord(stored) &&
  Boolean(stored.handoffId && stored.createdAt && stored.source) &&
  modes.includes(String(stored.mode)) &&
  Number(stored.expiresAt) > Date.now()

function newHandoff(mode: LibrarySelection['type']): LibraryHandoff {
  const createdAt = Date.now()
  const expiresAt = createdAt + LIFETIME_MS
  return { handoffId: crypto.randomUUID(), createdAt, expiresAt, source: 'library', mode }
}

function bounded(selection: LibrarySelection): LibrarySelection {
  if (selection.type === 'reference') return { ...selection, images: selection.images.slice(0, 1) }
  if (selection.type === 'video') return { ...selection, sources: selection.sources.slice(0, 4) }
  return selection
}
