import { areMost, isSentence } from './line-conditions.ts'
import type { Test, TextLine } from './text-lines.ts'

type Lines = readonly TextLine[]

/** A title is no sentence, but stands above sentences, or above longer paragraphs. */
export function withoutTitle(paragraphs: readonly Lines[]) {
  const [title = [], ...others] = paragraphs
  const isText = (lines: Lines) => lines.length > 1 || (others.length > 1 && isSentence(lines[0]!))
  const isTitle = title.length === 1 && !isSentence(title[0]!) && others.length > 0 && others.every(isText)
  const isTimed = (lines: Lines) => lines[0]!.time !== ''
  const isShot = isTitle && isTimed(title) && others.some(isTimed)
  return isTitle && !isShot ? others : paragraphs
}

/** Where nothing marks shots, a title and a "Thanks!" look like one. What the shots tell besides sets them apart. */
export function withoutRemarks(shots: readonly Lines[], lines: Lines) {
  // "Visual: " and "Sound: " stand below shots
  const below = new Map(lines.map((line, at) => [line, lines[at + 1]]))
  const labelled = shots.filter(shot => shot.some(line => line.label ?? below.get(line)?.label))
  if (labelled.length > 1) return labelled

  // where "Scene 1" and "Scene 2" stand above one shot each, a title has none, nor has a remark below "Scene 3"
  const isCounted = ({ beginning }: TextLine) => beginning === 'scene' || beginning === 'part'
  const topmost = new Set(lines.filter((_, at) => at > 0 && isCounted(lines[at - 1]!)))
  const counted = shots.filter(([first]) => topmost.has(first!))
  const areAll = shots.indexOf(counted.at(-1)!) - shots.indexOf(counted[0]!) === counted.length - 1
  if (counted.length > 1 && areAll) return counted

  // above the first time stands a title, and below the last one a sentence that alone has none is a remark
  const isTimed = (shot: Lines) => shot.some(({ time }) => time)
  const timed = shots.filter(isTimed)
  // "Opening (5s)" stands above the paragraphs that tell what is seen
  const isAboveOther = (shot: Lines) => {
    const next = shots[shots.indexOf(shot) + 1]
    return next?.[0]!.isFirst && !isTimed(next)
  }
  if (timed.length > 1 && timed.every(isAboveOther)) return timed
  if (!areMost(shots, isTimed)) return shots
  const film = shots.slice(shots.findIndex(shot => isTimed(shot) || shot[0]!.beginning))
  const others = film.filter(shot => !isTimed(shot))
  const saysMore: Test = line => isSentence(line) || /^#\p{L}/u.test(line.text) // "#coffee #morning"
  const isRemark = others.length === 1 && others[0] === film.at(-1) && saysMore(others[0]![0]!)
  return isRemark ? film.slice(0, -1) : film
}
