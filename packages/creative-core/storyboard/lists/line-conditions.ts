// i18n-ignore-file: these are signs that texts have
import type { Test } from './text-lines.ts'

export const isSentence: Test = ({ text }) => /[.!?…。！？]["”」]?$/.test(text)

/** "Party:" stands above what it names. */
export const opensList: Test = ({ text }) => /^[^:：]{1,40}[:：]$/.test(text)

export const areMost = <T>(all: readonly T[], isOne: (one: T) => boolean) =>
  2 * all.filter(isOne).length >= all.length
