import { computed } from 'vue'
import {
  isRtlLanguage,
  normalizeLanguage,
  pickLanguage,
  SUPPORTED_LANGUAGES,
} from '#contracts/i18n/languages'
import { msg } from '#contracts/i18n/message'
import {
  currentMessageLanguage,
  loadMessageCatalog,
  messageCatalog,
  setMessageLanguage,
  translateFormat,
  translateUi,
} from '#renderer/i18n'

const isCatalogLoaded = (code: string) => messageCatalog(code) !== undefined
let revision = 0

/** The page's texts and language, under the names that scripts know. */
export const pluginMessages = {
  /** Grows when the language changes, or its table arrives. */
  catalogRevision: computed(() => {
    isCatalogLoaded(currentMessageLanguage())
    return ++revision
  }),
  detectLocale: pickLanguage,
  getLocale: currentMessageLanguage,
  isCatalogLoaded,
  isRtlLocale: isRtlLanguage,
  loadCatalog: loadMessageCatalog,
  locale: computed(currentMessageLanguage),
  msg,
  normalizeLocale: normalizeLanguage,
  setLocale: setMessageLanguage,
  supportedLocales: SUPPORTED_LANGUAGES,
  t: translateFormat,
  translate: translateUi,
}
