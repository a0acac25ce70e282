import { createPinia } from 'pinia'
import { createApp, type Component } from 'vue'
import {
  currentMessageLanguage,
  followControlTheme,
  followLanguage,
  followSystemScheme,
  installWorkspaceRequestHeaders,
  loadCloudTextModels,
  loadMessageCatalog,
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
  // paints with the page's own copy at once
  void loadSettings().then(() => loadCloudTextModels())
  followControlTheme()
  const app = createApp(PageRoot, { page }).use(createPinia())
  // the first paint is in the user's language already
  void loadMessageCatalog(currentMessageLanguage()).then(() => app.mount('#root'))
}
