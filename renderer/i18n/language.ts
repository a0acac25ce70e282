import { watch } from 'vue'
import { isRtlLanguage, normalizeLanguage, resolveLanguageSetting } from '#contracts/i18n/languages'
import { currentMessageLanguage, setMessageLanguage } from './message-runtime.ts'

/** The language that whoever opened this page asked for; it holds until the user chooses another. */
export const languageOfAddress = () =>
  normalizeLanguage(window.__KVT_INITIAL_LANG__) ??
  normalizeLanguage(new URLSearchParams(location.search).get('lang'))

let requested = ''

/** Switches the page to a language, or with "system" to that of the operating system from now on. */
export function requestLanguage(setting: string) {
  requested = setting
  setMessageLanguage(resolveLanguageSetting(setting, navigator.languages) || 'en')
}

/** Keeps the document's language and direction in step; both our styles and the host read them. */
export function followLanguage() {
  window.addEventListener('languagechange', () => requested === 'system' && requestLanguage(requested))
  watch(
    currentMessageLanguage,
    language => {
      document.documentElement.lang = language
      document.documentElement.dir = isRtlLanguage(language) ? 'rtl' : 'ltr'
    },
    { immediate: true, flush: 'sync' },
  )
}

declare global {
  interface Window {
    __KVT_INITIAL_LANG__?: string
  }
}
