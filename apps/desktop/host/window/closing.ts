import { ownMessage } from '#contracts/i18n/own-messages'
import { translate } from '#runtime-core/translation'
import type { Shell } from '#shell/shell'
import { createSignal } from '#shell/signal'
import { bringForward } from './bring-forward.ts'
import { unresponsivePage } from './save-barrier.ts'
import { createWindowActions, type WindowActionOptions } from './window-actions.ts'
import { writeWindowBounds } from './window-settings.ts'

/** A page that has been silent for so much longer rarely comes back. */
const PATIENCE = 30_000

export type ClosingOptions = Pick<
  WindowActionOptions,
  'window' | 'save' | 'stop' | 'saveTimeoutMs' | 'stopTimeoutMs'
> & {
  shell: Shell
  /** Keeps the window's place. */
  directory: string
  /** The tray or the dock brings a closed window back; until then the app goes on, to find new versions. */
  outlivesWindow: boolean
}

/**
 * What closing, quitting and shutting down mean.
 *
 * - Closing the window hides it where something brings it back. Elsewhere it quits.
 * - Quitting lets the page save, then stops the server, and only then ends the app. Whoever asks for it is held back
 *   until that is done: a menu, the tray, an update, a signal, or the system that shuts down or logs the user off.
 * - A page that can't save keeps the app open. The user may end it all the same, since a page that hangs never will.
 *   Such a page also holds the window's own close button, so the question comes by itself after a while.
 */
export function createClosing({ shell, directory, outlivesWindow, ...options }: ClosingOptions) {
  const { window } = options
  const ended = createSignal()
  const actions = createWindowActions({
    ...options,
    quit: shell.quit,
    onSaveError: error => void shell.showError(...unsaved(error)),
    endsUnsaved,
    onReloadError() {
      if (window.page.crashed) return // which has its own consequence
      const advice = translate('请检查当前工作区的状态后重试。')
      void shell.showError(translate('工作区重新加载未完成'), advice)
    },
    onStopError: error => console.error(`Quorvex退出清理失败：${(error as Error).message}`),
  })

  /** What to tell of a save that failed, over a window that can be seen. */
  function unsaved(error: unknown): [title: string, advice: string] {
    const { code, status, message } = error as Error & { code?: string; status?: number }
    console.error(`Quorvex页面保存未完成：${code ?? status ?? 'unknown'}`)
    bringForward(window)
    const told = code ? undefined : ownMessage(message) // what the page itself says, such as what still waits
    return [translate('工作区尚未保存，已取消操作'), translate(told ?? saveAdvice(code))]
  }

  let question: Promise<boolean> | undefined
  /** Whoever wants to know while the question is open waits for the same answer. */
  function endsUnsaved(error: unknown) {
    question ??= askToEnd(error).finally(() => {
      question = undefined
    })
    return question
  }

  async function askToEnd(error: unknown) {
    const [, message] = unsaved(error)
    const title = translate('工作区尚未保存')
    const buttons = [translate('保留打开'), translate('不保存并退出')]
    return (await shell.ask({ parent: window, title, message, buttons, defaultButton: 0 })) === 1
  }

  let silence: NodeJS.Timeout | undefined
  const awaitPage = () => (silence = setTimeout(offerEnd, PATIENCE).unref())
  function endSilence() {
    clearTimeout(silence)
    silence = undefined
  }
  window.page.on('unresponsive', awaitPage)
  for (const event of ['responsive', 'committed', 'gone', 'destroyed'] as const)
    window.page.on(event, endSilence)

  async function offerEnd() {
    const ends = !actions.busy && (await endsUnsaved(unresponsivePage()))
    if (!ends) return void (silence && awaitPage())
    if (silence) window.destroy() // else it has come back, and saves
    await quit()
  }

  async function rememberPlace() {
    try {
      writeWindowBounds(directory, await window.normalBounds())
    } catch {
      // the next window opens where the one before did
    }
  }

  async function quit(then = shell.quit) {
    await rememberPlace()
    await actions.quit(() => {
      ended.raise()
      // a browser that hangs while it closes must not keep the next start from its lock
      if (shell.platform === 'win32') setTimeout(() => shell.exit(0), 2000).unref()
      then()
    })
  }

  window.onClose(() => {
    if (actions.quitting) return true
    if (outlivesWindow) void rememberPlace().then(window.hide)
    else void quit()
    return false
  })
  shell.onAllWindowsClosed(shell.quit)
  shell.onQuitRequest(() => {
    if (actions.quitting) return true
    void quit()
    return false
  })

  return {
    actions,
    /** Ends the app, or does `then` in its place once the server has stopped. */
    quit,
    /** Called when the server has stopped and the app is about to end. */
    onEnd: ended.on,
  }
}

function saveAdvice(code?: string) {
  if (code === 'WORKSPACE_UNRESPONSIVE') return '工作区页面暂无响应，请等待恢复后再保存。'
  if (code === 'WORKSPACE_SAVE_TIMEOUT')
    return '保存等待超时，已取消退出。当前窗口仍可继续使用，请确认画布保存状态后重试。'
  return '请查看当前画布或文档的保存状态，保存完成后重试。'
}
