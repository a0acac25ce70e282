// i18n-ignore-file: these are words that files have
import { headingOf, type Heading } from '#creative-core/storyboard/column-headings'
import { saysMoreThanTime, timesIn } from '#creative-core/storyboard/shot-times'
import { FRAMING } from './screenplay.ts'

/** "Sound: rain" says what a column would say under that heading. */
export type Label = { name: string; heading: Heading; words: string }

/** "Sound: ", "【画面】" and "【画面】：" */
const LABEL = /^\s*(?:【([^】]{1,30})】[:：]?|([^:：]{1,30})[:：])\s*/

/** Also "- Vibe: cosy" and "- Vibe: sad" tell the same of two shots, but "- Wide: a fox" is one. */
export function labelReader(items: readonly string[]) {
  const names = items.flatMap(text => LABEL.exec(text)?.[2] ?? [])
  const uses = Map.groupBy(names, name => name)
  const isShared = (name: string) => (uses.get(name)?.length ?? 0) > 1
  const isOwn = (name: string) => isShared(name) && /^\p{L}\P{N}*$/u.test(name) && !FRAMING.test(`${name}:`)

  return (text: string, isHeading: boolean): Label | undefined => {
    const sum = readSum(text)
    if (sum) return sum
    const [all = '', bracketed, written] = LABEL.exec(text) ?? []
    const name = written ?? bracketed ?? (isHeading ? text : '') // "### Sound" stands above what it names
    const words = all && text.slice(all.length)
    const isTime = timesIn(words)[0]?.[0] === words
    const heading = headingOf(name) ?? (isOwn(name) ? (isTime ? 'time' : 'other') : undefined)
    const isCue = heading === 'start' || heading === 'end' // "End: black" is none
    return heading && (!isCue || /^\d/.test(words)) ? { name, heading, words } : undefined
  }
}

/** "Total 30 s" has no colon. */
function readSum(text: string): Label | undefined {
  const [name = ''] = text.split(/\d/, 1)
  const words = text.slice(name.length)
  if (!words || /[:：]/.test(name) || headingOf(name) !== 'sum' || saysMoreThanTime(words)) return
  return { name: name.trim(), heading: 'sum', words }
}
