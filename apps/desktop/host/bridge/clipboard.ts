import type { ClipboardMedia } from '#contracts/desktop/bridge'
import { failure } from '#contracts/errors'
import type { ShellClipboard } from '#shell/shell'

const MAX_TEXT_LENGTH = 10 * 1024 * 1024
const MAX_IMAGE_WRITE = 64 * 1024 * 1024
const MAX_IMAGE_READ = 100 * 1024 * 1024
/** In the order in which an item's types are preferred. */
const IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/webp', 'image/gif']

export async function writeClipboardText(clipboard: ShellClipboard, text: unknown) {
  if (typeof text !== 'string' || text.length > MAX_TEXT_LENGTH) throw failure('剪贴板内容过大', 413)
  await clipboard.writeText(text)
}

export async function writeClipboardImage(clipboard: ShellClipboard, bytes: unknown) {
  const fits = bytes instanceof Uint8Array && bytes.length > 0 && bytes.length <= MAX_IMAGE_WRITE
  if (!fits || !(await clipboard.writeImage(bytes))) throw failure('图片内容无效')
}

/** The first image that the clipboard holds, as a list of one. */
export async function readClipboardMedia(clipboard: ShellClipboard): Promise<ClipboardMedia[]> {
  for (const item of await clipboard.readItems()) {
    const type = IMAGE_TYPES.find(candidate => item.types.includes(candidate))
    const bytes = type && (await item.read(type))
    if (!bytes) continue
    if (bytes.length > MAX_IMAGE_READ) throw failure('图片过大', 413)
    const name = `pasted-image.${type.slice('image/'.length)}`
    const html = item.types.includes('text/html') ? await item.read('text/html') : null
    return [
      {
        name,
        type,
        data: Buffer.from(bytes).toString('base64'),
        ...(html && { html: Buffer.from(html).toString() }),
      },
    ]
  }
  return []
}
