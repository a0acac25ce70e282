/*
 * Puts model accounts into words and colours for the settings: service names, an avatar's
 * gradient, when and where an account is used, and how much quota is left. These are plain
 * functions without state; texts go through `translateUi` when called, so they follow the language
 * at that moment.
 */
import type { ModelAccountSummary, QuotaWindow } from '#contracts/models/model-sign-in'
import { translateUi } from '#renderer/i18n'
import { hueOf } from '#renderer/kit'
import type { TextProviderPreset } from '#renderer/settings/models/presets/preset'
import { dotted } from '#renderer/settings/models/provider-words'

const SIGN_IN_SERVICE_NAMES: Record<string, [name: string, subtitle: string]> = {
  'openai-oauth': ['ChatGPT', 'Plus / Pro / Business'],
  'google-oauth': ['Gemini Code Assist', 'Google 账号'],
  'antigravity-oauth': ['Antigravity', 'Google 账号'],
  'anthropic-oauth': ['Claude', 'Pro / Max'],
  'copilot-oauth': ['GitHub Copilot', 'GitHub 账号'],
  'kimi-oauth': ['Kimi Code', 'Kimi 会员'],
  'xai-oauth': ['Grok', 'SuperGrok / X Premium'],
}

export function serviceNames({ id, label }: TextProviderPreset) {
  // A preset that isn't in the table shows its own translated label and a general subtitle.
  const [name, subtitle] = SIGN_IN_SERVICE_NAMES[id] ?? [translateUi(label), '账号登录']
  return { name, subtitle: translateUi(subtitle) }
}

export function accountAvatarGradient(label: string) {
  const hue = hueOf(label)
  // The second hue wraps round the colour circle: 350 gives 14.
  return `linear-gradient(160deg, hsl(${hue} 70% 62%), hsl(${(hue + 24) % 360} 62% 48%))`
}

/** When it signed in, and which providers use it. */
export function accountStory(
  { loggedInAt, providerIds }: ModelAccountSummary,
  providers: { id: string; label: string }[],
  locale: string,
) {
  const users = providers.filter(({ id }) => providerIds.includes(id)).map(({ label }) => label)
  const time = (at: number) =>
    new Date(at).toLocaleString(locale, {
      month: 'short',
      day: 'numeric',
      hour: '2-digit',
      minute: '2-digit',
    })
  return dotted(
    loggedInAt && translateUi('登录于 {0}', { 0: time(loggedInAt) }),
    users.length && translateUi('用于 {0}', { 0: users.join(translateUi('、')) }),
  )
}

export function quotaGauge({ usedPercent, windowSeconds }: QuotaWindow) {
  // Use above 100 percent shows as nothing left, not as a negative rest.
  const left = Math.max(0, 100 - usedPercent)
  const caption = dotted(quotaWindowLabel(windowSeconds), translateUi('剩余 {0}%', { 0: Math.round(left) }))
  return { left, low: usedPercent >= 80, caption }
}

/**
 * Ordered from long to short, because the first span that divides the minutes evenly is taken.
 */
const SPANS = [
  [10_080, '{0} 周'],
  [1440, '{0} 天'],
  [60, '{0} 小时'],
  [1, '{0} 分钟'],
] as const

function quotaWindowLabel(seconds = 0) {
  const minutes = Math.round(seconds / 60)
  // 18000 seconds are 300 minutes, shown as 5 hours, while 90 minutes stay minutes. The span of 1
  // divides every whole number, so something is found. Zero matches weeks, hence the check below.
  const [length, text] = SPANS.find(([span]) => minutes % span === 0)!
  return minutes ? translateUi(text, { 0: minutes / length }) : ''
}
