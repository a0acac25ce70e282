// i18n-ignore-file: these are words that files have
import { isScreenplayScene } from '#creative-core/storyboard/scene-headings'
import { simplified } from '#creative-core/storyboard/simplified'
import { areMost, findRepeated, isSentence } from './line-conditions.ts'
import type { Test, TextLine } from './text-lines.ts'
import { STATIONS } from './uncounted-shots.ts'

/** Who speaks. Times such as 0:05 aren't people. */
const SPEAKER = /^\s*(?!\d+[s秒]?:)([\p{L}\p{N}]{1,16}):[^:]+$/u
/** Before a colon, these say how a shot is framed or where in the film it is, and nobody speaks. */
export const FRAMING = new RegExp(
  `^\\s*((wide|medium|mid|close|closeup|tight|full|long|master|establishing|insert|detail|aerial|drone|overhead|pov|cut|shot|ws|ms|cu|ecu|mcu|ls|els|ots)\\d*|[大中]?[远全中近]景|中[远近全]景|大?特写|空镜|航拍|俯拍|仰拍|转场|字幕|title|super|(pre-?)?chorus|bridge|refrain|estribillo|refrão|припев|副歌|サビ|후렴|${STATIONS})\\s*:`,
  'i',
)

const isNumber: Test = ({ sign }) => /[\d①-⑳一二三四五六七八九十]/.test(sign)

/** Scenes decide, unless there are shots below them; speech only where there is little else. */
export function isScreenplay(lines: readonly TextLine[]) {
  const items = lines.filter(isNumber)
  // a shot may begin with "ext. bus stop"
  const isList = 2 * items.filter(({ text }) => isScreenplayScene(text)).length < items.length
  const isScene: Test = line => isScreenplayScene(line.text) && !(isList && isNumber(line))
  // "Anna: " may be a person, unless there are bullets, or times as in "Scene 1 (5s)"
  const areTimed = lines.filter(({ time }) => time).length > 1
  const isOwn: Test = ({ label, sign }) => label?.heading === 'own' && !sign && !areTimed
  const maySpeak: Test = line => !line.time && (!line.beginning || isOwn(line))
  // "MAN 1" and "MAN 2" are people
  const shots = lines.filter(
    line => (line.sign || line.time || line.label) && !isOwn(line) && !isScene(line),
  ).length
  const isPlay: Test = line => isScene(line) && (line.isHeading ? !shots : 2 * shots <= lines.length)
  return !lines.some(({ isNamed }) => isNamed) && (lines.some(isPlay) || isDialogue(lines, maySpeak))
}

/** Whether people speak in most lines: again and again, and by turns. */
function isDialogue(lines: readonly TextLine[], maySpeak: Test) {
  const names = lines.map(line => (maySpeak(line) && SPEAKER.exec(simplified(line.text))?.[1]) || '')
  const speech = lines.filter((_, at) => names[at] && !FRAMING.test(`${names[at]}:`))
  if (2 * speech.length <= lines.length) return false
  if (names.filter(Boolean).length < 3) return true

  const repeated = findRepeated(names)
  const again = names.map(name => (repeated.has(name) ? name : '')).join('\n')
  if (!again.trim()) return false // "Arrival: ", "Trouble: " and "Farewell: " are shots

  // "Kamera: " and "Ton: " stand below each, in the same order
  const groups = again.trim().split(/\n{2,}/)
  const areLabels =
    again.startsWith('\n') && !findRepeated(groups[0]!.split('\n')).size && new Set(groups).size === 1
  const mayBeLabels = lines.filter(isNumber).length > 1 || !areMost(speech, isSentence)
  return !(areLabels && mayBeLabels)
}
