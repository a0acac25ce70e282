import { defineAsyncComponent, h } from 'vue'
import { ShellLoading } from '#renderer/kit'
import { t } from '#renderer/shell'

export const InspirationLibrary = defineAsyncComponent({
  loader: () => import('./inspiration-library.vue'),
  loadingComponent: () => h(ShellLoading, { label: t('studio.home.featuredOpening') }),
})
