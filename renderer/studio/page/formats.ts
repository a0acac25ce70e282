import { computed } from 'vue'
import { useLang } from '#renderer/language'

const UNITS = ['B', 'KB', 'MB', 'GB']

/** Such as "1.5 KB" and "15 KB"; empty where there is nothing. */
export function fileSizeText(bytes?: number) {
  if (!bytes || !(bytes > 0)) return ''
  const unit = Math.min(3, Math.floor(Math.log(bytes) / Math.log(1024)))
  const amount = bytes / 1024 ** unit
  const digits = unit === 3 || (unit > 0 && amount < 10) ? 1 : 0
  return `${amount.toFixed(digits)} ${UNITS[unit]}`
}

const SHORT: Intl.DateTimeFormatOptions = {
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
  hourCycle: 'h23',
}

/** Dates and amounts as the reader's language writes them; empty for what is no date. */
export function useFormats() {
  const { locale } = useLang()
  const date = (value: unknown, options: Intl.DateTimeFormatOptions = SHORT) => {
    const time = new Date(String(value ?? ''))
    return isNaN(time.getTime()) ? '' : time.toLocaleString(locale.value, options)
  }
  const number = computed(() => new Intl.NumberFormat(locale.value, { maximumFractionDigits: 4 }))
  return { date, number }
}
