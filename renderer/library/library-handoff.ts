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
  /** The studio is bringing it, maybe beside others: the next choice is another one. */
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
  const taken = stored.filter(handoff => handoff.taken)
  const open = stored.find(handoff => !handoff.taken)
  if (open && !isCurrent(open)) {
    store(taken)
    throw failure('这次选择已过期，请返回工作台重新打开案例')
  }
  const current = open?.mode === selection.type ? open : newHandoff(selection.type)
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
  store([...taken, handoff])
  return handoff
}

/**
 * The selections on their way, for the studio to bring them. Each stays until it is cleared: the page may go before
 * that.
 */
export function takeLibraryHandoffs() {
  const handoffs = readStored().filter(isCurrent)
  if (handoffs.length) store(handoffs.map(handoff => ({ ...handoff, taken: true })))
  return handoffs
}

/** One that couldn't be brought is tried again when the studio next starts, unless the user chooses another. */
export const returnLibraryHandoff = (id: string) =>
  store(readStored().map(handoff => (handoff.handoffId === id ? { ...handoff, taken: false } : handoff)))

/** Forgets the selection of this id, or all. */
export const clearLibraryHandoff = (id?: string) =>
  store(readStored().filter(({ handoffId }) => id && handoffId !== id))

function store(handoffs: readonly LibraryHandoff[]) {
  try {
    sessionStorage.setItem(KEY, JSON.stringify(handoffs))
  } catch {
    throw failure('当前标签页无法保存选择')
  }
}

/** The newest last. */
function readStored(): LibraryHandoff[] {
  try {
    const stored: unknown = JSON.parse(sessionStorage.getItem(KEY) ?? '')
    return Array.isArray(stored) ? stored.filter(isHandoff) : []
  } catch {
    return [] // nothing there, or nothing that can be read
  }
}

const isHandoff = (stored: unknown): stored is LibraryHandoff =>
  isRecord(stored) &&
  Boolean(stored.handoffId && stored.createdAt && stored.source) &&
  modes.includes(String(stored.type))

const isCurrent = ({ expiresAt }: LibraryHandoff) => expiresAt > Date.now()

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
