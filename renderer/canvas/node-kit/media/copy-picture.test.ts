import { afterEach, expect, test, vi } from 'vitest'
import { copyPicture } from './copy-picture.ts'

afterEach(() => vi.unstubAllGlobals())

test('a picture that the clipboard refuses counts as not copied', async () => {
  const writeClipboardImage = () => Promise.reject(new Error('图片内容无效'))
  vi.stubGlobal('window', { quorDesktop: { writeClipboardImage } })
  await expect(copyPicture(new Blob(['huge'], { type: 'image/png' }))).rejects.toThrow('图片内容无效')
})
