import { expect, test } from 'vitest'
import { listOutputs } from './list-outputs.ts'

test('a node has held its own files of the kind, and what it shows, in the order in which they came', () => {
  const files = [
    { path: 'assets/n/10.png', updatedAt: '2026-03-01T10:00:00.000Z' },
    { path: 'assets/n/2.JPG', updatedAt: '2026-03-01T10:00:00.000Z' },
    { path: 'assets/n/3.png', updatedAt: '2026-02-01T10:00:00.000Z' },
    { path: 'assets/n/clip.mp4' },
    { path: 'assets/nn/1.png' },
    { path: 'assets/n/notes.md' },
  ]
  const current = { url: 'elsewhere/b.png', mimeType: 'image/png' }
  const list = (shown = current) => listOutputs(files, { nodeId: 'n', mediaType: 'image', current: shown })
  const names = ['assets/n/3.png', 'assets/n/2.JPG', 'assets/n/10.png', 'elsewhere/b.png']
  expect(list().map(({ url }) => url)).toEqual(names)
  expect(list({ url: 'assets/n/10.png', mimeType: 'image/png' })).toHaveLength(3)
})
