// i18n-ignore-file: these are words that files have
import { headingOf, type Heading } from '#creative-core/storyboard/column-headings'
import { saysMoreThanTime, timesIn } from '#creative-core/storyboard/shot-times'
import { findRepeated } from './line-conditions.ts'
import { FRAMING } from './screenplay.ts'

/** "Sound: rain" says what a column would say under that heading. "Vibe: cosy" has one of the list's own. */
export type Label = { name: string; heading: Heading | 'own'; words: string }

/** "Sound: ", "【画面】" and "【画面】：" */
const LABEL = /^\s*(?:【([^】]{1,30})】[:：]?|([^:：]{1,30})[:：])\s*/

/** Knows the names that a list has for what it tells of each shot, in any language. `lines` are empty where shots begin. */
export function labelReader(lines: readonly string[]) {
  const own = findOwnNames(lines)

  return (text: string, isHeading: boolean): Label | undefined => {
    const sum = readSum(text)
    if (sum) return sum
    const [all = '', bracketed, written] = LABEL.exec(text) ?? []
    const name = written ?? bracketed ?? (isHeading ? text : '') // "### Sound" stands above what it names
    const words = all && text.slice(all.length)
    const isTime = timesIn(words)[0]?.[0] === words
    const heading = headingOf(name) ?? (own.has(name) ? (isTime ? 'time' : 'own') : undefined)
    const isCue = heading === 'start' || heading === 'end' // "End: black" is none
    return heading && (!isCue || /^\d/.test(words)) ? { name, heading, words } : undefined
  }
}

/** Those that stand below more than one line without such a name. "Wide: a fox" is a shot. */
function findOwnNames(lines: readonly string[]): ReadonlySet<string> {
  const all = lines.map(line => {
    const name = LABEL.exec(line)?.[2] ?? ''
    return /^\p{L}\P{N}*$/u.test(name) && !FRAMING.test(`${name}:`) ? name : ''
  })
  const again = findRepeated(all)
  const names = all.map(name => (again.has(name) ? name : '')) // "Arrival: a ferry" is a shot, too
  const tops = names.flatMap((name, at) => (name ? [] : at))
  return findRepeated(tops.flatMap((top, at) => [...new Set(names.slice(top + 1, tops[at + 1]))]))
}

/** "Total 30 s" has no colon. */
function readSum(text: string): Label | undefined {
  const [name = ''] = text.split(/\d/, 1)
  const words = text.slice(name.length)
  if (!words || /[:：]/.test(name) || headingOf(name) !== 'sum' || saysMoreThanTime(words)) return
  return { name: name.trim(), heading: 'sum', words }
}
