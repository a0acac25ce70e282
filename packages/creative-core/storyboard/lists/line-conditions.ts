// i18n-ignore-file: these are signs that texts have
import type { Test } from './text-lines.ts'

export const isSentence: Test = ({ text }) => /[.!?…。！？]["”」]?$/.test(text)

/** "#coffee #morning" */
export const isHashtag: Test = ({ text }) => /^#\p{L}/u.test(text)

/** Speaks to who reads, as "Here they are:" and "Thanks!". "Hook: Tired?" is a shot, and "Fade to black." may be one. */
export const isRemark: Test = line =>
  isHashtag(line) || /[:：]$/.test(line.text) || /^[^:：]*[!?！？]$/.test(line.text)

/** "Party:" stands above what it names. */
export const opensList: Test = ({ text }) => /^[^:：]{1,40}[:：]$/.test(text)

export const areMost = <T>(all: readonly T[], isOne: (one: T) => boolean) =>
  2 * all.filter(isOne).length >= all.length

export function findRepeated(names: readonly string[]): ReadonlySet<string> {
  const uses = Map.groupBy(names, name => name)
  return new Set(names.filter(name => uses.get(name)!.length > 1))
}
