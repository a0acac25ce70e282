// i18n-ignore-file: these are words that files have
import { findCounts, NO_UNIT, rangeReader, timesIn } from './shot-times.ts'
import { simplified } from './simplified.ts'

/** "1" above a line, or "1 - 3s A fox", "#1 / Wide", "4.1 A fox" and "2/6 4K macro". "3.5 km" is none. */
const numbers = ['$', '\\s*[:|/–—-]\\s+|\\s+|(?=["“「])'].map(
  end => new RegExp(`^#?(\\d{1,3}(?:\\.\\d{1,3})?)(?:/\\d+)?${NO_UNIT}(?:${end})`, 'iu'),
)
/** Numbers without a sign of their own, as far as they count. */
export const findNumbers = (lines: readonly string[]) =>
  numbers
    .map(form => findCounts(lines, form, (count, last) => count === last + 1 || count % 1000 === 1))
    .find(({ size }) => size) ?? new Map<string, string>()

/** "3", "010", "04_SH01" and "12B", "三", "one", "A." and "✅" */
const COUNT = [
  `\\d+${NO_UNIT}(?:[\\p{L}\\d_-]{0,9}(?=[\\s:])|[\\w-]{0,9}$)?`,
  '(?:[一二三四五六七八九十]{1,3}|one|two|three|four|five|six|seven|eight|nine|ten)(?![\\p{L}\\d])',
  '(?<!\\p{L})[a-z]\\.(?=\\s)|\\p{Extended_Pictographic}',
].join('|')
const NAME = new RegExp(`^((?:\\p{L}[^\\s\\d:]{0,15}?[\\s/]{0,3}){0,2}?)(?:${COUNT})[\\s:–—-]*`, 'iu')

/** Whatever several lines call the shots that they count, as in "inq. 3 - ", "Picture one: " and "sh010 ". */
export function findNames(lines: readonly string[]) {
  const rangeAt = rangeReader(lines)
  const found = lines.flatMap(line => {
    const [all = '', words = ''] = NAME.exec(simplified(line)) ?? []
    const isOther = /^(\d+[^\p{L}\d]*)?$/u.test(all) || rangeAt(line) || timesIn(line)[0]?.index === 0 // "5 men"
    // "B1" goes on from "A3", and files of several cameras have several names
    const word = /[\p{L}_-]\d{3}/u.test(all) ? 'file' : words.replace(/^.$|\P{L}/gu, '').toLowerCase()
    return isOther ? [] : { line, text: line.slice(0, all.length), word }
  })
  const alike = Map.groupBy(found, ({ word }) => word)
  return new Map(found.filter(({ word }) => alike.get(word)!.length > 1).map(name => [name.line, name]))
}
