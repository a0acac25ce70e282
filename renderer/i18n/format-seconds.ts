import { intlLocale, isChineseLanguage } from '#contracts/i18n/languages'
import { currentMessageLanguage } from './message-runtime.ts'

const formats = new Map<string, Intl.NumberFormat>()

function unitFormat(unit: 'second' | 'minute', digits: number, shortest = false) {
  const language = currentMessageLanguage()
  const locale = intlLocale(isChineseLanguage(language) ? 'en' : language) // in Chinese one writes "5s" as well
  const key = [locale, unit, digits, shortest].join()
  const unitDisplay = shortest || (locale === 'en-US' && unit === 'second') ? 'narrow' : 'short'
  const format =
    formats.get(key) ??
    new Intl.NumberFormat(locale, { style: 'unit', unit, unitDisplay, maximumFractionDigits: digits })
  formats.set(key, format)
  return format
}

/** A length as it is written in the page's language, such as "4.5s" or "4,5 с". */
export const formatSeconds = (seconds: number, digits = 1) => unitFormat('second', digits).format(seconds)
export const formatSecondsRange = (from: number, to: number, digits = 1) =>
  unitFormat('second', digits).formatRange(from, to)
/** The unit alone, beside a field. */
export const secondsUnit = () =>
  unitFormat('second', 0, true)
    .formatToParts(5)
    .find(({ type }) => type === 'unit')!.value
export const formatMinutes = (minutes: number) => unitFormat('minute', 0).format(minutes)
