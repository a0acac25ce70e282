// i18n-ignore-file: these are words that files have
import { isSceneHeading } from '#creative-core/storyboard/scene-headings'
import { readShotBeginning, type ShotBeginning } from '#creative-core/storyboard/shot-beginning'
import { simplified } from '#creative-core/storyboard/simplified'
import { labelReader, type Label } from './line-labels.ts'
import { findNames, findNumbers } from './line-names.ts'
import type { WrittenLine } from './text-lines.ts'

/**
 * What a line begins with, as others may: those with the same text begin alike. "detail" is the bullet of a list within
 * a list, "part" the number of a heading, and the word behind "label" and "name" tells one from another.
 */
export type Beginning =
  | 'shot'
  | 'scene'
  | 'part'
  | 'number'
  | 'bullet'
  | 'detail'
  | `label ${string}`
  | `name ${string}`
  | `picture ${string}`

export type BegunLine = WrittenLine &
  ShotBeginning & {
    beginning: Beginning | ''
    /** "Sound: rain" has one. */
    label?: Label
    /** Such as "inq. 3 - ", where other lines count alike. */
    name: string
    /** Says where the shots below it lie, unless it begins one. */
    isPlace: boolean
  }

/** Whatever the lines of a list begin with, they begin alike. */
export function withBeginnings(lines: readonly WrittenLine[]): BegunLine[] {
  const texts = lines.map(({ text }) => text)
  const numbers = findNumbers(texts)
  const names = findNames(texts)
  const begun = lines.map(line => {
    const number = numbers.get(line.text) ?? ''
    return { ...line, ...readShotBeginning(line.text.slice(number.length), line.sign || number.trim()) }
  })
  const readLabel = labelReader(begun.map(({ sign, words }) => (isCount(sign) ? '' : words)))
  const read = begun.map(line => ({
    ...line,
    label: line.isNamed ? undefined : readLabel(line.words, line.isHeading),
  }))

  // "4. Title: tonight" is a shot, unless half of the numbers stand before labels
  const numbered = read.filter(({ sign, isHeading }) => /\d/.test(sign) && !isHeading)
  const areShots = 2 * numbered.filter(({ label }) => label).length < numbered.length
  const inner = findInnerBullets(read)

  return read.map((line): BegunLine => {
    const label = areShots && /\d/.test(line.sign) ? undefined : line.label
    const depth = inner.has(kindOfSign(line)) ? 2 : line.depth
    const known = label
      ? (`label ${simplified(label.name).toLowerCase()}` as const)
      : beginningOf({ ...line, depth })
    const name = known ? undefined : names.get(line.words)
    const isTitle = line.isHeading || known === 'part' || isSceneHeading(line.text)
    return {
      ...line,
      depth,
      label,
      beginning: name ? `name ${name.word}` : known,
      name: name?.text ?? '',
      words: line.words.slice(name?.text.length),
      isPlace: isTitle && !label,
    }
  })
}

function beginningOf({ sign, isNamed, scene, isHeading, depth, words }: WrittenLine & ShotBeginning) {
  if (isNamed) return 'shot'
  if (scene) return 'scene'
  if (!sign) {
    const [picture] = /^\p{Extended_Pictographic}/u.exec(words) ?? []
    return picture ? (`picture ${picture}` as const) : ''
  }
  // "一、" stands above "1."
  if (isHeading || /^[一二三四五六七八九十]/.test(sign)) return 'part'
  if (isCount(sign)) return 'number'
  return depth > 1 ? 'detail' : 'bullet'
}

const isCount = (sign: string) => /[\p{L}\p{N}🔟]/u.test(sign)

/** Of which kind a sign is: each number is one, and dashes are typed in several lengths. */
const kindOfSign = ({ sign, isNamed }: Signed) =>
  isNamed || isCount(sign) ? '1' : sign.replace(/\p{Pd}/u, '-')
type Signed = Pick<ShotBeginning, 'sign' | 'isNamed'>

/** What stands between two signs of the first kind, as "–" between "•" or "1.", tells more of the one above. */
function findInnerBullets(lines: readonly Signed[]) {
  const signs = lines.map(kindOfSign).filter(Boolean)
  const between = signs.slice(0, signs.lastIndexOf(signs[0]!))
  return new Set(between.filter(sign => sign !== signs[0] && sign !== '1'))
}
