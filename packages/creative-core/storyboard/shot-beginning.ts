// i18n-ignore-file: these are words that files have
import { SCENE_NAME } from './scene-headings.ts'
import { simplified } from './simplified.ts'
import { withoutMarks } from './without-marks.ts'

const NUMERAL = '[一二三四五六七八九十百]{1,5}'
/** In the languages of the app. */
const WORDS =
  'shot|frame|panel|clip|カット|ショット|컷|샷|кадр|cảnh quay|ช็อต|शॉट|bidikan|syot|kuha|শট|شاٹ|ஷாட்|షాట్|ਸ਼ਾਟ|(?:ال)?لقطة|نمای?|çekim'
const KINDS = '镜头|分镜|镜号|镜'
/** "1A" and "4.1". "5s" is a time. */
const CODE = '\\d{1,4}(?:[.-]\\d{1,3})?[a-ln-rt-z]?'
/** Such as "Shot 1", "Shot: 1", "镜头一", "第1镜" and "S01". A camera may turn as well: "镜头一转", and be "镜头2米外". */
const NAME = [
  `(?:${WORDS})\\s*(?:no\\.?\\s*|#\\s*)?\\d{1,4}(?:\\.\\d{1,3})?[a-z]?\\b`,
  `(?:${WORDS}|${KINDS})\\s*:\\s*${CODE}\\s*$`,
  `(?:${KINDS})\\s*#?\\s*\\d{1,4}(?:[.-]\\d{1,3}(?=\\s*:))?[a-z]?(?![\\d.]*\\s*[米秒分次个号位倍年月日])`,
  `第\\s*\\d{1,4}\\s*个?(?:${KINDS}|画面)`,
  `(?:(?:${KINDS})\\s*${NUMERAL}|第\\s*${NUMERAL}\\s*个?(?:${KINDS}|画面)|s\\d{2,3})(?![\\p{L}\\p{N}_])`,
].join('|')
const SHOT = new RegExp(`^(?:[\\s【[(\\ufe0f]|\\p{Extended_Pictographic})*(?:${NAME})\\s*[】\\])]?`, 'iu')
const COUNT = /^(#?\s*\d{1,4}[.、)）]?|[①-⑳])$/
/** Also "A-1" and "SC04_SH01". */
const CREW_CODE = new RegExp(`^#?\\s*(?:[a-z]{1,4}[.-]?)?${CODE}(?:_[a-z]{1,4}\\d{1,4})?[.、)）]?$`, 'i')

const SHAPES = '■-◿★☆☐-☒'
/** Any that no sentence begins with. */
const BULLET = `(?!= |["'“”‘’«「『([{<《【@#$…—―])[\\p{P}\\p{Sm}${SHAPES}]+\\s+|[-–•・⁃${SHAPES}](?=\\p{L})`
/** "3.", "(3)", "3b:", "3 –", "③", "3️⃣", "🔟", "c)" and "三、" */
const NUMBER = [
  '\\(?\\d{1,3}(?:[、)]|\\.(?!\\d))\\s*|\\d{1,3}(?:[a-ln-rt-z]\\s*[.、):–—-]\\s+|\\s*[:–—-]\\s+(?!\\d))',
  '[①-⑳]\\s*|(?:\\d+\\ufe0f?\\u20e3|🔟)+\\s*|[a-z]\\)\\s+|[一二三四五六七八九十]{1,3}、',
].join('|')
/** Of a list that markdown doesn't know, or alone in its line. */
const SIGN = new RegExp(`^\\s*(?:${BULLET}|${NUMBER})`, 'iu')

/** How a line begins that may begin a shot, and its other words. */
export type ShotBeginning = { sign: string; isNamed: boolean; scene: string; words: string }

/** What a board tells by itself, as it counts its shots. */
export const onlyCounts = (text: string) =>
  COUNT.test(text) || SHOT.exec(simplified(text))?.[0].length === text.length
export const isShotNumber = (text: string) => onlyCounts(text) || CREW_CODE.test(text)

export function readShotBeginning(line: string, listSign: string): ShotBeginning {
  const [sign] = (!listSign && SIGN.exec(simplified(line))) || [listSign]
  const text = line.slice(listSign ? 0 : sign.length).replace(/^\s*(\[[ x]\]\s+)?/i, '') // "[ ]" may be ticked
  const [, scene = ''] = SCENE_NAME.exec(simplified(text)) ?? []
  const inScene = scene ? withoutMarks(text.slice(scene.length)) : text
  const [name = ''] = SHOT.exec(simplified(inScene)) ?? []
  const words = name ? withoutMarks(inScene.slice(name.length)) : inScene
  return { sign: sign.trim(), isNamed: name !== '', scene, words }
}
