import { ElMessage } from 'element-plus'
import { onScopeDispose, ref } from 'vue'
import { recordOf } from '#contracts/json'
import { fileWorkDone, stopFileWork } from '#renderer/canvas/editing/file-work'
import { giveUpOrders, leavesOrders, ordersSent } from '#renderer/canvas/node-kit/generation/job/hold-page'
import type { OpenCanvases } from '#renderer/canvas/workbench/canvas-list/open-canvases'
import { translateUi, userErrorText } from '#renderer/i18n'
import { showErrorToast } from '#renderer/kit'
import { onPageSave, tellPage } from '#renderer/page'
import type { WorkspacePanel, WorkspacePanels } from './agent/control/workspace-panels.ts'

/** Nobody leaves before the documents and the canvases are saved, unless the user decides to lose what can't be. */
export function useExit(canvases: OpenCanvases, panels: WorkspacePanels) {
  const { isBusy, discardAll, notice } = canvases
  /** Why the project couldn't be saved, while the user is asked whether to leave all the same. */
  const unsaved = ref('')
  let leaving = false

  /** What can't be saved comes into view. A document that fails doesn't keep the canvases from being saved. */
  async function saveAll() {
    const show = (panel: WorkspacePanel) => async (error: unknown) => {
      await panels.switchTo(panel)
      throw error
    }
    try {
      await panels.documents()?.flushSave().catch(show('document'))
    } finally {
      await canvases.saveAll().catch(show('canvas'))
    }
  }

  const stopSaving = onPageSave(async () => {
    try {
      await saveAll()
    } catch (error) {
      if (!notice() || recordOf(error).isUnfinished) showErrorToast(error, '项目保存失败')
      throw error
    }
  })
  onScopeDispose(stopSaving)

  async function exit() {
    if (leaving) return
    if (isBusy()) {
      ElMessage.warning(translateUi('画布操作尚未完成，请稍后再退出'))
      return
    }
    leaving = true
    try {
      await saveAll()
      await fileWorkDone()
      await ordersSent()
      if (!(await leavesOrders())) return
      giveUpOrders()
      leave()
    } catch (error) {
      unsaved.value = userErrorText(error) || translateUi('项目保存失败')
    } finally {
      leaving = false
    }
  }

  function exitUnsaved() {
    unsaved.value = ''
    stopSaving()
    panels.documents()?.cancelSave()
    discardAll()
    giveUpOrders()
    stopFileWork()
    leave()
  }
  const leave = () => tellPage('quor-open-home')

  return { unsaved, exit, exitUnsaved }
}
