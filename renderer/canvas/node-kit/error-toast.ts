import { ElMessage } from 'element-plus'
import { isRecord } from '#contracts/json'
import { translateUi, userErrorText } from '#renderer/shell'

/** Shows a failure once. What the user cancelled, or what another project outdated, is no failure. */
export function showErrorToast(error: unknown, fallback: string) {
  if (isCancellation(error)) return
  const message = userErrorText(error)
  const said = message && message !== translateUi('操作失败，请重试') ? message : translateUi(fallback)
  ElMessage.error({ message: said, grouping: true, offset: 64 })
}

export function isCancellation(error: unknown) {
  if (error === 'cancel' || error === 'close') return true // how dialogs say that they were dismissed
  return isRecord(error) && (error.name === 'AbortError' || error.scopeChanged === true)
}
