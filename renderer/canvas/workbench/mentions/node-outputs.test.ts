/*
 * Checks how a node's outputs are listed, what a mention built from one of them holds, and how a
 * search through many nodes goes from page to page.
 */
import { expect, test } from 'vitest'
import { buildOutputMention, nodeOutputPorts } from './node-outputs.ts'
import { searchMentionNodes } from './search-mention-nodes.ts'

const picture = { dataType: 'IMAGE', value: { url: 'assets/n/a.png', mimeType: 'image/png', duration: 1 } }
/**
 * This label tells a reader nothing, so the mention below is named by the node's kind and the
 * first eight characters of its id.
 */
const inFile = {
  id: 'abcdef123456',
  type: 'remote-textNode',
  data: { label: 'image_3fa2', textPath: 'assets/abcdef123456/content.md' },
}

test('outputs are named for people, and those without a fitting value are listed as empty', () => {
  // The numbers in the expected names come from counting pictures, not from the ids: `ref_2` would
  // be 图片 2 under any id. 2.5 doesn't fit an INT, so that port stays listed but empty.
  const outputs = {
    image_1: picture,
    ref_2: picture,
    count: { dataType: 'INT', value: 2.5 },
    on: { dataType: 'BOOLEAN', value: false },
  }
  // a stranger's canvas may name an address in place of the node's own file
  const elsewhere = { ...inFile, data: { textPath: 'http://other.example/a' } }
  // Six candidates give five rows, since the node with a foreign address gets no port at all.
  const told = [{ id: 'n', data: { outputs } }, inFile, elsewhere].flatMap(nodeOutputPorts)
  expect(told.map(({ name, preview, available }) => [name, preview, available])).toEqual([
    ['图片 1', 'a.png', true],
    ['图片 2', 'a.png', true],
    ['count', '暂无输出', false],
    ['on', 'false', true],
    ['文本输出', '文本内容', true],
  ])
})

test('a mention holds the text itself, up to 100,000 characters', async () => {
  const mention = (text: string) => buildOutputMention(inFile, 'Board.JSON', 'text', async () => text)
  expect(await mention('a'.repeat(100_000))).toMatchObject({
    label: '文本 · abcdef12 · 文本输出',
    source: { canvasName: 'Board' },
    value: 'a'.repeat(100_000),
  })
  await expect(mention('a'.repeat(100_001))).rejects.toThrow('100000')
  await expect(mention(' ')).rejects.toThrow('暂无内容')
})

test('a search looks at 2,000 nodes at a time, and its cursor holds for nothing else', () => {
  const nodes = Array.from({ length: 2500 }, (_, at) => ({ id: `n${at}` }))
  // The first page covers n0 to n1999 and finds nothing, yet gives a cursor at 2000. The second
  // starts there and reaches the end, so it has none.
  const { items, nextCursor: cursor } = searchMentionNodes(nodes, 'key', { query: ' N2400' })
  expect(items).toEqual([])
  expect(searchMentionNodes(nodes, 'key', { query: 'n2400', cursor })).toEqual({
    items: [expect.objectContaining({ id: 'n2400' })],
  })
  // The cursor was made for the trimmed, lowercase query, which is why ' N2400' and 'n2400' may
  // share it but 'n' may not.
  expect(() => searchMentionNodes(nodes, 'key', { query: 'n', cursor })).toThrow('分页已失效')
  expect(() => searchMentionNodes(nodes, 'other', { query: 'n2400', cursor })).toThrow('分页已失效')
})
