import { randomUUID } from 'node:crypto'
import type { ShellPage } from '#shell/shell'

export type SessionView = ReturnType<typeof createSessionView>

/** Tells one page that the account has changed, and waits until it shows the new one, however long that takes. */
export function createSessionView(page: ShellPage) {
  let open: ({ id: string } & PromiseWithResolvers<void>) | null = null

  // a page that went away shows nothing of the old account any more
  const listeners = (['committed', 'gone', 'destroyed'] as const).map(event => page.on(event, finish))

  function finish() {
    open?.resolve()
    open = null
  }

  return {
    async wait() {
      if (open) return open.promise
      if (page.crashed) return
      const view = { id: randomUUID(), ...Promise.withResolvers<void>() }
      open = view
      try {
        page.send('desktop:session-restored', view.id)
      } catch {
        finish() // nobody is there to show it
      }
      return view.promise
    },

    /** The page's confirmation; false when it isn't the one that was asked for. */
    complete(id: unknown) {
      if (!open || id !== open.id) return false
      finish()
      return true
    },

    dispose() {
      for (const off of listeners) off()
      finish()
    },
  }
}
