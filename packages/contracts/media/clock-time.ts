/** Whole seconds, as 3:07; with two digits for the minutes, as 03:07. */
export function clockTime(seconds: number, minuteDigits = 1) {
  const whole = Number.isFinite(seconds) ? Math.max(0, Math.floor(seconds)) : 0
  return `${String(Math.floor(whole / 60)).padStart(minuteDigits, '0')}:${String(whole % 60).padStart(2, '0')}`
}
