import type { Language } from 'element-plus/es/locale'
import english from 'element-plus/es/locale/lang/en'
import simplifiedChinese from 'element-plus/es/locale/lang/zh-cn'
import { computed, shallowRef, watch } from 'vue'
import type { LanguageCode } from '#contracts/i18n/languages'
import { currentMessageLanguage } from '#renderer/shell'
import { withSpokenWords } from './spoken-words.ts'

/** What the widget kit's own texts are taken from until another language has loaded. */
export const defaultControlLocale: Language = simplifiedChinese

type Load = () => Promise<{ default: Language }>
const ownSet = (code: 'fil' | 'ur' | 'mr') => async () => ({
  default: (await import('./own-sets.ts')).ownSets[code],
})

const loaders: Record<LanguageCode, Load> = {
  'zh-CN': async () => ({ default: simplifiedChinese }),
  'zh-TW': () => import('element-plus/es/locale/lang/zh-tw'),
  en: async () => ({ default: english }), // the widget kit brings it along anyway
  ja: () => import('element-plus/es/locale/lang/ja'),
  ru: () => import('element-plus/es/locale/lang/ru'),
  vi: () => import('element-plus/es/locale/lang/vi'),
  th: () => import('element-plus/es/locale/lang/th'),
  ko: () => import('element-plus/es/locale/lang/ko'),
  hi: () => import('element-plus/es/locale/lang/hi'),
  id: () => import('element-plus/es/locale/lang/id'),
  ms: () => import('element-plus/es/locale/lang/ms'),
  fil: ownSet('fil'),
  bn: () => import('element-plus/es/locale/lang/bn'),
  ur: ownSet('ur'),
  ta: () => import('element-plus/es/locale/lang/ta'),
  te: () => import('element-plus/es/locale/lang/te'),
  mr: ownSet('mr'),
  pa: () => import('element-plus/es/locale/lang/pa'),
  ar: () => import('element-plus/es/locale/lang/ar'),
  fa: () => import('element-plus/es/locale/lang/fa'),
  tr: () => import('element-plus/es/locale/lang/tr'),
}

export const loadControlLocale = async (language: LanguageCode) => (await loaders[language]()).default

/** The widget kit's texts in the language of the page. */
export function useControlLocale() {
  const locale = shallowRef(defaultControlLocale)
  const follow = async (language: LanguageCode) => {
    const loaded = await loadControlLocale(language).catch(() => locale.value) // the texts on show remain
    if (language === currentMessageLanguage()) locale.value = loaded
  }
  watch(currentMessageLanguage, follow, { immediate: true })
  return computed(() => withSpokenWords(locale.value))
}
