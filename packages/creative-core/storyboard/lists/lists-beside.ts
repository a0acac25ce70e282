// i18n-ignore-file: these are signs that texts have
import { headingOf } from '#creative-core/storyboard/column-headings'
import { isNameOfAll } from '#creative-core/storyboard/surroundings'
import { opensList } from './line-tests.ts'
import type { TextLine } from './text-lines.ts'

/** From where to where a text lists shots: characters may stand above "Shot list:", and what to bring below "Notes:". */
export function findFilm(lines: readonly TextLine[]): [start: number, end: number] {
  const start = lines.findIndex(({ text }) => isNameOfAll(text)) + 1
  const end = lines.findLastIndex(opensList)
  const isBeside = end > start && isOtherList(lines[end]!, lines.slice(start, end), lines.slice(end + 1))
  return [start % lines.length, isBeside ? end : lines.length]
}

/** Whether a heading above the last list of a text parts it from the film. Where there are others, these are its scenes. */
function isOtherList({ text }: TextLine, film: readonly TextLine[], below: readonly TextLine[]) {
  const above = film.filter(({ sign }) => sign)
  const items = below.filter(({ sign }) => sign)
  const goesOn = below.some(({ beginning }) => /^(shot|scene|part|name)/.test(beginning))
  if (above.length < 2 || goesOn || film.some(opensList)) return false
  const [word = ''] = text.split(/[\s:：]/, 1) // "Tips for filming:"
  const isOfOtherKind = items.length > 1 && above.every(({ beginning }) => beginning !== items[0]!.beginning)
  return headingOf(word) === 'notes' || isOfOtherKind
}
