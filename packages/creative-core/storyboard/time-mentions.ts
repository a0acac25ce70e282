// i18n-ignore-file: these are signs that texts have
import { rangeReader, timesIn } from './shot-times.ts'
import { simplified } from './simplified.ts'
import { withoutMarks } from './without-marks.ts'

/** A time in a line, and what stands beside it there. */
export type Mention = {
  time: string
  left: string
  right: string
  /** By brackets, which belong to neither side. */
  isFramed: boolean
  /** Words stand right behind it, as in "3s on a die". */
  goesOn: boolean
}
/** Whether a time stands where the length of a shot may. */
export type Place = (mention: Mention) => boolean

export const isAtEnd: Place = ({ right }) =>
  /^[)\]】]?[.。;]?[\s\p{Extended_Pictographic}\ufe0f]*$/u.test(right) // "A fox 3s 😍"
export const isAtStart: Place = ({ left }) => !left

const SPELLED = /[a-zа-я]{5}( or so)?$/i
/** "Mara, 30s" and "Hold 5 seconds" may as well be said of what is seen. */
export const maySay: Place = ({ time, left }) =>
  (SPELLED.test(time) && !/,$/.test(left)) || /^[2-9]0s$/i.test(time)

/** Marks tell it in any line: "(3s) A fox", "A fox | 3s | rain", "3s, a fox" and "Wide, 3s: A fox". */
const isApart: Place = mention => {
  const { left, isFramed, goesOn } = mention
  const isAlone = isAtStart(mention) && isAtEnd(mention)
  const isClear = isFramed || isAlone || /[|·•–—/(-]$/.test(left)
  if (isClear && !goesOn) return true
  const isMarked = isFramed || (!goesOn && /(^|[^\s\p{L}\p{N}:"“「])$/u.test(left))
  return isMarked && !maySay(mention)
}

export type TimeReader = ReturnType<typeof timeReader>
/**
 * Takes the times out of the lines of a list, or of the cells of a table: the range that a line begins with if it goes
 * on from the one before, else the time at the usual place, else one that marks keep apart.
 */
export function timeReader(lines: readonly string[]) {
  const filmRange = rangeReader(lines)
  return (line: string, isNamed: boolean, isUsual: Place = isApart) => {
    const size = filmRange(line)
    if (size) return { time: line.slice(0, size), words: withoutMarks(line.slice(size)) }
    const mentions = mentionsIn(line)
    const isBelowName: Place = mention => isNamed && isAtStart(mention) && !mention.goesOn // "Shot 1: 4 seconds, rain"
    const found = mentions.findLast(isUsual) ?? mentions.find(each => isBelowName(each) || isApart(each))
    return found ? { time: found.time, words: wordsBeside(found, line) } : { time: '', words: line }
  }
}

export function mentionsIn(line: string) {
  const text = simplified(line)
  return timesIn(text).map(({ 0: time, index }): Mention => {
    let left = text.slice(0, index).trimEnd()
    let right = text.slice(index + time.length).trimStart()
    const isFramed = /[([【]$/.test(left) && /^[)\]】]/.test(right)
    if (isFramed) [left, right] = [left.slice(0, -1).trimEnd(), right.slice(1).trimStart()]
    return { time, left, right, isFramed, goesOn: /^[\p{L}\p{N}]/u.test(right) }
  })
}

/** The rest of a line, without the marks that only parted the time from it. */
function wordsBeside({ time, left, right, isFramed, goesOn }: Mention, line: string) {
  // what is spelled out within a sentence stays: "Hold 5 seconds."
  const isInSentence = !isFramed && (goesOn || /[\p{L}\p{N}]$/u.test(left))
  if (SPELLED.test(time) && isInSentence) return line

  const hasMark = !isFramed && /[|·•–—,:;、/-]$/.test(left)
  const first = line.slice(0, left.length - Number(hasMark)).trimEnd()
  // in "Pan left. Duration: 5s. Birds", one full stop is the time's
  const end = /[.。;!?]$/.test(simplified(first)) ? /^[.。;]\s*/ : /^[.。;]$/
  const last = line.slice(line.length - right.replace(end, '').length)
  if (!first) return withoutMarks(last)
  const joint = /^([:,;。)\]】]|$)/.test(simplified(last)) ? '' : ' '
  return first + joint + last
}
