import type { Mark, Marks } from './list-marks.ts'
import type { TextPart } from './text-parts.ts'

type Trait = {
  /** How much it tells of a reading. These were tried out with hundreds of lists. */
  weight: number
  /** Names its shot, and so stands above all that is said of it. */
  isName?: true
  /** May also stand outside of shots: in the title, which may tell how long the film is, or above those that it names. */
  fits?: 'title' | 'places'
}

/** A shot's own name, or when it begins and ends, tells more than what may as well stand within one. */
const traits: Record<string, Trait> = {
  shot: { weight: 4, isName: true },
  number: { weight: 2, isName: true },
  name: { weight: 2, isName: true },
  scene: { weight: 2, fits: 'places' },
  part: { weight: 2, fits: 'places' },
  bullet: { weight: 2 },
  detail: { weight: 1 },
  label: { weight: 1 },
  range: { weight: 3 },
  time: { weight: 2, fits: 'title' },
  plain: { weight: 2, fits: 'places' },
}

/** How much alike the shots of a reading are, from 0 to 1: in how many of them each mark stands as often as usual. */
export function likeness(parts: readonly TextPart[], marks: Marks) {
  const shots = parts.filter(({ role }) => role === 'shot')
  let [alike, all] = [0, 0]
  for (const [mark, marked] of marks) {
    const { weight, isName, fits } = traits[mark.split(' ')[0]!]!
    const inShots = shots.map(({ lines }) => lines.filter(line => marked.has(line)))
    const usual = usualCount(mark, inShots[0]!)
    const regular = inShots.filter(
      (found, at) => found.length === usual && (!isName || found[0] === shots[at]!.lines[0]),
    )
    const misfits = parts.filter((part, at) => marked.has(part.lines[0]!) && !mayStand(fits, parts, at))
    const weightOfAll = weight * (inShots.flat().length + misfits.length)
    alike += (weightOfAll * regular.length) / (shots.length + misfits.length)
    all += weightOfAll
  }
  return alike / all
}

/** Once, but where nothing marks them, each shot may have a second line. */
function usualCount(mark: Mark, [, second, third]: TextPart['lines']) {
  return mark === 'plain' && second && !second.isFirst && !third ? 2 : 1
}

function mayStand(fits: Trait['fits'], parts: readonly TextPart[], at: number) {
  const { role, lines } = parts[at]!
  if (role === 'shot') return true
  if (fits === 'title') return at === 0 && !lines[0]!.beginning
  return fits === 'places' && role === 'place' && parts[at + 1]?.role !== 'place'
}
