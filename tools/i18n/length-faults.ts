import type { AppText, Translated } from './app-texts.ts'

/** The length of a text as its reader sees it: of a count's forms, only one. */
const lengthOf = (text: string) =>
  text.replace(/\{\w+, (?:plural|select), .*?other \{((?:[^{}]|\{\w+\})*)\}\}/g, '$1').length

/** How the length of a value compares with its English, as a logarithm. */
const ratioOf = (value: string, { english }: AppText) =>
  Math.log((lengthOf(value) + 2) / (lengthOf(english) + 2))

const misfit = (value: string, text: AppText, usual: number) => Math.abs(ratioOf(value, text) - usual)

/** Taken from the sums, it stays the same when values stand with the wrong texts. */
function usualRatio(translations: readonly Translated[]) {
  const sum = (lengths: number[]) => lengths.reduce((one, other) => one + other + 2, 0)
  const values = sum(translations.map(({ value }) => lengthOf(value)))
  return Math.log(values / sum(translations.map(({ text }) => lengthOf(text.english))))
}

/** Labels may well be three times as long as in English. */
const TELLING_LENGTH = 12

/** Texts whose translation is less than a third or more than three times as long as usual in the language. */
export function strangeLengths<Line extends Translated>(translations: readonly Line[]) {
  const usual = usualRatio(translations)
  return translations.filter(
    ({ text, value }) => text.english.length >= TELLING_LENGTH && misfit(value, text, usual) > Math.log(3),
  )
}

const WINDOW = 20

/**
 * Finds where values fit the neighbours of their texts clearly better than their own texts: a translator who
 * skipped a line has numbered all later ones wrongly.
 */
export function slippedFrom<Line extends Translated>(lines: readonly Line[]): Line | undefined {
  const usual = usualRatio(lines)
  for (let start = 0; start < lines.length; start += WINDOW / 2) {
    const window = lines.slice(start, start + WINDOW)
    if (window.length < WINDOW / 2) return undefined
    const misfitOf = (shift: number) =>
      window.reduce(
        (sum, { value, text }, index) =>
          sum + misfit(value, lines[start + index + shift]?.text ?? text, usual),
        0,
      )
    if (Math.min(misfitOf(-1), misfitOf(1)) < misfitOf(0) * 0.7) return window[0]
  }
  return undefined
}
