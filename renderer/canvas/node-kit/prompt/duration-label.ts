import { clockTime } from '#contracts/media/clock-time'
import { formatSeconds } from '#renderer/i18n'

/** Short clips to a tenth of a second, longer ones as minutes and seconds; empty when it isn't known. */
export function durationLabel(seconds: number | undefined) {
  if (seconds === undefined || !Number.isFinite(seconds) || seconds < 0) return ''
  return seconds < 60 ? formatSeconds(seconds) : clockTime(seconds)
}
