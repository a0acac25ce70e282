import { isRecord } from '#contracts/json'
import { documentText } from '#creative-core/document-text'
import { TEXT_TYPE } from '#renderer/canvas/editing/texts/text-documents'
import { readClipboardRecord } from './clipboard-store.ts'

/** By the paste: each open canvas hears of it. */
const pasted = new WeakMap<Event, Promise<boolean>>()

/** In a field, copied text nodes are what stands in them. Gives whether the marker stood for such nodes. */
export function pasteAsText(event: ClipboardEvent, marker: string) {
  if (!pasted.has(event)) pasted.set(event, paste(event.target as HTMLElement, marker))
  return pasted.get(event)!
}

async function paste(target: HTMLElement, marker: string) {
  const copied = await readClipboardRecord().catch(() => undefined)
  const texts = isRecord(copied) && copied.command === marker ? textsOf(copied.nodes) : undefined
  if (!texts) return false
  const text = texts.join('\n\n')
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/markdown', text)
  clipboardData.setData('text/plain', documentText(text))
  const again = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
  // an editor takes it from there; into a plain field, only the browser itself pastes
  if (target.isConnected && target.dispatchEvent(again) && target.contains(document.activeElement))
    document.execCommand('insertText', false, documentText(text))
  return true
}

function textsOf(nodes: unknown) {
  if (!Array.isArray(nodes) || !nodes.every(node => node?.type === TEXT_TYPE)) return undefined
  return nodes.map(({ data }) => String(data?.textSnapshot ?? ''))
}
