import { computed, inject, provide, type InjectionKey } from 'vue'
import { baseLanguage } from '#contracts/i18n/languages'
import { useLang } from '#renderer/language'

/** What the page does for all that is on it. */
type LibraryPage = {
  /** Shows a text for a moment. */
  notify: (text: string) => void
  /** The user's choice is in the hand-off record: on to the studio. */
  handOff: () => void
}

const key: InjectionKey<LibraryPage> = Symbol('library')
export const provideLibraryPage = (page: LibraryPage) => provide(key, page)
export const useLibraryPage = () => inject(key)!

/** Works speak Chinese or English, whatever the page speaks. `slot` is the place of that language in their lists. */
export function useContentLanguage() {
  const { lang } = useLang()
  return computed(() =>
    baseLanguage(lang.value) === 'zh'
      ? ({ code: 'zh-Hans', slot: 0, label: 'label_zh' } as const)
      : ({ code: 'en', slot: 1, label: 'label_en' } as const),
  )
}
