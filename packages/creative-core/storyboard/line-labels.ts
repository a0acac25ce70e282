// i18n-ignore-file: these are words that files have
import { headingOf, type Heading } from './column-headings.ts'
import { FRAMING } from './screenplay.ts'
import { saysMoreThanTime, timesIn } from './shot-times.ts'

/** "Sound: rain" says what a column would say under that heading. */
export type Label = { name: string; heading: Heading; words: string }

const LABEL = /^\s*(?:【([^】]{1,30})】[:：]?|([^:：]{1,30})[:：])\s*/

/** Also "- Vibe: cosy" and "- Vibe: sad" tell the same of two shots, but "- Wide: a fox" is one. */
export function labelReader(items: readonly string[]) {
  const names = items.flatMap(text => LABEL.exec(text)?.[2] ?? [])
  const once = new Set<string>()
  const shared = new Set(names.filter(name => once.size === once.add(name).size))
  const isOwn = (name: string) => shared.has(name) && /^\p{L}\P{N}*$/u.test(name) && !FRAMING.test(`${name}:`)

  return (text: string, isHeading: boolean): Label | undefined => {
    const [total] = text.split(/\d/, 1) // "Total 30 s" has no colon
    const time = text.slice(total!.length)
    if (time && headingOf(total!) === 'sum' && !/[:：]/.test(total!) && !saysMoreThanTime(time))
      return { name: total!.trim(), heading: 'sum', words: time }
    const [all = '', bracketed, name = bracketed ?? (isHeading ? text : '')] = LABEL.exec(text) ?? []
    const words = all && text.slice(all.length)
    const isTime = timesIn(words)[0]?.[0] === words
    const heading = headingOf(name) ?? (isOwn(name) ? (isTime ? 'time' : 'other') : undefined)
    const isCue = heading === 'start' || heading === 'end' // "End: black" is none
    return heading && (!isCue || /^\d/.test(words)) ? { name, heading, words } : undefined
  }
}
