import { areMost, isHashtag, isRemark, isSentence } from './line-conditions.ts'
import type { TextLine } from './text-lines.ts'

type Lines = readonly TextLine[]

/** A title is no sentence, but stands above sentences, longer paragraphs, or such as "Arrival: a ferry". */
export function withoutTitle(paragraphs: readonly Lines[]) {
  const [title = [], ...others] = paragraphs
  const isTimed = (lines: Lines) => lines[0]!.time !== ''
  const isShot = title.length !== 1 || (isTimed(title) && others.some(isTimed))
  if (isShot || !others.length) return paragraphs

  const isText = (lines: Lines) =>
    lines.length > 1 ||
    (others.length > 1 && (isTitled(lines) || isSentence(lines[0]!) || isHashtag(lines[0]!)))
  const opensAll = /[:：]$/.test(title[0]!.text) // "Here are the shots:"
  const isAbove = opensAll || (!isSentence(title[0]!) && !isTitled(title) && others.every(isText))
  return isAbove ? others : paragraphs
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
  const film = areMost(shots, isTimed)
    ? shots.slice(shots.findIndex(shot => isTimed(shot) || shot[0]!.beginning))
    : shots
  const last = film.at(-1)
  const isOnlyOne = (isSo: (shot: Lines) => boolean) => film.every(shot => isSo(shot) === (shot !== last))
  const isAside = ([line]: Lines) =>
    isHashtag(line!) ||
    (isOnlyOne(isTimed) && isSentence(line!)) ||
    ((isOnlyOne(isTitled) || isOnlyOne(isHeaded)) && isRemark(line!))
  return film.length > 2 && isAside(last!) ? film.slice(0, -1) : film
}

/** "Arrival: a ferry" */
const isTitled = ([first]: Lines) => /^[^:：]{1,30}([:：]|\s[–—-]\s)/.test(first!.text)
/** "Arrival" above "A ferry" */
const isHeaded = ([first, second]: Lines) => second !== undefined && !isSentence(first!)
