import { MEDIA_FORMAT_TOKENS } from '#contracts/media-formats'
import type { MessageValues } from './message.ts'

/**
 * Recognises a text as a template with numbers in its places ("15 秒" as "{n} 秒") and gives the values.
 * Places named format or codec hold names of media formats instead.
 */
export function numericMessageValues(template: string, text: string): MessageValues | undefined {
  const captured = matcher(template)?.exec(text)
  if (!captured) return undefined
  const values: MessageValues = {}
  for (const [name, value] of Object.entries(captured.groups!)) {
    values[name.slice(1)] = /^\d+(\.\d+)?$/.test(value) ? Number(value) : value
  }
  return values
}

const matchers = new Map<string, RegExp | undefined>()
const MOST_MATCHERS = 4000

function matcher(template: string) {
  if (!matchers.has(template)) {
    if (matchers.size >= MOST_MATCHERS) matchers.delete(matchers.keys().next().value!)
    matchers.set(template, compileTemplate(template, placePattern))
  }
  return matchers.get(template)
}

/** A pattern for the whole text, its groups named `_` + place; nothing for a text without places. */
export function compileTemplate(template: string, patternOf: (name: string) => string) {
  const pieces = template.split(/\{(\w+)\}/)
  if (pieces.length === 1) return undefined
  const seen = new Set<string>()
  let source = ''
  for (const [index, piece] of pieces.entries()) {
    if (index % 2 === 0) {
      if (/[{}]/.test(piece)) return undefined
      source += RegExp.escape(piece)
    } else {
      source += seen.has(piece) ? `\\k<_${piece}>` : `(?<_${piece}>${patternOf(piece)})`
      seen.add(piece)
    }
  }
  return new RegExp(`^${source}$`)
}

const NUMBER = String.raw`\d{1,9}(?:\.\d{1,6})?(?:[pPkK]|:\d{1,5})?`
const FORMAT = `(?:${MEDIA_FORMAT_TOKENS.join('|')})`

const listOf = (item: string, most: number) => `${item}(?:、${item}){0,${most - 1}}`
const placePattern = (name: string) =>
  /^(format|codec)s?$/.test(name) ? listOf(FORMAT, 8) : listOf(NUMBER, 16)
