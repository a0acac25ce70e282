import { failure } from '#contracts/errors'

export async function copyText(text: string) {
  if (window.quorDesktop) return window.quorDesktop.writeClipboardText(text)
  try {
    await navigator.clipboard.writeText(text)
  } catch {
    copyBySelection(text) // a plain browser may refuse the clipboard to pages without a fresh click
  }
}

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
