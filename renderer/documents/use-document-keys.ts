/*
 * Listens for the document panel's keyboard shortcuts and runs the matching tab or search command.
 * Each keydown passes the modifier and panel checks, is looked up in a table by key and Shift, and
 * is then weighed against the element that has the focus.
 */
import { useEventListener } from '@vueuse/core'
import { isModalOpen, TEXT_ENTRY } from '#renderer/kit'
import { commandKey } from '#renderer/shortcuts'
import { showDocumentError } from './document-error.ts'
import type { DocumentTabs } from './tabs/document-tabs.ts'
import { activateNeighbour } from './tabs/tab-commands.ts'

const TAKES_KEYS = `button, ${TEXT_ENTRY}`

/** The panel's shortcuts. They rest while a field or a button has the focus, but for the search through all texts. */
export function useDocumentKeys(
  tabs: DocumentTabs,
  isActive: () => boolean,
  finders: { quickOpen: () => void; search: () => void },
) {
  const close = () => tabs.closeTab(tabs.active.value?.id ?? '').catch(showDocumentError)
  const next = () => activateNeighbour(tabs, 1)
  const previous = () => activateNeighbour(tabs, -1)
  /** With Ctrl or Cmd: without Shift, and with it. */
  const keys: Record<string, [(() => unknown)?, (() => unknown)?]> = {
    p: [finders.quickOpen],
    f: [undefined, finders.search],
    t: [undefined, () => tabs.reopen().catch(showDocumentError)],
    w: [close, close],
    tab: [next, previous],
    pagedown: [next, previous],
    pageup: [previous, previous],
  }

  function handleDocumentShortcut(event: KeyboardEvent) {
    const { target, ctrlKey, metaKey, altKey, shiftKey } = event
    if (!(ctrlKey || metaKey) || altKey || !isActive() || !tabs.dock.value || isModalOpen()) return
    // Shift picks the slot: for "f", 0 finds nothing and 1 finds the search. Without a command the
    // event is left to the browser.
    const run = keys[commandKey(event)]?.[Number(shiftKey)]
    const isElsewhere = (element: Element) =>
      (run !== finders.search && element.closest(TAKES_KEYS)) || !element.closest('.document-workspace')
    // A focus on the body counts as being in the panel. Otherwise the element must lie inside it,
    // even for the search.
    if (!run || (target instanceof Element && target !== document.body && isElsewhere(target))) return
    event.preventDefault()
    run()
  }
  // Capturing on the window gets the key before handlers on elements further down.
  useEventListener(window, 'keydown', handleDocumentShortcut, { capture: true })
}
