import { MODEL_DESCRIPTIONS } from './model-descriptions.ts'
import { MODEL_PROFILE_LOCALES, type ModelProfileLocale } from './model-profile-locales.ts'

export { MODEL_DESCRIPTIONS }

/** Where a public name's description stands. */
const ALIASES: Record<string, string> = {
  'seedream-5.0-pro': 'doubao-seedream-5-0-pro',
  'seedream-5.0-flash': 'doubao-seedream-5-0-flash',
  'seedream-4.0': 'doubao-seedream-4-0',
  'nano-banana-2.1': 'gemini-nano-banana-2.1',
  'nano-banana-pro': 'gemini-3-pro-image',
  'nano-banana-2-lite': 'gemini-3.1-flash-lite-image',
  'wan-3.0': 'wan3.0-video',
  'wan-3.0-prime': 'wan3.0-video-prime',
  'minimax-h3': 'MiniMax-H3',
}

/** What a model does best, in one line for the reader; empty for a model that we don't know. */
export function modelDescription(model: string, locale: string) {
  const id = model.trim()
  const key = Object.hasOwn(MODEL_DESCRIPTIONS, id) ? id : (ALIASES[id] ?? '')
  const description = Object.hasOwn(MODEL_DESCRIPTIONS, key) ? MODEL_DESCRIPTIONS[key] : undefined
  return description?.[modelProfileLocale(locale)] ?? ''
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
