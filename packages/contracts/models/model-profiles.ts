import { MODEL_DESCRIPTIONS } from './model-descriptions.ts'
import { customerModelName } from './model-display.ts'
import { MODEL_PROFILE_LOCALES, type ModelProfileLocale } from './model-profile-locales.ts'

export { MODEL_DESCRIPTIONS }

/** What a model does best, in one line for the reader, by its id or public name; empty for one that we don't know. */
export function modelDescription(model: string, locale: string) {
  const name = model.trim()
  const id = Object.keys(MODEL_DESCRIPTIONS).find(id => id === name || customerModelName(id) === name)
  return id ? MODEL_DESCRIPTIONS[id]![modelProfileLocale(locale)] : ''
}

/** The language of the descriptions for a reader; English for one whose language they don't have. */
export function modelProfileLocale(locale = ''): ModelProfileLocale {
  const tag = locale.trim().replaceAll('_', '-').toLowerCase()
  if (/^(zhtw$|zh-(tw|hant|hk|mo))/.test(tag)) return 'zh-TW'
  if (tag.startsWith('zh')) return 'zh-CN'
  if (tag.startsWith('pt')) return 'pt-BR'
  const language = tag.split('-')[0]!.replace(/^tl$/, 'fil')
  return MODEL_PROFILE_LOCALES.find(known => known === language) ?? 'en'
}
