import { translate } from '#runtime-core/translation'
import type { Shell } from '#shell/shell'
import { bringForward } from './bring-forward.ts'
import type { MainWindow } from './main-window.ts'

/** A page that crashes again so soon would go on doing so. */
const SOON = 60_000

/** Loads the page again when its process has ended, and asks first when that doesn't last. */
export function reloadAfterCrash(shell: Shell, { window, actions, quit }: MainWindow) {
  let lastCrash = -Infinity
  window.page.on('gone', async reason => {
    console.error(`应用子进程退出：${JSON.stringify({ name: 'page', reason })}`)
    const again = performance.now() - lastCrash < SOON
    lastCrash = performance.now()
    await actions.idle() // whatever was waiting for the page ends by itself, and may have ended the app
    if (actions.quitting || window.destroyed || !window.page.crashed) return
    if (again && !(await wantsReload())) await quit()
    else await actions.reload()
  })

  async function wantsReload() {
    bringForward(window)
    const answer = await shell.ask({
      parent: window,
      title: translate('Quorvex'),
      message: translate('页面再次意外停止运行，要重新加载吗？'),
      buttons: [translate('重新加载'), translate('退出Quorvex')],
      defaultButton: 0,
    })
    return answer === 0
  }
}
