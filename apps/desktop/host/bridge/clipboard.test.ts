import { expect, test, vi } from 'vitest'
import type { ShellClipboard } from '#shell/shell'
import { readClipboardMedia, writeClipboardImage, writeClipboardText } from './clipboard.ts'

const MiB = 1024 * 1024
const png = new Uint8Array([137, 80, 78, 71])

function clipboard(items: Array<Record<string, Uint8Array | null>> = []) {
  return {
    readText: async () => '',
    writeText: vi.fn(async () => {}),
    readItems: async () =>
      items.map(item => ({ types: Object.keys(item), read: async type => item[type] ?? null })),
    writeImage: async bytes => bytes[0] === png[0],
  } satisfies ShellClipboard
}

test.each<[what: string, items: Array<Record<string, Uint8Array | null>>, names: string[]]>([
  ['only text', [{ 'text/plain': png }], []],
  ['a JPEG', [{ 'text/html': png, 'image/jpeg': png }], ['pasted-image.jpeg']],
  ['PNG beside GIF', [{ 'image/gif': png, 'image/png': png }], ['pasted-image.png']],
  [
    'an image without bytes before another',
    [{ 'image/png': null }, { 'image/webp': png }],
    ['pasted-image.webp'],
  ],
])('%s on the clipboard', async (_, items, names) => {
  const media = await readClipboardMedia(clipboard(items))
  expect(media.map(({ name }) => name)).toEqual(names)
  for (const { data } of media) expect(data).toBe('iVBORw==')
})

test('an image comes with the words that it may only be a picture of', async () => {
  const items = [{ 'text/html': new TextEncoder().encode('<td>Länge'), 'image/png': png }]
  expect(await readClipboardMedia(clipboard(items))).toMatchObject([{ html: '<td>Länge' }])
})

test('what is too large or no image is refused', async () => {
  const target = clipboard()
  await writeClipboardText(target, 'x'.repeat(10 * MiB))
  await expect(writeClipboardText(target, 'x'.repeat(10 * MiB + 1))).rejects.toThrow('剪贴板内容过大')
  expect(target.writeText).toHaveBeenCalledOnce()
  await writeClipboardImage(target, png)
  for (const bytes of [new Uint8Array(), new Uint8Array([1]), new Uint8Array(64 * MiB + 1), 'text']) {
    await expect(writeClipboardImage(target, bytes)).rejects.toThrow('图片内容无效')
  }
  const huge = clipboard([{ 'image/png': new Uint8Array(100 * MiB + 1) }])
  await expect(readClipboardMedia(huge)).rejects.toThrow('图片过大')
})
