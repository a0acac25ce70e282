// i18n-ignore-file: these are words that files have
import { areWhole } from '#creative-core/storyboard/shot-times'
import { simplified } from '#creative-core/storyboard/simplified'
import type { Test, TextLine } from './text-lines.ts'

/** What the first shots of a film are called, or the last, in the languages of most chat models' answers. */
export const STATIONS = [
  'hook|intro|introduction|opening|beginning|middle|climax|payoff|ending|end|end card|closing|outro|cta|call to action',
  'einstieg|anfang|schluss|abschluss|ende|aufruf|gancho|introducción|apertura|cierre|final|llamada a la acción',
  'accroche|ouverture|conclusion|fin|appel à l.action|abertura|introdução|encerramento|chamada para ação',
  'хук|вступление|начало|финал|концовка|призыв к действию',
  'オープニング|フック|冒頭|導入|エンディング|締め|오프닝|훅|인트로|도입|엔딩|아웃트로|마무리',
  '开场|开头|开端|钩子|引入|片头|发展|高潮|结尾|收尾|片尾|引导关注|行动号召',
].join('|')
/** With what stands between it and its shot. */
const STATION = new RegExp(
  `^\\P{L}*(?:the |final )?(?:${STATIONS})(?: shot| scene)?\\s*(?:[:–—-]\\s*|(?=[([|])|$)`,
  'iu',
)

/** "Hook: a fox" and "CTA: our logo" are shots around "Scene 1: snow" or "1. snow", and so begin as these do. */
export function withUncounted(lines: readonly TextLine[]): readonly TextLine[] {
  const isCounted: Test = ({ beginning }) => /^(shot|scene|part|number|name)/.test(beginning)
  const counted = lines.filter(isCounted)
  const [first] = counted
  if (!first) return lines
  // whatever it is called, a shot may tell a range that goes on from theirs
  const areRanges = counted.every(({ time }) => time) && areWhole(lines.flatMap(({ time }) => time || []))

  let { beginning } = first
  return lines.map((line, at) => {
    if (isCounted(line)) ({ beginning } = line)
    const isDetail = line.label || (line.sign && line.depth > first.depth)
    if (isCounted(line) || isDetail) return line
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
