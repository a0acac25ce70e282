/*
 * Puts Electron's clipboard behind the shell's interface, which deals in text and plain bytes.
 */
import type * as Electron from 'electron'
import type { ShellClipboard } from '#shell/shell'

export function createClipboard({
  clipboard,
  ClipboardItem,
  nativeImage,
}: Pick<typeof Electron, 'clipboard' | 'ClipboardItem' | 'nativeImage'>): ShellClipboard {
  return {
    readText: () => clipboard.readText(),
    writeText: text => clipboard.writeText(text),
    async readItems() {
      const items = await clipboard.read()
      return items.map(item => ({
        types: item.types,
        // Null stands both for a type that the item lacks and for data that isn't a Blob.
        async read(type) {
          const data = item.types.includes(type) ? await item.getType(type) : null
          return data instanceof Blob ? new Uint8Array(await data.arrayBuffer()) : null
        },
      }))
    },
    async writeImage(png) {
      const bytes = Buffer.from(png)
      // Bytes that can't be decoded make an empty image; the clipboard then keeps what it had.
      if (nativeImage.createFromBuffer(bytes).isEmpty()) return false
      await clipboard.write([new ClipboardItem({ 'image/png': new Blob([bytes], { type: 'image/png' }) })])
      return true
    },
  }
}
