import { createPinia } from 'pinia'
import { createApp, type Component } from 'vue'
import {
  followLanguage,
  followSystemScheme,
  installWorkspaceRequestHeaders,
  loadSettings,
} from '#renderer/shell'
import { markBrokenImages } from './broken-images.ts'
import { installHoverTips } from './hover-tips.ts'
import PageRoot from './page-root.vue'

/** One page of the app, as the address asks for it. */
export type Page = { load: () => Promise<{ default: Component }> }

export function startPage(page: Page) {
  installWorkspaceRequestHeaders()
  installHoverTips()
  markBrokenImages()
  followSystemScheme()
  followLanguage()
  void loadSettings()
  createApp(PageRoot, { page }).use(createPinia()).mount('#root')
}
