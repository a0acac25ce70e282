/*
 * Offers the inspiration library to other code: its panel, which a dynamic import loads apart from
 * this module, and the hand-off with its limit.
 */
import { h } from 'vue'
import { t } from '#renderer/i18n'
import { lazyPanel, ShellLoading } from '#renderer/kit'

export const InspirationLibrary = lazyPanel(
  () => import('./inspiration-library.vue'),
  () => h(ShellLoading, { label: t('studio.home.featuredOpening') }),
)

export {
  clearLibraryHandoff,
  LIBRARY_PROMPT_LIMIT,
  type LibraryHandoff,
  returnLibraryHandoff,
  takeLibraryHandoffs,
} from './library-handoff.ts'
export { libraryImageSources } from './library-media.ts'
