import { clockTime } from '#contracts/media/clock-time'

export function formatShareDate(time: string, locale: string) {
  const date = new Date(time)
  return Number.isNaN(date.getTime())
    ? ''
    : date.toLocaleString(locale, { dateStyle: 'medium', timeStyle: 'short' })
}

/** Minutes, seconds and hundredths. */
export function formatPreviewTime(seconds: number) {
  const hundredths = Math.floor(seconds * 100 + 1e-6)
  return `${clockTime(hundredths / 100, 2)}.${String(hundredths % 100).padStart(2, '0')}`
}
