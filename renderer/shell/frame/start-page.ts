/*
 * Starts a page: the page-wide helpers are set up first, then the root component is mounted with
 * the page to load.
 */
import { createPinia } from 'pinia'
import { createApp, type Component } from 'vue'
import { followSystemScheme } from '#renderer/shell/appearance/appearance'
import { installWorkspaceRequestHeaders } from '#renderer/shell/scope/request-headers'
import { loadSettings } from '#renderer/shell/settings/settings-store'
import { markBrokenImages } from './broken-images.ts'
import { installHoverTips } from './hover-tips.ts'
import { followLanguage } from './language.ts'
import PageRoot from './page-root.vue'

/** One page of the app, as the address asks for it. */
export type Page = { load: () => Promise<{ default: Component }> }

export function startPage(page: Page) {
  installWorkspaceRequestHeaders()
  installHoverTips()
  markBrokenImages()
  followSystemScheme()
  followLanguage()
  // Not awaited, so mounting doesn't wait for the settings and components must cope with them
  // arriving later.
  void loadSettings()
  createApp(PageRoot, { page }).use(createPinia()).mount('#root')
}
