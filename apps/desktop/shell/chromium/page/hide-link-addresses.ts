/**
 * Runs in every frame before all else. The browser shows the address of the link under the pointer or the focus, and
 * has no switch for that; so for as long as it would, and until it is followed, that link has none to show.
 */
export function hideLinkAddresses() {
  const NO_ADDRESS = 'http://'
  const addresses = new WeakMap<Element, string>()

  function hide(link: Element) {
    const address = link.getAttribute('href')
    if (address === null || address === NO_ADDRESS || (link as HTMLElement).isContentEditable) return
    addresses.set(link, address)
    link.setAttribute('href', NO_ADDRESS)
    changes.observe(link, { attributeFilter: ['href'] })
  }
  // a click gives it back its address, and the page may give it another: hidden again, but after the link was followed
  const changes = new MutationObserver(records => {
    const links = records.map(({ target }) => target as Element)
    setTimeout(() => links.filter(link => link.matches(':hover, :focus-visible')).forEach(hide))
  })
  function restore(link: Element) {
    if (link.getAttribute('href') === NO_ADDRESS) link.setAttribute('href', addresses.get(link) ?? NO_ADDRESS)
  }

  const reactions = {
    ...{ pointerover: hide, focusin: hide, pointerout: restore, focusout: restore },
    ...{ click: restore, auxclick: restore, dragstart: restore },
  }
  for (const [type, react] of Object.entries(reactions)) {
    const listener = (event: Event) => {
      const link = event.composedPath().find(node => node instanceof HTMLAnchorElement)
      if (link) react(link)
    }
    addEventListener(type, listener, true)
  }
}
