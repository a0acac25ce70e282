import { createApp } from 'vue'
import { loadSettings } from '#renderer/app-settings'
import { followSystemScheme } from '#renderer/appearance'
import { currentMessageLanguage, followLanguage, loadMessageCatalog, loadShellCatalog } from '#renderer/i18n'
import { loadCloudTextModels } from '#renderer/models'
import { loadPageMemory } from '#renderer/page'
import { installWorkspaceRequestHeaders } from '#renderer/requests'
import { markBrokenImages } from './broken-images.ts'
import { followControlTheme } from './control-theme.ts'
import { pressButtonsOnce } from './button-keys.ts'
import { leaveKeysToInputMethods } from './input-method.ts'
import { markOnlyPressedTexts } from './marked-texts.ts'
import { installHoverTips } from './hover-tips.ts'
import { keepUndoToItsField } from './own-undo.ts'
import { installYieldingMessages } from './yielding-messages.ts'
import { keepSelectAllToFields } from './select-all.ts'
import { followTextDirection } from './text-direction.ts'
import PageRoot, { type Page } from './page-root.vue'

export type { Page }

export function startPage(page: Page) {
  leaveKeysToInputMethods() // hears keys before all others
  pressButtonsOnce()
  installWorkspaceRequestHeaders()
  installHoverTips()
  installYieldingMessages()
  markBrokenImages()
  keepSelectAllToFields()
  keepUndoToItsField()
  markOnlyPressedTexts()
  followSystemScheme()
  followLanguage()
  followTextDirection()
  // paints with the page's own copy at once
  void loadSettings().then(() => loadCloudTextModels())
  followControlTheme()
  const app = createApp(PageRoot, { page })
  // the first paint is in the user's language already
  const language = currentMessageLanguage()
  const texts = [loadMessageCatalog(language), loadShellCatalog(language)]
  void Promise.all([...texts, loadPageMemory()]).then(() => app.mount('#root'))
}
