import type { PageChannel } from './channel.ts'

/** Runs in the main frame: tells the app of the window's focus and size, and of every title that the document takes. */
export function reportChanges({ notify }: PageChannel) {
  addEventListener('focus', () => notify('focus'))
  addEventListener('resize', () => notify('resize'))

  let title = ''
  function reportTitle() {
    if (document.title === title) return
    title = document.title
    notify('title', title)
  }
  addEventListener('DOMContentLoaded', () => {
    reportTitle()
    new MutationObserver(reportTitle).observe(document.head, {
      childList: true,
      characterData: true,
      subtree: true,
    })
  })
}
