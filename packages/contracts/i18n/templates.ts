import { IntlMessageFormat } from 'intl-messageformat'
import { MEDIA_FORMAT_TOKENS } from '#contracts/media/media-formats'
import type { MessageValues } from './message.ts'

/**
 * Recognises a text as a template with numbers in its places ("15 秒" as "{n} 秒") and gives the values.
 * Places named format or codec hold names of media formats instead.
 */
export function numericMessageValues(template: string, text: string): MessageValues | undefined {
  if (!matchers.has(template)) {
    if (matchers.size >= MOST_MATCHERS) matchers.delete(matchers.keys().next().value!)
    matchers.set(template, compileTemplate(template, numericPlace))
  }
  return readValues(matchers.get(template), text)
}

const matchers = new Map<string, RegExp | undefined>()
const MOST_MATCHERS = 4000

const NUMBER = String.raw`\d{1,9}(?:\.\d{1,6})?(?:[pPkK]|:\d{1,5})?`
const FORMAT = `(?:${MEDIA_FORMAT_TOKENS.join('|')})`

const listOf = (item: string, most: number) => `${item}(?:、${item}){0,${most - 1}}`

export const numericPlace = (name: string) =>
  /^(format|codec)s?$/.test(name) ? listOf(FORMAT, 8) : listOf(NUMBER, 16)

/** What stands in a template's places; a place that occurs twice must hold the same text. */
export function readValues(matcher: RegExp | undefined, text: string): MessageValues | undefined {
  const places = matcher?.exec(text)?.groups
  if (!places) return undefined
  return Object.fromEntries(
    Object.entries(places).map(([name, value]) => [
      name.slice(1),
      String(Number(value)) === value ? Number(value) : value, // "007" is a name
    ]),
  )
}

/** The part of a parsed ICU pattern that matters here; getAst's own types name a package we don't depend on. */
type Piece = { type: number; value: string; options?: Record<string, { value: Piece[] }> }
const LITERAL = 0
const COUNT = 7

/** A pattern for a whole text, with a group for each place; nothing for a text without places. */
export function compileTemplate(template: string, place: (name: string) => string) {
  const capture = (name: string, seen: Set<string>) => {
    if (seen.has(name)) return String.raw`\k<_${name}>`
    seen.add(name)
    return `(?<_${name}>${place(name)})`
  }
  const sourceOf = (pieces: Piece[], seen: Set<string>, counted = ''): string =>
    pieces
      .map(({ type, value, options }) => {
        if (type === LITERAL) return RegExp.escape(value)
        if (type === COUNT) return capture(counted, seen)
        if (!options) return capture(value, seen)
        const branches = Object.values(options).map(branch => sourceOf(branch.value, new Set(seen), value))
        seen.add(value)
        return `(?:${branches.join('|')})`
      })
      .join('')
  try {
    const pieces = new IntlMessageFormat(template, 'en', undefined, { ignoreTag: true }).getAst() as Piece[]
    return pieces.some(piece => piece.type !== LITERAL)
      ? new RegExp(`^${sourceOf(pieces, new Set())}$`)
      : undefined
  } catch {
    return undefined // braces that are no places: an ordinary text
  }
}
