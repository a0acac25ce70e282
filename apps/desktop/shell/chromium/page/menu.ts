/*
 * Sends a right click to the app as a `contextMenu` notice, with the pointer's place and the
 * address of any media under it. The app answers through `onMenu` with labels and a point, from
 * which a popover is built. What goes back is the index of the chosen label, so it means something
 * only against the list that was sent.
 */
import type { PageChannel } from './channel.ts'
import type { claimEvent } from './claim-event.ts'

/** Runs in the main frame: asks the app for a context menu in place of the browser's, and draws it. */
export function installMenu({ notify, onMenu }: PageChannel, claim: typeof claimEvent) {
  addEventListener(
    'contextmenu',
    event => {
      const media = event.composedPath().find(node => node instanceof HTMLElement && 'currentSrc' in node)
      const mediaUrl = (media as HTMLImageElement | HTMLMediaElement | undefined)?.currentSrc ?? ''
      claim(event, () => notify('contextMenu', { mediaUrl, x: event.clientX, y: event.clientY }))
    },
    true,
  )

  onMenu((labels, at) => {
    const host = document.createElement('div')
    const shadow = host.attachShadow({ mode: 'closed' })
    const menu = document.createElement('div')
    menu.popover = 'auto' // closes on Escape and on a click elsewhere
    menu.role = 'menu'
    const style = document.createElement('style')
    style.textContent = `
      [role=menu] { position: fixed; inset: auto; margin: 0; padding: 4px; border: 1px solid #8884; border-radius: 8px;
        background: Canvas; color: CanvasText; color-scheme: light dark; font: 13px system-ui;
        box-shadow: 0 6px 24px #0004 }
      button { display: block; width: 100%; padding: 6px 14px; border: 0; border-radius: 5px; background: none;
        color: inherit; font: inherit; text-align: start }
      button:is(:hover, :focus-visible) { background: Highlight; color: HighlightText; outline: none }`
    menu.append(
      ...labels.map((label, index) => {
        const item = document.createElement('button')
        item.role = 'menuitem'
        item.textContent = label
        item.onclick = () => {
          menu.hidePopover()
          notify('menuChoice', index)
        }
        return item
      }),
    )
    // A choice, Escape and a click elsewhere all end here, so no closed menu leaves its host in
    // the page.
    menu.addEventListener('toggle', event => event.newState === 'closed' && host.remove())
    shadow.append(style, menu)
    document.documentElement.append(host)
    menu.showPopover()
    // The menu has a size only once it shows, so it is placed after `showPopover`. In a window 800
    // wide, a menu 200 wide asked for at 700 moves to 600; one wider than the window starts at 0.
    menu.style.left = `${Math.max(0, Math.min(at.x, innerWidth - menu.offsetWidth))}px`
    menu.style.top = `${Math.max(0, Math.min(at.y, innerHeight - menu.offsetHeight))}px`
    menu.querySelector('button')?.focus()
  })
}
