// i18n-ignore-file: these are words that files have
import { endingLength, lengthSize, type rangeReader } from './shot-times.ts'

const DIGITS = '\\d{1,4}[a-z]?'
const NUMERAL = '[一二三四五六七八九十百]{1,5}'
const KINDS = '镜头|分镜|镜'
/** Such as "Shot 1", "镜头一", "第1镜" and "S01". A camera may turn as well: "镜头一转", and be "镜头2米外". */
const NAME = [
  `(?:shot|frame|panel)\\s*(?:no\\.?\\s*|#\\s*)?${DIGITS}\\b`,
  `(?:${KINDS})\\s*#?\\s*\\d{1,4}[a-z]?(?![\\d.]*\\s*[\\d米秒分次个号位倍年月日])`,
  `第\\s*\\d{1,4}\\s*个?(?:${KINDS}|画面)`,
  `(?:(?:${KINDS})\\s*${NUMERAL}|第\\s*${NUMERAL}\\s*个?(?:${KINDS}|画面)|s\\d{2,3})(?=\\s|[^\\p{L}\\p{N}]|$)`,
].join('|')
const SHOT = new RegExp(`^[\\s【[(（]*(?:${NAME})\\s*[】\\])）]?`, 'iu')
const NUMBER = /^#?\s*\d{1,4}([.-]\d{1,3})?[a-z]?[.、)）]?$/i
const AFTER = /^\s*[:：,，、.|–—-]*\s*/

/** The bullet or number of a list that markdown doesn't know, or that stands in a line by itself. */
const SIGN = /^\s*(?:[-*+–•·●▪◦■◆]\s+|[(（]?\d{1,3}(?:[、)）]|\.(?!\d))\s*|[①-⑳]\s*)/
const TICK = /^\[[ x]\]\s+/i

/** How a line begins that may begin a shot, and its other words. */
export type ShotBeginning = { sign: string; isNamed: boolean; time: string; words: string }

/** Cells of a table that only number its shots. */
export const isShotNumber = (text: string) => NUMBER.test(text) || SHOT.exec(text)?.[0].length === text.length

export function readShotBeginning(
  line: string,
  listSign: string,
  filmRange: ReturnType<typeof rangeReader>,
): ShotBeginning {
  const [sign] = (!listSign && SIGN.exec(line)) || [listSign]
  const text = line.slice(listSign ? 0 : sign.length).replace(TICK, '')
  const [name = ''] = SHOT.exec(text) ?? []
  const isNamed = name !== ''
  const told = isNamed ? withoutMarks(text.slice(name.length)) : text
  const size = filmRange(told)?.size ?? lengthSize(told, isNamed)
  const words = size ? withoutMarks(told.slice(size)) : told
  const end = size ? undefined : endingLength(words, filmRange)
  return {
    sign: sign.trim(),
    isNamed,
    time: told.slice(0, size) || words.slice(end ?? words.length),
    words: words.slice(0, end),
  }
}

const withoutMarks = (text: string) => text.slice(AFTER.exec(text)![0].length)
