import type { TypicalTiming } from '#contracts/models/media-models'
import { formatMinutes, formatSeconds } from '#renderer/i18n'

/** What the model lists have told of how long each model takes. */
const timings = new Map<string, TypicalTiming>()

/** Takes over a new list; one that says nothing of timing leaves what is known. */
export function setTypicalTimings(
  models: readonly { modelId: string; typicalTiming?: TypicalTiming | null }[],
) {
  if (!models.some(model => 'typicalTiming' in model)) return
  timings.clear()
  for (const { modelId, typicalTiming } of models) if (typicalTiming) timings.set(modelId, typicalTiming)
}

/** How many seconds a model usually takes, for videos of the given length or of a middling one. */
export function typicalSeconds(modelId: string, kind: 'image' | 'video', duration?: number) {
  const { seconds, byDuration = {} } = timings.get(modelId.trim()) ?? {}
  if (kind === 'image') return seconds && seconds > 0 ? seconds : undefined
  const known = Object.entries(byDuration)
    .map(([length, value]) => ({ length: Number(length), value }))
    .filter(({ length, value }) => length > 0 && value > 0)
    .sort((a, b) => a.length - b.length)
  if (!duration) return known[Math.floor((known.length - 1) / 2)]?.value
  const distance = ({ length }: { length: number }) => Math.abs(length - duration)
  return known.reduce<(typeof known)[0] | undefined>(
    (nearest, one) => (nearest && distance(nearest) <= distance(one) ? nearest : one),
    undefined,
  )?.value
}

/** Such as "40s" or "3 min"; empty where nobody has measured it. */
export function typicalTimingLabel(modelId: string, kind: 'image' | 'video', duration?: number) {
  const seconds = typicalSeconds(modelId, kind, duration)
  if (!seconds || !timings.get(modelId.trim())?.measured) return ''
  return seconds < 60
    ? formatSeconds(Math.max(10, Math.round(seconds / 10) * 10))
    : formatMinutes(Math.round(seconds / 60))
}
