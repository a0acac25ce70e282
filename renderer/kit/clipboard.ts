import { ElMessage } from 'element-plus'
import { failure } from '#contracts/errors'
import { translateUi } from '#renderer/i18n'

export async function copyText(text: string) {
  if (window.quorDesktop) return window.quorDesktop.writeClipboardText(text)
  try {
    await navigator.clipboard.writeText(text)
  } catch {
    copyBySelection(text) // a plain browser may refuse the clipboard to pages without a fresh click
  }
}

/** The user hears whether it worked. */
export const copyAndTell = (text: string) =>
  copyText(text).then(
    () => ElMessage.success(translateUi('已复制')),
    () => ElMessage.error(translateUi('复制失败，请重试')),
  )

function copyBySelection(text: string) {
  const field = document.createElement('textarea')
  field.value = text
  field.style.cssText = 'position: fixed; opacity: 0'
  document.body.append(field)
  field.select()
  const copied = document.execCommand('copy')
  field.remove()
  if (!copied) throw failure('copy failed', 500)
}

/** The clipboard's text, "" when it can't be read. */
export async function readPageClipboardText() {
  if (window.quorDesktop) return window.quorDesktop.readClipboardText()
  return navigator.clipboard.readText().catch(() => '')
}
