import { isModalOpen } from '#renderer/kit'
import { holdKeys } from '#renderer/markdown'
import type { DocumentScope } from './document-scope.ts'

export type EarlyKeys = ReturnType<typeof holdEarlyKeys>

/**
 * The user has named a new document, to write in it. Their keys wait for its editor, unless they go elsewhere before it
 * is there: then they are left in peace.
 */
export function holdEarlyKeys(isActive: () => boolean, { signal }: DocumentScope) {
  leaveFocus() // the dialog has given it back to a button, which keys would press, or to another text
  const isWaiting = () =>
    !signal.aborted && isActive() && !isModalOpen() && document.activeElement === document.body
  return { ...holdKeys(event => isWaiting() && !event.defaultPrevented), isWaiting }
}

function leaveFocus() {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
}
