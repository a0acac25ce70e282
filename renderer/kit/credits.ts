import { t } from '#renderer/shell'

/** An amount of credits and its unit, for where the two are set apart. */
export function splitCredits(amount: number | string) {
  const number = Number(amount)
  const value = Number.isFinite(number) ? String(Math.round(number * 10_000) / 10_000) : String(amount)
  return { value, unit: t('studio.creditsUnit', { value }) }
}

export function formatCredits(amount: number | string) {
  const { value, unit } = splitCredits(amount)
  return `${value} ${unit}`
}
