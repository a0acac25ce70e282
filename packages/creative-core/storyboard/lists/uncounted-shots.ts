// i18n-ignore-file: these are words that files have
import { areWhole } from '#creative-core/storyboard/shot-times'
import { simplified } from '#creative-core/storyboard/simplified'
import type { Test, TextLine } from './text-lines.ts'

/** What the first shots of a film are called, in the languages of most chat models' answers. */
const OPENINGS = [
  'hook|intro|introduction|opening|beginning|einstieg|anfang|gancho|introducción|apertura',
  'accroche|ouverture|abertura|introdução|хук|вступление|начало',
  'オープニング|フック|冒頭|導入|오프닝|훅|인트로|도입|开场|开头|开端|钩子|引入|片头',
].join('|')
/** And the last ones. */
const ENDINGS = [
  'ending|end|end card|closing|outro|cta|call to action|schluss|abschluss|ende|aufruf|cierre|final',
  'llamada a la acción|conclusion|fin|appel à l.action|encerramento|chamada para ação',
  'финал|концовка|призыв к действию|エンディング|締め|엔딩|아웃트로|마무리|结尾|收尾|片尾|引导关注|行动号召',
].join('|')
export const STATIONS = `${OPENINGS}|middle|climax|payoff|发展|高潮|${ENDINGS}`

/** With what stands between it and its shot. */
const nameReader = (stations: string) =>
  new RegExp(`^\\P{L}*(?:the |final )?(?:${stations})(?: shot| scene)?\\s*(?:[:–—-]\\s*|(?=[([|])|$)`, 'iu')
const [OPENING, ENDING, STATION] = [OPENINGS, ENDINGS, STATIONS].map(nameReader) as [RegExp, RegExp, RegExp]
/** "Ende: 12 Uhr" is for the crew. */
const CLOCK = /^[^:]+:\D{0,4}\d+(:\d\d|\s*(uhr|h|am|pm)(?!\p{L}))/iu

const isCounted: Test = ({ beginning }) => /^(shot|scene|part|number|name)/.test(beginning)

/** "Hook: a fox" and "CTA: our logo" are shots around "Scene 1: snow" or "1. snow", and so begin as these do. */
export function withUncounted(lines: readonly TextLine[]): readonly TextLine[] {
  const counted = lines.filter(isCounted)
  const [first] = counted
  if (!first) return lines
  // whatever it is called, a shot may tell a range that goes on from theirs
  const areRanges = counted.every(({ time }) => time) && areWhole(lines.flatMap(({ time }) => time || []))
  const isDetail: Test = line => Boolean(line.label) || (line.sign !== '' && line.depth > first.depth)
  const areOfBrief = findThoseOfBrief(lines.filter(line => isCounted(line) || !isDetail(line)))

  let { beginning } = first
  return lines.map((line, at) => {
    if (isCounted(line)) ({ beginning } = line)
    if (isCounted(line) || isDetail(line) || areOfBrief.has(line)) return line
    const isRange = areRanges && line.time !== ''
    const name = (isRange ? /^[^:]{1,30}(:\s*|$)/ : STATION).exec(simplified(line.words))?.[0] ?? ''
    const hasWords = name.length < line.words.length
    const next = lines[at + 1]
    const isAbove = next && !isCounted(next) // its own text, where "Intro" may also stand above several shots
    if (!isRange && !(name && (hasWords || isAbove))) return line
    // "Hook" says no more than "Scene 1", above what is seen
    return hasWords || first.words
      ? { ...line, beginning }
      : { ...line, beginning, name: line.words, words: '' }
  })
}

/**
 * A brief tells of the whole film by such names: "Hook: " and "CTA: " side by side, or among "Platform: " and "Caption: ".
 * Nor are they shots that alone don't tell how long they are.
 */
function findThoseOfBrief(lines: readonly TextLine[]): ReadonlySet<TextLine> {
  const wordsOf = (line: TextLine) => simplified(line.words)
  const stations = new Set(
    lines.filter(line => !isCounted(line) && !line.time && STATION.test(wordsOf(line))),
  )
  const film = lines.filter(line => isCounted(line) || stations.has(line))
  const names = film.map(line => (stations.has(line) ? wordsOf(line) : ''))
  if (names.some((name, at) => OPENING.test(name) && ENDING.test(names[at + 1] ?? ''))) return stations

  const isTold: Test = line => /^[^:]{1,30}(:| [–—-] )./.test(wordsOf(line))
  const isOther: Test = line => isTold(line) && !stations.has(line)
  const starts = lines.flatMap(({ isFirst }, at) => (isFirst ? at : []))
  const paragraphs = starts.map((start, at) => lines.slice(start, starts[at + 1]))
  const beside = new Set(paragraphs.filter(all => all.some(isOther) && !all.some(isCounted)).flat())
  const areTimed = lines.every((line, at) => !isCounted(line) || line.time || lines[at + 1]?.time)
  const isOfBrief: Test = line => beside.has(line) || (areTimed && isTold(line)) || CLOCK.test(wordsOf(line))
  return new Set([...stations].filter(isOfBrief))
}
