import type { PageChannel } from './channel.ts'
import type { claimEvent } from './claim-event.ts'

/** Runs in every frame: what would open a window, leave the page or close it is the app's to decide. */
export function guardLeaving({ notify }: PageChannel, claim: typeof claimEvent) {
  const absolute = (url: string | URL) => new URL(url, document.baseURI).href

  window.open = url => {
    if (url) notify('leave', absolute(url))
    return null
  }

  function holdNewWindow(event: MouseEvent) {
    const link = event.composedPath().find(node => node instanceof HTMLAnchorElement)
    if (!link?.href || link.hasAttribute('download')) return
    const asked = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey
    if (asked || link.target === '_blank') claim(event, () => notify('leave', link.href))
  }
  addEventListener('click', holdNewWindow, true)
  addEventListener('auxclick', event => event.button === 1 && holdNewWindow(event), true)

  // a file dropped where nobody takes it would replace the page
  for (const type of ['dragover', 'drop'] as const) {
    addEventListener(type, event => {
      if (event.defaultPrevented) return
      event.preventDefault()
      if (event.dataTransfer) event.dataTransfer.dropEffect = 'none'
    })
  }

  if (window !== window.top) return
  // The browser asks before it closes the window; the page's own way to another document goes ahead.
  let navigatedAt = -Infinity
  navigation.addEventListener('navigate', event => {
    if (!event.destination.sameDocument && event.downloadRequest === null) navigatedAt = event.timeStamp
  })
  addEventListener('beforeunload', event => {
    if (event.timeStamp - navigatedAt > 1000) event.preventDefault()
  })
}
