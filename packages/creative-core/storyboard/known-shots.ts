import { storyboardTextFields, type StoryboardShot } from './storyboard-document.ts'

/** The earlier shot that one was, or was a part of: then another one is that shot by now. */
export type KnownShot = { was: StoryboardShot; isPart?: true }

/** So much of the shorter text stands in the longer one where one was made of the other. */
const MOST = 0.6

/**
 * For shots that are written anew, as in a list that was corrected elsewhere, finds those that they were: by all that
 * they say, by what they show, or by most of its words. Those of another film may only say the very same.
 */
export function findKnownShots(earlier: readonly StoryboardShot[], shots: readonly StoryboardShot[]) {
  const known = new Map<StoryboardShot, KnownShot>()
  const free = new Set(earlier)
  const allTexts = (shot: StoryboardShot) => storyboardTextFields.map(field => shot[field].trim()).join('\n')
  for (const said of [allTexts, ({ description }: StoryboardShot) => description.trim()]) {
    const alike = Map.groupBy(free, said)
    for (const shot of shots) {
      const was = !known.has(shot) && said(shot).trim() && alike.get(said(shot))?.shift()
      if (was && free.delete(was)) known.set(shot, { was })
    }
  }

  const same = new Map(known)
  const compare = comparison(earlier, shots)
  const reworded = shots
    .filter(shot => !known.has(shot))
    .flatMap(shot => [...free].map(was => ({ shot, was, ...compare(shot, was) })))
    .filter(({ ofShorter }) => ofShorter >= MOST)
    .sort((one, other) => other.ofLonger - one.ofLonger)
  for (const { shot, was } of reworded) if (!known.has(shot) && free.delete(was)) known.set(shot, { was })
  // "Close-up" and "Logo" stand in many films
  const isSameFilm = 3 * known.size >= Math.min(earlier.length, shots.length)
  if (!isSameFilm) return { known: same, isSameFilm }
  for (const { shot, was } of reworded) if (!known.has(shot)) known.set(shot, { was, isPart: true })
  return { known, isSameFilm }
}

const segmenter = new Intl.Segmenter(undefined, { granularity: 'word' })
export const wordsOf = (text: string) =>
  new Set(
    [...segmenter.segment(text.toLowerCase())].flatMap(({ segment, isWordLike }) =>
      isWordLike ? segment : [],
    ),
  )

type Pair = [one: StoryboardShot, other: StoryboardShot]

/** How much of their words two shots have in common. One that many shots have, such as a name, tells little of each. */
function comparison(earlier: readonly StoryboardShot[], shots: readonly StoryboardShot[]) {
  const [shown, spoken] = (['description', 'dialogue'] as const).map(field => {
    const words = new Map([...earlier, ...shots].map(shot => [shot, wordsOf(shot[field])]))
    const uses = Map.groupBy(
      earlier.flatMap(shot => [...words.get(shot)!]),
      word => word,
    )
    const weigh = (some: ReadonlySet<string>) =>
      some.values().reduce((sum, word) => sum + 1 / (uses.get(word)?.length ?? 1), 0)
    const weights = new Map(words.entries().map(([shot, some]) => [shot, weigh(some)]))
    return (...pair: Pair) => {
      const [one, other] = pair.map(shot => words.get(shot)!)
      const common = weigh(one!.intersection(other!))
      const each = pair.map(shot => weights.get(shot)!)
      return { ofShorter: common / Math.min(...each), ofLonger: common / Math.max(...each) }
    }
  })
  return (...pair: Pair) => (pair.every(shot => shot.description.trim()) ? shown! : spoken!)(...pair)
}
