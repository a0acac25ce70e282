// i18n-ignore-file: these are words that files have
import { labelReader, type Label } from './line-labels.ts'
import { findNames, findNumbers } from './line-names.ts'
import { isSceneHeading } from './scene-headings.ts'
import { readShotBeginning, type ShotBeginning } from './shot-beginning.ts'
import { simplified } from './simplified.ts'
import type { WrittenLine } from './text-lines.ts'

export type BegunLine = WrittenLine &
  ShotBeginning & {
    label?: Label
    /** Such as "inq. 3 - ", where other lines count alike. */
    name: string
    /** What it begins with, as other lines may: "shot", "number", "bullet", "label sound" or "name inq". */
    beginning: string
    /** Says where the shots below it lie, unless it begins one. */
    isPlace: boolean
  }

/** "[Verse 1]" and "== Morning ==" */
const FRAMED = /^[【[][^】\]]*[】\]]$|^([-=*~—–])\1.*\1$/

/** Whatever the lines of a list begin with, they begin alike. */
export function withBeginnings(lines: readonly WrittenLine[]): BegunLine[] {
  const texts = lines.map(({ text }) => text)
  const [numbers, names] = [findNumbers(texts), findNames(texts)]
  const readLabel = labelReader(lines.flatMap(({ text, sign }) => (/^[-*+]/.test(sign) ? text : [])))
  const read = lines.map(line => {
    const number = numbers.get(line.text) ?? ''
    const begun = readShotBeginning(line.text.slice(number.length), line.sign || number.trim())
    return { ...line, ...begun, label: begun.isNamed ? undefined : readLabel(begun.words, line.isHeading) }
  })
  // "4. Title: tonight" is a shot, unless half of the numbers stand before labels
  const items = read.filter(({ sign, isHeading }) => /\d/.test(sign) && !isHeading)
  const areShots = 2 * items.filter(({ label }) => label).length < items.length
  const bullets = read.map(({ sign }) => (/[\p{L}\p{N}]/u.test(sign) ? '' : sign.replace(/\p{Pd}/u, '-')))
  const inner = findInner(bullets.filter(Boolean))
  return read.map((line, at): BegunLine => {
    const depth = inner.has(bullets[at]!) ? 2 : line.depth
    const label = areShots && /\d/.test(line.sign) ? undefined : line.label
    const known = label ? `label ${simplified(label.name).toLowerCase()}` : beginningOf({ ...line, depth })
    const { text: name = '', word = '' } = (!known && names.get(line.words)) || {}
    const isTitle = line.isHeading || known === 'part' || isSceneHeading(line.text) || FRAMED.test(line.text)
    const [beginning, isPlace] = [name ? `name ${word}` : known, !label && isTitle]
    return { ...line, depth, label, name, beginning, isPlace, words: line.words.slice(name.length) }
  })
}

/** What stands between two bullets of the first kind, as "–" between "•", tells more of the one above. */
const findInner = ([top = '', ...bullets]: readonly string[]) =>
  new Set(bullets.slice(0, bullets.lastIndexOf(top) + 1).filter(bullet => bullet !== top))

function beginningOf({ sign, isNamed, scene, isHeading, depth }: WrittenLine & ShotBeginning) {
  if (isNamed) return 'shot'
  if (scene) return 'scene'
  // "一、" stands above "1.", and so does the number of a heading
  if (isHeading ? sign : /^[一二三四五六七八九十]/.test(sign)) return 'part'
  if (/[\p{L}\p{N}]/u.test(sign)) return 'number'
  return sign && (depth > 1 ? 'detail' : 'bullet')
}
