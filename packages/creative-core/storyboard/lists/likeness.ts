import { isRemark } from './line-conditions.ts'
import type { Mark, Marks } from './list-marks.ts'
import type { Test, TextLine } from './text-lines.ts'
import type { TextPart } from './text-parts.ts'

type Trait = {
  /** How much it tells of a reading. These were tried out with hundreds of lists; most can change by half. */
  weight: number
  /** Names its shot, and so stands above all that is said of it. */
  isName?: true
  /** May also stand outside of shots: above all, where the title tells how long the film is, or above those it names. */
  fits?: 'top' | 'places'
}

/** A shot's own name, or when it begins and ends, tells more than what may as well stand within one. */
const traits = {
  shot: { weight: 12, isName: true },
  scene: { weight: 4, fits: 'places' },
  range: { weight: 3 },
  number: { weight: 2, isName: true },
  name: { weight: 2, isName: true },
  part: { weight: 2, fits: 'places' },
  time: { weight: 2, fits: 'top' },
  plain: { weight: 2, fits: 'places' },
  bullet: { weight: 2 },
  picture: { weight: 2 },
  detail: { weight: 1 },
  label: { weight: 1 },
} satisfies Record<string, Trait>

const traitOf = (mark: Mark): Trait => traits[mark.split(' ')[0] as keyof typeof traits]

/** How much alike the shots of a reading are, from 0 to 1: in how many of them each mark stands as often as usual. */
export function likeness(parts: readonly TextPart[], marks: Marks) {
  const shots = parts.filter(({ role }) => role === 'shot')
  if (losesTimes(parts)) return 0
  let [alike, all] = [0, 0]
  for (const [mark, marked] of marks) {
    const { weight, isName } = traitOf(mark)
    const inShots = shots.map(({ lines }) => lines.filter(line => marked.has(line)))
    const usual = usualCount(mark, inShots[0]!)
    const regular = inShots.filter((found, at) => {
      const isBelow = found.length > 0 && found[0] !== shots[at]!.lines[0]
      if (mark === 'plain' && isBelow) return true // one "Scene 1" may have more paragraphs than another
      return found.length === usual && !(isName && isBelow)
    })
    const misfits = findMisfits(parts, mark, marked)
    // "Scene 1 (4s)" may stand above several bullets, as all others do
    const isDetailed =
      mark === 'bullet' && inShots.every((found, at) => found[0] && found[0] !== shots[at]!.lines[0])
    const detailed = isDetailed ? shots.length - regular.length : 0
    const share = (regular.length + detailed / 3) / (shots.length + misfits.length)
    const weightOfAll = weight * (inShots.flat().length + misfits.length)
    alike += weightOfAll * share
    all += weightOfAll
  }
  return alike / all
}

/** Whether a reading parts shots from the times that are told for them. */
function losesTimes(parts: readonly TextPart[]) {
  // "0-4s" and "4-8s" stand above bullets, and not below the last one before
  const isAboveNext = ({ lines }: TextPart) =>
    lines.length > 1 && /^(bullet|detail)$/.test(lines[0]!.beginning) && isTimeAlone(lines.at(-1)!)
  // "Dawn (4s)" and "Noon (6s)" stand above what belongs to them, if that has no times of its own
  const timed = parts.filter(({ role, lines }) => role !== 'note' && lines.some(({ time }) => time))
  const areAbove = timed.length > 1 && timed.every(({ role }) => role === 'place')
  return areAbove || parts.some(isAboveNext)
}

const isTimeAlone: Test = ({ time, words }) => time !== '' && !words

/** Once, but where nothing marks them, each shot may have a second line. */
function usualCount(mark: Mark, [, second, third]: TextPart['lines']) {
  return mark === 'plain' && second && !second.isFirst && !third ? 2 : 1
}

/** The lines outside of shots that have a mark, but may not. */
function findMisfits(parts: readonly TextPart[], mark: Mark, marked: ReadonlySet<TextLine>) {
  const { fits } = traitOf(mark)
  const outside = parts.filter(({ role, lines }) => role !== 'shot' && marked.has(lines[0]!))
  const total = fits === 'top' ? findTotal(parts, outside) : undefined
  const areAboveShots = findThoseAboveShots(parts)
  const ofPlaces = findThoseOfPlaces(parts)
  const hasRemarks = mark === 'plain' && mayHaveRemarks(parts)
  return outside.filter(part => {
    const isAside = hasRemarks && part.role === 'note' // "Thanks!" below "Scene 3"
    const isName = fits === 'places' && areAboveShots.has(part)
    const isOfPlace = mark === 'plain' && ofPlaces.has(part)
    return part !== total && !isAside && !isName && !isOfPlace
  })
}

/** One time alone may be that of all shots, above or below them, as "Target length: 15s". */
function findTotal(parts: readonly TextPart[], timed: readonly TextPart[]) {
  const isShot = ({ role }: TextPart) => role === 'shot'
  const startsAnew = ({ lines: [first] }: TextPart) => first!.isFirst || first!.depth > 0
  const above = parts.slice(0, parts.findIndex(isShot))
  const below = parts.slice(parts.findLastIndex(isShot) + 1).filter(startsAnew)
  const ends = new Set([...above, ...below])
  const [total, ...others] = timed.filter(part => ends.has(part) && !part.lines[0]!.beginning)
  return others.length ? undefined : total
}

/** What sets shots apart from paragraphs: their names, or other signs if there is not much else, as in a letter. */
function mayHaveRemarks(parts: readonly TextPart[]) {
  const shots = parts.filter(({ role }) => role === 'shot')
  const notes = parts.filter(({ role }) => role === 'note')
  const { beginning } = shots[0]!.lines[0]!
  if (/^(shot|scene|part)$/.test(beginning)) return true
  // "Hook" and "Outro" may be shots around "Step 1" and "Step 2"
  const isAside = ({ lines }: TextPart) => isRemark(lines[0]!)
  if (/^(name|picture)/.test(beginning)) return notes.every(isAside) && !shots.some(isAside)
  return /^(number|bullet)$/.test(beginning) && notes.length <= 2 * shots.length
}

/** "All of it in the rain." may stand below a place. What stands below each of them is no such note, but its shot. */
function findThoseOfPlaces(parts: readonly TextPart[]) {
  const places = parts.filter(({ role }) => role === 'place')
  const notes = parts.filter(({ role }, at) => role === 'note' && parts[at - 1]?.role === 'place')
  return new Set(places.length > 1 && notes.length === places.length ? [] : notes)
}

/** The places that have shots, also below "All of it in the rain." */
function findThoseAboveShots(parts: readonly TextPart[]) {
  const others = parts.filter(({ role }) => role !== 'note')
  return new Set(others.filter(({ role }, at) => role === 'place' && others[at + 1]?.role === 'shot'))
}
