import { randomUUID } from 'node:crypto'
import { failure } from '#contracts/errors'
import type { ShellPage } from '#shell/shell'

export type SaveBarrier = ReturnType<typeof createSaveBarrier>

/** Asks one page to save what it holds in memory, and waits for its answer. */
export function createSaveBarrier(page: ShellPage) {
  let ready = false
  let responsive = true
  let open: ({ id: string } & PromiseWithResolvers<void>) | null = null

  const listeners = [
    ...(['committed', 'gone', 'destroyed'] as const).map(event =>
      page.on(event, () => {
        ready = false
        cutShort()
      }),
    ),
    page.on('unresponsive', () => {
      responsive = false
      cutShort()
    }),
    page.on('responsive', () => {
      responsive = true
    }),
  ]

  function take() {
    const request = open
    open = null
    return request
  }

  function cutShort() {
    take()?.reject(
      responsive ? failure('工作区未能完成保存，已取消退出。请恢复页面后重试。', 409) : unresponsivePage(),
    )
  }

  return {
    /** The page can answer from now on. */
    ready() {
      ready = true
      responsive = true
    },

    async flush() {
      if (open) return open.promise
      if (!ready || page.crashed) return // nothing there that could be saved
      if (!responsive) throw unresponsivePage()
      const request = { id: randomUUID(), ...Promise.withResolvers<void>() }
      open = request
      try {
        page.send('desktop:save-before-close', request.id)
      } catch {
        cutShort() // the request fails with the reason that the user can act on
      }
      return request.promise
    },

    /** The page's answer; false when it isn't the one that was asked for. */
    complete(id: unknown, ok: unknown, message: unknown) {
      if (!open || id !== open.id || typeof ok !== 'boolean') return false
      const request = take()
      if (ok) request?.resolve()
      else
        request?.reject(
          failure(message && typeof message === 'string' ? message : '工作区尚未保存，请重试。'),
        )
      return true
    },

    dispose() {
      for (const off of listeners) off()
      cutShort()
    },
  }
}

export function unresponsivePage() {
  return failure('工作区页面暂无响应，请等待恢复后再保存。', 503, { code: 'WORKSPACE_UNRESPONSIVE' })
}
