/*
 * Pairs each easing value with its name, translated at the time of the call.
 */
import { easingNames, type Easing } from '#director-document/schema/camera'
import { translateUi } from '#renderer/i18n'

export const easingOptions = () =>
  Object.entries(easingNames).map(([value, name]) => ({ value: value as Easing, label: translateUi(name) }))
