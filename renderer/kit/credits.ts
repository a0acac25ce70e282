import { t } from '#renderer/i18n'
import { useLang } from '#renderer/language'

/** An amount of credits and its unit, for where the two are set apart. */
export function splitCredits(amount: number | string) {
  const number = Number(amount)
  const value = Number.isFinite(number)
    ? number.toLocaleString(useLang().locale.value, { maximumFractionDigits: 4 })
    : String(amount)
  return { value, unit: t('studio.creditsUnit', { value }) }
}

/** To two decimals, never more than there is. By its digits: 1.15 × 100 is a little less than 115. */
export const cutCredits = (amount: number) => Number(amount.toFixed(8).slice(0, -6))

export function formatCredits(amount: number | string) {
  const { value, unit } = splitCredits(amount)
  return `${value} ${unit}`
}
