import type { Language } from 'element-plus/es/locale'
import english from 'element-plus/es/locale/lang/en'
import simplifiedChinese from 'element-plus/es/locale/lang/zh-cn'
import { computed, shallowRef, watch } from 'vue'
import type { LanguageCode } from '#contracts/i18n/languages'
import { currentMessageLanguage } from '#renderer/i18n'
import { withOwnWords } from './own-words.ts'

/** What the widget kit's own texts are taken from until another language has loaded. */
const defaultControlLocale: Language = simplifiedChinese

type Load = () => Promise<{ default: Language }>
/** The widget kit brings it along anyway, and our own words stand before it. */
const inEnglish: Load = async () => ({ default: english })

const loaders: Record<LanguageCode, Load> = {
  'zh-CN': async () => ({ default: simplifiedChinese }),
  'zh-TW': () => import('element-plus/es/locale/lang/zh-tw'),
  en: inEnglish,
  ja: () => import('element-plus/es/locale/lang/ja'),
  ru: () => import('element-plus/es/locale/lang/ru'),
  vi: () => import('element-plus/es/locale/lang/vi'),
  th: () => import('element-plus/es/locale/lang/th'),
  ko: () => import('element-plus/es/locale/lang/ko'),
  hi: () => import('element-plus/es/locale/lang/hi'),
  id: () => import('element-plus/es/locale/lang/id'),
  ms: () => import('element-plus/es/locale/lang/ms'),
  fil: inEnglish,
  bn: () => import('element-plus/es/locale/lang/bn'),
  ur: inEnglish,
  ta: () => import('element-plus/es/locale/lang/ta'),
  te: () => import('element-plus/es/locale/lang/te'),
  mr: inEnglish,
  pa: inEnglish, // what the kit calls “pa” is Pashto
  ar: () => import('element-plus/es/locale/lang/ar'),
  fa: () => import('element-plus/es/locale/lang/fa'),
  tr: () => import('element-plus/es/locale/lang/tr'),
}

const loadControlLocale = async (language: LanguageCode) => (await loaders[language]()).default

/** The widget kit's texts in the language of the page. */
export function useControlLocale() {
  const locale = shallowRef(defaultControlLocale)
  const follow = async (language: LanguageCode) => {
    const loaded = await loadControlLocale(language).catch(() => locale.value) // the texts on show remain
    if (language === currentMessageLanguage()) locale.value = loaded
  }
  watch(currentMessageLanguage, follow, { immediate: true })
  return computed(() => withOwnWords(locale.value))
}
