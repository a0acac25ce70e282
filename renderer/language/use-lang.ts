import { computed } from 'vue'
import { intlLocale, isRtlLanguage, normalizeLanguage } from '#contracts/i18n/languages'
import { updateUiSettings } from '#renderer/app-settings'
import { currentMessageLanguage, requestLanguage } from '#renderer/i18n'

const lang = computed(currentMessageLanguage)
const locale = computed(() => intlLocale(lang.value))
const dir = computed(() => (isRtlLanguage(lang.value) ? 'rtl' : 'ltr'))

/** The language of the page: its code, the locale for numbers and dates, and the direction of writing. */
export const useLang = () => ({ lang, locale, dir, setLang: setAppLanguage })

/** Makes a language the user's choice, here, in other windows and at the next start. */
function setAppLanguage(tag: string) {
  const language = normalizeLanguage(tag) ?? 'en'
  updateUiSettings({ language })
  requestLanguage(language)
  document.documentElement.dataset.landingLang = language
}
