/*
 * Reads and writes the system clipboard by running small functions in the desk page. Each function
 * travels there as source text and its arguments as JSON, so it can use only its parameters and
 * the page's globals. Reading rich items takes two steps: the list of types first, then the
 * content of one type on request, as base64.
 */
import type { ShellClipboard } from '#shell/shell'
import type { DeskPage } from './desk-page.ts'

/** The system's clipboard, as the browser reaches it. */
export function createClipboard(desk: () => Promise<DeskPage>): ShellClipboard {
  return {
    readText: async () => (await desk()).run(() => navigator.clipboard.readText()),
    writeText: async text => (await desk()).run(given => navigator.clipboard.writeText(given), text),
    async readItems() {
      const { run } = await desk()
      const items = await run(async () => {
        const found = await navigator.clipboard.read()
        // Clipboard items can't be returned by value, so they stay on the page's global object,
        // where readItem finds them by index.
        Object.assign(globalThis, { clipboardItems: found })
        return found.map(item => [...item.types])
      })
      return items.map((types, index) => ({
        types,
        async read(type) {
          if (!types.includes(type)) return null
          const base64 = await run(readItem, index, type)
          return new Uint8Array(Buffer.from(base64, 'base64'))
        },
      }))
    },
    writeImage: async png => (await desk()).run(writeImage, Buffer.from(png).toString('base64')),
  }
}

// These two run in the page.

async function readItem(index: number, type: string) {
  const { clipboardItems } = globalThis as unknown as { clipboardItems: ClipboardItem[] }
  const blob = await clipboardItems[index]!.getType(type)
  const reader = new FileReader()
  reader.readAsDataURL(blob)
  await new Promise(resolve => reader.addEventListener('loadend', resolve))
  // “data:text/plain;base64,SGk=” gives “SGk=”; a failed read leaves a null result, which ends as
  // an empty string.
  return String(reader.result).split(',')[1] ?? ''
}

async function writeImage(base64: string) {
  const blob = await (await fetch(`data:image/png;base64,${base64}`)).blob()
  // Bytes that don't decode as an image give false before the clipboard is touched.
  const image = await createImageBitmap(blob).catch(() => null)
  if (!image) return false
  await navigator.clipboard.write([new ClipboardItem({ 'image/png': blob })])
  return true
}
