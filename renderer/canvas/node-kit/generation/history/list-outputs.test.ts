import { expect, test } from 'vitest'
import { listOutputs } from './list-outputs.ts'

test('a node has held its own files of the kind, and what it shows', () => {
  const paths = [
    'assets/n/10.png',
    'assets/n/2.JPG',
    'assets/n/clip.mp4',
    'assets/nn/1.png',
    'assets/n/notes.md',
  ]
  const current = { url: 'elsewhere/b.png', mimeType: 'image/png' }
  const list = (shown = current) => listOutputs(paths, { nodeId: 'n', mediaType: 'image', current: shown })
  expect(list().map(({ url }) => url)).toEqual(['assets/n/2.JPG', 'assets/n/10.png', 'elsewhere/b.png'])
  expect(list({ url: 'assets/n/10.png', mimeType: 'image/png' })).toHaveLength(2)
})
