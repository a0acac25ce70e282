/*
 * Turns loosely typed arguments into a query that the searches can use without checking it again.
 * Nothing is refused: unknown choices fall back to a default, and numbers are floored and clamped.
 */
import type { JsonRecord } from '#contracts/json'
import type { LibraryItem } from '#contracts/library/library-records'

export type LibraryMedia = 'all' | 'image' | 'video'

export type LibraryQuery = {
  source: 'all' | 'archive' | 'showcase'
  media: LibraryMedia
  query: string
  /** A dimension, a colon and a value. */
  tag: string
  tool: string
  sort: '' | 'newest' | 'oldest'
  limit: number
  offset: number
}

/** One source's answer. */
export type LibraryPage = {
  datasetVersion: string
  datasetReady: true
  total: number
  offset: number
  limit: number
  items: LibraryItem[]
}

/** A search as a model or a page asks for it, within its bounds. */
export function readLibraryQuery(args: JsonRecord, largestPage = 12): LibraryQuery {
  const text = (value: unknown) => String(value ?? '').trim()
  // A missing, zero, negative or unreadable limit becomes 5. With the default page size, 50
  // becomes 12 and 0.5 becomes 1.
  const limit = Number(args.limit)
  const offset = Number(args.offset)
  return {
    source: oneOf(args.source, ['archive', 'showcase']) ?? 'all',
    media: readLibraryMedia(args.media),
    query: text(args.query || args.q),
    tag: text(args.tag),
    tool: text(args.tool || args.model),
    sort: oneOf(args.sort, ['newest', 'oldest']) ?? '',
    limit: within(Number.isFinite(limit) && limit > 0 ? limit : 5, 1, within(largestPage, 1, 48)),
    offset: within(Number.isFinite(offset) ? offset : 0, 0, 100_000),
  }
}

export const readLibraryMedia = (value: unknown): LibraryMedia => oneOf(value, ['image', 'video']) ?? 'all'

/**
 * Compares strictly and gives undefined for anything else, so callers add their own default.
 */
const oneOf = <const Choice>(value: unknown, choices: Choice[]) => choices.find(choice => choice === value)
/**
 * NaN would pass straight through, which is why callers test for finite numbers first.
 */
const within = (value: number, least: number, most: number) =>
  Math.min(most, Math.max(least, Math.floor(value)))
