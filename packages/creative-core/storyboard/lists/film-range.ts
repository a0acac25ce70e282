// i18n-ignore-file: these are signs that texts have
import { headingOf } from '#creative-core/storyboard/column-headings'
import { isNameOfAll } from '#creative-core/storyboard/surroundings'
import { opensList } from './line-conditions.ts'
import type { Test, TextLine } from './text-lines.ts'

/** From where to where a text lists shots: characters may stand above "Shot list:", and what to bring below "Notes:". */
export function findFilm(lines: readonly TextLine[]): [start: number, end: number] {
  const start = lines.findIndex(({ text }) => isNameOfAll(text)) + 1
  const end = lines.findLastIndex(isAbove)
  const isBeside = end > start && isOtherList(lines[end]!, lines.slice(start, end), lines.slice(end + 1))
  return [start % lines.length, isBeside ? end : lines.length]
}

/** Whether a heading above the last list of a text parts it from the film. Where there are others, these are its scenes. */
function isOtherList({ text }: TextLine, film: readonly TextLine[], below: readonly TextLine[]) {
  const above = film.filter(({ sign, beginning, time }) => sign || beginning || time)
  const items = below.filter(({ sign }) => sign)
  if (goesOn(film, below)) return false
  if (namesNotes(text)) return above.length > 1 || film.length > 2 // more than a title and a date
  const isOfOtherKind = items.length > 1 && above.every(({ beginning }) => beginning !== items[0]!.beginning)
  return above.length > 1 && isOfOtherKind && !film.some(isAbove)
}

/** "Party:", "Notes" or "# Tips for filming" */
const isAbove: Test = line =>
  opensList(line) ||
  (line.isHeading ? namesNotes(line.text) : line.isFirst && !line.sign && headingOf(line.text) === 'notes')

const namesNotes = (text: string) =>
  [text, ...text.split(/[\s:：]/, 1)].some(name => headingOf(name) === 'notes')

/** Whether shots are counted on below a heading. "Shot 2: use a lamp" may stand below "Notes:". */
function goesOn(film: readonly TextLine[], below: readonly TextLine[]) {
  const isCounted: Test = ({ beginning }) => /^(shot|scene|part|name|number)/.test(beginning)
  const countOf = ({ sign, text }: TextLine) => Number(/^[^\d(（]*(\d+)/.exec(sign + text)?.[1])
  const firsts = Map.groupBy(below.filter(isCounted), ({ beginning }) => beginning)
  return [...firsts].some(([kind, [first]]) => {
    const last = film.findLast(({ beginning }) => beginning === kind) ?? film.findLast(isCounted)
    return last ? !(countOf(first!) <= countOf(last)) : kind !== 'number'
  })
}
