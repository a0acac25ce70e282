// i18n-ignore-file: these are signs that texts have
import { rangeReader, timesIn, withoutMarks } from './shot-times.ts'
import { simplified } from './simplified.ts'

/** A time in a line. Beside it stands a mark, a blank for words, or nothing. */
type Mention = { time: string; left: string; right: string; before: string; after: string }
type Place = (mention: Mention) => boolean

/** "A fox 3s", "3s A fox", "Intro, 3s: A fox" and "Hall 3s A door opens". */
const places: Place[] = [
  ({ after }) => !after,
  ({ before }) => !before,
  ({ after }) => after === ':',
  ({ right, after }) => !after.trim() && !/^\p{Ll}/u.test(right), // "3s on a die" goes on
]
const SPELLED = /[a-zа-я]{5}$/i
/** "Mara, 30s" and "Hold 5 seconds" may as well be said of what is seen. */
const maySay: Place = ({ time }) => SPELLED.test(time) || /^[2-9]0s$/i.test(time)

/** One time may belong to the story. Where most lines have one at the same place, it is their length. */
export function usualPlace(lines: readonly string[]) {
  const told = lines.map(mentionsIn)
  const hasTime = ({ length }: Mention[]) => length > 0
  const film = told.slice(told.findIndex(hasTime)) // below a title
  const count = (isThere: Place) => film.filter(mentions => mentions.some(isThere)).length
  return places
    .map((isThere): Place => {
      const isInEach = count(isThere) === film.length && 3 * film.length >= 2 * lines.length
      return mention => isThere(mention) && (isInEach || !maySay(mention))
    })
    .find(isThere => count(isThere) > 1 && 2 * count(isThere) >= lines.length)
}

/** Marks tell it in any line: "(3s) A fox", "A fox | 3s | rain", "3s, a fox" and "Wide, 3s: A fox". */
const isApart: Place = mention => {
  const { before, after } = mention
  const isClear = !(before || after) || (/[|·•–—/(-]/.test(before) && after !== ',')
  return /^[^\s:"“「]?$/.test(before) && after !== ' ' && (isClear || !maySay(mention))
}

function mentionsIn(line: string) {
  const text = simplified(line)
  const signOf = (sign = '') => (/[\p{L}\p{N}]/u.test(sign) ? ' ' : sign)
  return timesIn(text).map(({ 0: time, index }): Mention => {
    let [left, right] = [text.slice(0, index).trimEnd(), text.slice(index + time.length).trimStart()]
    let before = signOf(left.at(-1))
    if (/[([【]/.test(before) && /^[)\]】]/.test(right)) {
      ;[left, right] = [left.slice(0, -1).trimEnd(), right.slice(1).trimStart()]
      before = left && '('
    }
    const isLast = /^[)\]】]?[.。;]?$/.test(right)
    return { time, left, right, before, after: isLast ? '' : signOf(right[0]) }
  })
}

export type TimeReader = ReturnType<typeof timeReader>
/** Takes the times out of the lines of a list, or of the cells of a table. */
export function timeReader(lines: readonly string[]) {
  const filmRange = rangeReader(lines)
  return (line: string, isNamed: boolean, isUsual: Place = isApart) => {
    const size = filmRange(line)
    if (size) return { time: line.slice(0, size), words: withoutMarks(line.slice(size)) }
    const mentions = mentionsIn(line)
    const isFirst: Place = ({ before, after }) => isNamed && !before && after !== ' '
    const found = mentions.findLast(isUsual) ?? mentions.find(each => isFirst(each) || isApart(each))
    if (!found) return { time: '', words: line }
    const { time, left, right, before, after } = found
    if (SPELLED.test(time) && (before === ' ' || after === ' ')) return { time, words: line }
    const first = line.slice(0, left.length - Number(/[|·•–—,:;、/-]/.test(before))).trimEnd()
    // in "Pan left. Duration: 5s. Birds", one full stop is the time's
    const end = /[.。;!?]$/.test(simplified(first)) ? /^[.。;]\s*/ : /^[.。;]$/
    const last = line.slice(line.length - right.replace(end, '').length)
    const joint = /^([:,;。)\]】]|$)/.test(simplified(last)) ? '' : ' '
    return { time, words: first ? first + joint + last : withoutMarks(last) }
  }
}
