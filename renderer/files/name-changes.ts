import { onScopeDispose } from 'vue'
import { tellPage } from '#renderer/page'

const EVENT = 'quor-workspace-names-changed'

/**
 * A file of the directory is called something else by now, or has been made by an agent or by ffmpeg. Without a path, some
 * have come, and none that was known is called otherwise.
 */
export type NameChange = { directory: string; path: string }

let others: BroadcastChannel | undefined

/** All windows of the app hear of it. */
export function announceNameChange(change: NameChange) {
  tellPage(EVENT, change)
  connect().postMessage(change)
}

/** Files have come. Each window is told so by the main process, so this one tells no others. */
export const announceFiles = (directory: string) => tellPage(EVENT, { directory, path: '' })

/** Listens until the component that calls it is gone. */
export function onNameChange(listener: (change: NameChange) => void) {
  connect()
  const hear = (event: Event) => listener((event as CustomEvent<NameChange>).detail)
  window.addEventListener(EVENT, hear)
  onScopeDispose(() => window.removeEventListener(EVENT, hear))
}

function connect() {
  if (!others) {
    others = new BroadcastChannel(EVENT)
    others.onmessage = ({ data }) => tellPage(EVENT, data)
  }
  return others
}
