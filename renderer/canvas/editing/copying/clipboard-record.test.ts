/*
 * Checks which clipboard texts count as markers, and which stored records may be pasted into which
 * project. The helpers build a valid record, and each case changes one thing in it, so a refusal
 * can be traced to that change.
 */
import { expect, test } from 'vitest'
import { isNodeMarker, newNodeMarker, openClipboardRecord } from './clipboard-record.ts'

const marker = newNodeMarker()
const node = (data: object = {}, more = {}) => ({
  id: 'a',
  type: 'remote-imageNode',
  position: { x: 0, y: 0 },
  data,
  ...more,
})
const image = (url: string) => ({
  outputs: { image: { dataType: 'IMAGE', value: { url, mimeType: 'image/png' } } },
})
/**
 * Fields in the record replace the defaults, even with undefined. The directory is that of the
 * project pasted into; the record itself comes from 'here' unless it says otherwise.
 */
const open = (record: object, directory = 'here') =>
  openClipboardRecord({ command: marker, directory: 'here', nodes: [node()], ...record }, marker, directory)

test('only a whole marker stands for nodes', () => {
  expect(isNodeMarker(marker)).toBe(true)
  for (const text of [` ${marker}`, `${marker}\n`, marker.toUpperCase(), 'text'])
    expect(isNodeMarker(text)).toBe(false)
})

test('nodes without files of their project go to others, also those of early versions', () => {
  expect(open({ nodes: [node(image('https://example.test/a.png'))] }, 'there').nodes).toHaveLength(1)
  // A text's own file is no obstacle in another project, while the picture in the next line passes
  // only because the directory is the same.
  expect(open({ nodes: [node({ textPath: 'assets/a/content.md' })] }, 'there').nodes).toHaveLength(1)
  expect(open({ nodes: [node(image('assets/a/x.png'))] }).nodes).toHaveLength(1)
  // An early record has no id or position; opening it must supply both.
  const { id: _id, position: _position, ...single } = node()
  expect(open({ nodes: undefined, node: single }, 'there').nodes).toMatchObject([{ id: 'clipboardNode' }])
})

const foreign = '此节点引用工作区文件，不能跨项目粘贴'
const broken = '节点剪贴数据格式错误，请重新复制'

test.each([
  ['of another copy', { command: newNodeMarker() }, '节点剪贴数据已失效，请重新复制'],
  ['with a file of its project', { nodes: [node(image('assets/a/x.png'))] }, foreign],
  ['with a model of its project', { nodes: [node({ modelPath: 'a.glb' })] }, foreign],
  ['with a picture in its text', { nodes: [node({ textSnapshot: '![](a.png)' })] }, foreign],
  [
    'from nowhere, with a file',
    { directory: '', nodes: [node(image('a.png'))] },
    '节点剪贴数据缺少工作目录，请重新复制',
  ],
  ['without nodes', { nodes: [] }, broken],
  ['without a type', { nodes: [node({}, { type: '' })] }, broken],
  ['without a place', { nodes: [node({}, { position: { x: NaN, y: 0 } })] }, broken],
  ['whose group is missing', { nodes: [node({}, { parentNode: 'b' })] }, broken],
  ['with a loose wire', { edges: [{ id: 'e', source: 'a', target: 'b' }] }, broken],
])('refuses a record %s', (_case, record, message) => {
  // Opened from another directory, or the cases with project files would pass.
  expect(() => open(record, 'there')).toThrow(message)
})
