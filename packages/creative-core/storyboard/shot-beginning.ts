// i18n-ignore-file: these are words that files have
import { findTime, type rangeReader } from './shot-times.ts'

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
/** "5s" is a time. */
const NUMBER = /^#?\s*\d{1,4}([.-]\d{1,3})?[a-ln-rt-z]?[.、)）]?$/i
const AFTER = /^\s*[:：,，、.|｜–—-]*\s*/

/** The bullet or number of a list that markdown doesn't know, or that stands in a line by itself. */
const SIGN =
  /^\s*(?:[-*+–•·●▪◦■◆]\s+|[(（]?\d{1,3}(?:[、)）]|\.(?!\d))\s*|[①-⑳]\s*|[一二三四五六七八九十]{1,3}、|\d{1,3}[a-ln-rt-z]?\s*[.、):–—-]\s+(?!\d))/i
const TICK = /^\[[ x]\]\s+/i

/** "Scene 1: A fox" may be a shot as well, whose scene that is. */
const SCENE_NAME =
  /^\s*((?:scene|场景)\s*\d{1,3}[a-z]?(?=\s*(?:[:：.([（【–—-]|$))|第\s*[\d一二三四五六七八九十]{1,3}\s*幕(?=[\s\p{P}]|$))\s*/iu

/** How a line begins that may begin a shot, and its other words. */
export type ShotBeginning = { sign: string; isNamed: boolean; scene: string; time: string; words: string }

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
  const [, scene = ''] = SCENE_NAME.exec(text) ?? []
  const told = name || scene ? withoutMarks(text.slice((name || scene).length)) : text
  const time = findTime(told, told !== text, filmRange)
  return { sign: sign.trim(), isNamed: name !== '', scene, ...cutTime(told, time) }
}

/** The time that stands in a line, and the words around it. */
export function cutTime(text: string, { start, end } = { start: 0, end: 0 }) {
  const [before, after] = [text.slice(0, start), text.slice(end)]
  const joint = /^\s*([:：,，。]|$)/.test(after) ? '' : ' '
  const words = before.trim() ? before + joint + after.trim() : withoutMarks(after)
  return { time: text.slice(start, end).replace(/^\D+(?=\d)|[)\]】\s]+$/g, ''), words: end ? words : text }
}

const withoutMarks = (text: string) => text.slice(AFTER.exec(text)![0].length)
