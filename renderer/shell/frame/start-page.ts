import { createPinia } from 'pinia'
import { createApp, type Component } from 'vue'
import PageRoot from './page-root.vue'

/** One page of the app, as the address asks for it. */
export type Page = { load: () => Promise<{ default: Component }> }

export function startPage(page: Page) {
  createApp(PageRoot, { page }).use(createPinia()).mount('#root')
}
