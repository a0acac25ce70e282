import { defineAsyncComponent, h } from 'vue'
import { t } from '#renderer/i18n'
import { ShellLoading } from '#renderer/kit'

export const InspirationLibrary = defineAsyncComponent({
  loader: () => import('./inspiration-library.vue'),
  loadingComponent: () => h(ShellLoading, { label: t('studio.home.featuredOpening') }),
})

export {
  clearLibraryHandoff,
  LIBRARY_PROMPT_LIMIT,
  type LibraryHandoff,
  readLibraryHandoff,
} from './library-handoff.ts'
export { libraryImageSources } from './library-media.ts'
