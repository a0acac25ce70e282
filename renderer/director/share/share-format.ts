export function formatShareDate(time: string, locale: string) {
  const date = new Date(time)
  return Number.isNaN(date.getTime())
    ? ''
    : date.toLocaleString(locale, { dateStyle: 'medium', timeStyle: 'short' })
}

/** Minutes, seconds and hundredths. */
export function formatPreviewTime(seconds: number) {
  const hundredths = Math.floor(seconds * 100 + 1e-6)
  const [minutes, whole, rest] = [hundredths / 6000, (hundredths / 100) % 60, hundredths % 100].map(part =>
    String(Math.floor(part)).padStart(2, '0'),
  )
  return `${minutes}:${whole}.${rest}`
}
