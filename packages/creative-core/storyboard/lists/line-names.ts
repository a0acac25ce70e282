// i18n-ignore-file: these are words that files have
import { findCounts } from '#creative-core/storyboard/growing-counts'
import { rangeReader } from '#creative-core/storyboard/shot-times'
import { simplified } from '#creative-core/storyboard/simplified'
import { NO_UNIT } from '#creative-core/storyboard/time-patterns'

/** "1", "#1", "4.1" and "2/6". "3.5 km" is none, as that doesn't count. */
const NUMBER = `^#?(\\d{1,3}(?:\\.\\d{1,3})?)${NO_UNIT}`
const numberForms = [
  new RegExp(`${NUMBER}$`, 'i'), // above its shot
  new RegExp(`${NUMBER}(?:\\s*[:|/–—-])?\\s+`, 'i'), // "1 - 3s A fox", "#1 / Wide" and "2 4K macro"
]

/** Numbers without a sign of their own, as far as they count. Where they stand alone, others are no numbers of shots. */
export function findNumbers(lines: readonly string[]): ReadonlyMap<string, string> {
  // one may be left out, and "5.1" follows "4.3"
  const isNext = (count: number, last: number) => (count > last && count <= last + 2) || count % 1000 === 1
  const found = numberForms.map(form => findCounts(lines, form, isNext))
  return found.find(({ size }) => size) ?? new Map()
}

/** What names count with. */
const COUNT = [
  `\\d+${NO_UNIT}(?:[\\p{L}\\d_]{0,9}(?=[\\s:]))?`, // "3", "010", "12B" and "04_SH01"
  '(?:[一二三四五六七八九十]{1,3}|one|two|three|four|five|six|seven|eight|nine|ten)(?![\\p{L}\\d])',
].join('|')
/** A word and a count. The first group has the word. */
const NAME = new RegExp(`^((?:\\p{L}[^\\s\\d:]{0,15}?\\s{0,3})?)(?:${COUNT})[\\s:–—-]*`, 'iu')

/** What a line calls its shot. Names with the same word count together. */
export type Name = { line: string; at: number; text: string; word: string }

/** Whatever several lines call the shots that they count, as in "inq. 3 - ", "Picture one: " and "sh010 ". */
export function findNames(lines: readonly string[]): ReadonlyMap<string, Name> {
  const rangeAt = rangeReader(lines)
  const found = lines.flatMap((line, at): Name | [] => {
    // in "画面1：0-3秒" no clock shows 1:0
    const [all = '', word = ''] = NAME.exec(simplified(line.replace('：', ' '))) ?? []
    if (!all || rangeAt(line)) return [] // "第0-3秒"
    return { line, at, text: line.slice(0, all.length), word: word.replace(/\P{L}/gu, '').toLowerCase() }
  })
  const isNumber = ({ text }: Name) => !/\p{L}/u.test(text) // "5 men", but "4" may follow "3A" and "3B"
  const counted = [...Map.groupBy(found, ({ word }) => word).values()].filter(
    names => names.filter(name => !isNumber(name)).length > 1 && !(names[0]!.word && names.some(speaksAgain)),
  )
  return new Map(counted.flat().map(name => [name.line, name]))
}

/** "Student 1: " speaks again right below "Student 2: ", but shots are counted anew only in another scene. */
const speaksAgain = ({ at, text }: Name, index: number, names: readonly Name[]) =>
  names[index - 1]?.at === at - 1 && names.findIndex(name => name.text === text) < index
