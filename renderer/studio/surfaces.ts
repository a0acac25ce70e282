import { defineAsyncComponent, h, type Component } from 'vue'
import { t, translateUi } from '#renderer/i18n'
import { ShellLoading } from '#renderer/kit'
import SurfaceFailed from './surface-failed.vue'

export type SurfaceId = keyof typeof surfaces

type Surface = {
  /** Takes what it needs from `useStudio`, and is built anew for each account. */
  view: Component
  /** Stands in the window's title after the product's name. */
  title?: () => string
}

/** The places of the studio; one shows at a time. `look` is the canvas. */
const surfaces = {
  home: { view: onDemand(() => import('./home/studio-home.vue')) },
  look: { view: onDemand(() => import('./canvas-surface.vue')) },
  history: {
    view: onDemand(() => import('./history/history-page.vue')),
    title: () => t('desktop.nav.history'),
  },
  assets: { view: onDemand(() => import('./assets/assets-page.vue')), title: () => t('desktop.nav.assets') },
  characters: {
    view: onDemand(() => import('./characters/character-page.vue')),
    title: () => t('studio.home.characters'),
  },
  billing: { view: onDemand(() => import('./credits/credits-page.vue')), title: () => translateUi('积分') },
  account: {
    view: onDemand(() => import('./account/account-page.vue')),
    title: () => t('desktop.nav.account'),
  },
  feedback: { view: onDemand(() => import('./feedback/feedback-page.vue')) },
} satisfies Record<string, Surface>

export const surfaceOf = (id: SurfaceId): Surface => surfaces[id]

function onDemand(loader: () => Promise<{ default: Component }>) {
  return defineAsyncComponent({
    loader,
    loadingComponent: () => h(ShellLoading, { label: t('app.studioLoading') }),
    errorComponent: SurfaceFailed,
  })
}
