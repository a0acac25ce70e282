import { expect, test } from 'vitest'
import { storedNode } from './stored-records.ts'

test('a canvas file can’t make the page load anything by its styles', () => {
  const style = { width: '300px', zIndex: 1, background: 'url(//example.test/seen)' }
  const node = { id: 'a', type: 'canvasGroup', position: { x: 0, y: 0 }, style }
  expect(storedNode(node)).toMatchObject({ style: { width: '300px', zIndex: 1 } })
  expect(JSON.stringify(storedNode(node))).not.toContain('example.test')
})
