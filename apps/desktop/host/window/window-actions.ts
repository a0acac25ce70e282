import { HOST_SAVE_MS } from '#contracts/desktop/save-limits'
import { failure } from '#contracts/errors'
import type { ShellPage, ShellWindow } from '#shell/shell'
import type { SaveBarrier } from './save-barrier.ts'

export type WindowActionOptions = {
  window: ShellWindow
  save: Pick<SaveBarrier, 'flush' | 'dispose'>
  /** Stops the server. */
  stop(): Promise<void>
  /** Ends the app. */
  quit(): void
  /** A reload or a change of account has been given up, since the page didn't save. */
  onSaveError(error: unknown): void
  /** The page didn't save before a quit: whether the app ends all the same. */
  endsUnsaved(error: unknown): Promise<boolean>
  onReloadError(error: unknown): void
  onStopError(error: unknown): void
  saveTimeoutMs?: number
  stopTimeoutMs?: number
}

export type WindowActions = ReturnType<typeof createWindowActions>

/**
 * Quit, reload and change of account: each lets the page save first, and each knows what to do while another one
 * runs. The user can't edit between the save and the action, since the window ignores input for so long.
 */
export function createWindowActions(options: WindowActionOptions) {
  const { window, save, onSaveError, onReloadError, onStopError } = options
  const saveTimeout = timeLimit(options.saveTimeoutMs, HOST_SAVE_MS)
  const stopTimeout = timeLimit(options.stopTimeoutMs, 10_000)

  let quitState: 'open' | 'closing' | 'closed' = 'open'
  let quitting: Promise<void> | null = null
  let reloading: Promise<void> | null = null
  let changing: Promise<void> | null = null
  /** Raised by every reload and quit: a change of account that has not been applied by then is refused. */
  let version = 0
  let phase: 'saving' | 'view' | null = null
  let reloadsView = false
  let disabled = false

  const alive = () => quitState === 'open' && !window.destroyed
  /** The page is between two accounts: there is nothing of the old one left to save. */
  const showsAccountChange = () => disabled && (phase === 'view' || reloadsView)

  function disable() {
    if (window.destroyed || disabled) return
    disabled = true
    window.setEnabled(false)
  }

  function enableWhenIdle() {
    if (!disabled || !alive() || reloading || changing) return
    disabled = false
    window.setEnabled(true)
  }

  const flush = () =>
    within(save.flush(), saveTimeout, () =>
      failure('工作区保存超时，已取消退出。请稍后重试。', 504, { code: 'WORKSPACE_SAVE_TIMEOUT' }),
    )

  /** `lapsed`: the session has ended by itself. What the page can't save then, it keeps, and tells so itself. */
  function changeSession(apply: () => void | Promise<void>, view: () => Promise<void>, lapsed = false) {
    const before = [changing, reloading]
    const begun = version
    const assertCurrent = () => {
      if (quitState !== 'open') throw failure('工作区正在关闭，请重新打开后登录', 409)
      if (version !== begun) throw failure('工作区正在重新加载，这次账号切换未提交，请重试', 409)
    }
    async function run() {
      await Promise.allSettled(before)
      assertCurrent()
      disable()
      phase = 'saving'
      try {
        await flush()
      } catch (error) {
        if (!window.destroyed && !lapsed) onSaveError(error)
        throw error
      }
      assertCurrent()
      await apply()
      phase = 'view'
      await view()
    }
    const change = run().finally(() => {
      phase = null
      if (changing === change) changing = null
      enableWhenIdle()
    })
    changing = change
    return change
  }

  function reload() {
    if (!alive()) return Promise.resolve()
    if (reloading) return reloading
    const change = changing
    reloadsView = showsAccountChange()
    version++
    async function run() {
      await null // the change of account may be reaching its view in this very turn
      if (showsAccountChange()) {
        if (alive()) await Promise.allSettled([reloadPage(), change])
        return
      }
      await Promise.allSettled([change])
      if (!alive()) return
      disable()
      try {
        await flush()
      } catch (error) {
        if (alive()) onSaveError(error)
        return
      }
      if (alive()) await reloadPage()
    }
    async function reloadPage() {
      try {
        await reloaded(window.page)
      } catch (error) {
        if (alive()) onReloadError(error)
      }
    }
    reloading = run().finally(() => {
      reloadsView = false
      reloading = null
      enableWhenIdle()
    })
    return reloading
  }

  function quit(then: () => void = options.quit) {
    if (quitting) return quitting
    if (quitState === 'closed') return Promise.resolve()
    const betweenAccounts = showsAccountChange()
    const before = [reloading, changing]
    quitState = 'closing'
    version++
    async function run() {
      await null
      if ((betweenAccounts || showsAccountChange()) && !window.destroyed) window.destroy()
      await Promise.allSettled(before)
      disable()
      try {
        await flush()
      } catch (error) {
        const ends = window.destroyed || (await options.endsUnsaved(error).catch(() => false))
        if (!ends && !window.destroyed) {
          quitState = 'open'
          enableWhenIdle()
          window.focus()
          return
        }
        if (!window.destroyed) window.destroy()
      }
      try {
        await within(options.stop(), stopTimeout, () =>
          failure('Quorvex后台服务清理超时，已强制继续退出。', 504, { code: 'WORKSPACE_SHUTDOWN_TIMEOUT' }),
        )
      } catch (error) {
        onStopError(error)
      }
      quitState = 'closed'
      save.dispose()
      try {
        then()
      } catch {
        options.quit() // whatever was to follow, the app must not stay without its server
      }
    }
    quitting = run().finally(() => {
      quitting = null
    })
    return quitting
  }

  /** Settles when nothing of it runs. */
  async function idle() {
    while (quitting ?? reloading ?? changing) await Promise.allSettled([quitting, reloading, changing])
  }

  return {
    changeSession,
    reload,
    quit,
    idle,
    /** One of them runs, and sees to the page itself. */
    get busy() {
      return Boolean(quitting ?? reloading ?? changing)
    },
    /** The server has stopped: the window may close now and the app may end. */
    get quitting() {
      return quitState === 'closed'
    },
  }
}

function timeLimit(value: number | undefined, standard: number) {
  return value !== undefined && Number.isFinite(value) && value > 0 ? value : standard
}

async function within<Result>(work: Promise<Result>, limit: number, tooLate: () => Error) {
  let timer: NodeJS.Timeout | undefined
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(tooLate()), limit)
  })
  try {
    return await Promise.race([work, timeout])
  } finally {
    clearTimeout(timer)
  }
}

/** Reloads the page and waits until it has loaded again. */
async function reloaded(page: ShellPage) {
  const { promise, resolve, reject } = Promise.withResolvers<void>()
  const fail = () => reject(failure('工作区重新加载未完成', 503))
  const listeners = [
    page.on('loaded', resolve),
    ...(['loadFailed', 'destroyed', 'gone', 'unresponsive'] as const).map(event => page.on(event, fail)),
  ]
  try {
    page.reload()
    await promise
  } finally {
    for (const off of listeners) off()
  }
}
