import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { failure } from '#contracts/errors'
import type { NodeState } from '#renderer/documents/document-host'
import type { DocumentScope } from '#renderer/documents/document-scope'
import { createRevisionTracker } from '#renderer/files/revision-tracker'
import { AUTOSAVE_MS, openDocumentEditContext } from './open-document.ts'

vi.mock('#renderer/documents/document-error', () => ({
  documentErrorText: (error: Error) => error.message,
  statusOf: (error: { status?: number }) => error.status,
}))

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const WRITE_MS = 100
const UNNAMED = 'assets/n/3e5ed973-1b22-4892-8d4b-5e54ba9bbcc9.md'
const later = (ms = AUTOSAVE_MS + WRITE_MS) => vi.advanceTimersByTimeAsync(ms)

/** A file or a node with two texts, whose writes take their time. */
async function open(kind: 'file' | 'canvasNode', first = 'one', path = 'a.md', label = path) {
  const source = {
    texts: { a: first, b: 'other' } as Record<string, string>,
    exists: true,
    written: [] as string[],
  }
  let tell: (state: NodeState) => void
  const assertThere = () => source.exists || Promise.reject(failure('gone', 404))
  async function write(id: string, text: string, base: string) {
    await new Promise(done => setTimeout(done, WRITE_MS))
    if (!source.exists || source.texts[id] !== base) throw failure('changed', 409)
    source.written.push((source.texts[id] = text))
    return text
  }
  const readNode = async () => ({
    label: 'Node',
    outputs: Object.entries(source.texts).map(([id, text]) => ({ id, label: id, text })),
  })
  const files = {
    async readBytesSnapshot() {
      await assertThere()
      return { bytes: new TextEncoder().encode(source.texts.a), revision: source.texts.a }
    },
    writeText: (_path: string, text: string, revision: string) => write('a', text, revision),
    async stat() {
      await assertThere()
      return { path, mime: 'text/markdown' }
    },
    watchName: () => () => {},
    fileName: () => 'Given.md',
  }
  const host = {
    readNode,
    reloadNode: readNode,
    saveNode: (_node: unknown, ...change: [string, string, string]) => write(...change),
    async observeNode(_node: unknown, listener: typeof tell) {
      tell = listener
      return { release() {}, async flushSave() {} }
    },
    fileWritten() {},
    holdFiles: async () => {},
  }
  const gone = vi.fn()
  const document = openDocumentEditContext(
    { files, host, revisions: createRevisionTracker() } as object as DocumentScope,
    { kind, directory: 'here', path, label, nodeId: kind === 'file' ? undefined : 'n' },
    {
      id: 'ext-md',
      displayName: 'Markdown',
      resourceKind: kind,
      extensions: [],
      text: true,
      load: () => ({ default: {} }),
    },
    gone,
  )
  document.context.updateText('too early')
  await document.ready
  const setDeleted = (deleted: boolean) => tell({ deleted, dirty: false, error: '' })
  /** Others write in the node. */
  function writeNode(text: string, readOnly = '') {
    source.texts.a = text
    tell({ deleted: false, dirty: false, error: '', text, readOnly })
  }
  return { document, context: document.context, source, gone, setDeleted, writeNode }
}

test.each([
  ['a.md', 'Node.md', 'Given.md'],
  [UNNAMED, 'Node.md', 'Node.md'],
  [UNNAMED, UNNAMED, 'Given.md'],
])('the tab of %s, opened as %s, is called %s', async (path, label, shown) => {
  const { context } = await open('file', 'one', path, label)
  expect(context.resource.label).toBe(shown)
})

test.each(['file', 'canvasNode'] as const)('%s: each state is written once, the newest last', async kind => {
  const { context, source } = await open(kind)
  context.updateText('tw')
  context.updateText('two')
  await later(AUTOSAVE_MS + 1)
  const flushes = Promise.all([context.flushSave(), context.flushSave()]).then(() => [...source.written])
  await later(1)
  context.updateText('three')
  await later()
  expect(await flushes).toEqual(['two', 'three'])
  expect(context.dirty).toBe(false)
})

test.each(['file', 'canvasNode'] as const)(
  '%s: a conflict lasts until the other version is loaded',
  async kind => {
    const { document, context, source } = await open(kind)
    source.texts.a = 'theirs'
    for (const text of ['mine', 'mine!']) {
      context.updateText(text)
      await later()
      expect([document.conflict, context.dirty, context.text, source.written]).toEqual([true, true, text, []])
    }
    expect(await document.acknowledgeSavedCopy('mine!')).toBe(false)
    await expect(document.reloadDisk('mine')).rejects.toThrow('文档内容已变化')
    await document.reloadDisk()
    expect([document.conflict, context.dirty, context.text]).toEqual([false, false, 'theirs'])
    context.updateText('ours')
    await later()
    expect(source.written).toEqual(['ours'])
  },
)

test('text whose file is gone survives a reload, and closes once it is in a copy', async () => {
  const { document, context, source, gone } = await open('file')
  source.exists = false
  context.updateText('mine')
  await expect(document.reloadDisk()).rejects.toThrow('gone')
  expect([context.text, document.hasPendingText()]).toEqual(['mine', true])
  expect(await document.acknowledgeSavedCopy('min')).toBe(false)
  expect(await document.acknowledgeSavedCopy('mine')).toBe(true)
  expect(gone).toHaveBeenCalledOnce()
})

test('edits of a deleted node wait for its undo', async () => {
  const { context, source, gone, setDeleted } = await open('canvasNode')
  context.updateText('two')
  setDeleted(true)
  context.updateText('three')
  await later()
  await expect(context.flushSave()).rejects.toThrow('节点已删除')
  expect([source.written, gone.mock.calls]).toEqual([[], []])
  setDeleted(false)
  await later()
  expect([source.written, context.error]).toEqual([['three'], ''])
  setDeleted(true)
  expect(gone).toHaveBeenCalledOnce()
})

test('an open document follows its node until something is typed in it', async () => {
  const { document, context, source, writeNode } = await open('canvasNode')
  writeNode('a model wr', 'locked')
  context.updateText('mine')
  expect(context.text).toBe('a model wr')
  writeNode('a model wrote')
  context.updateText('a model wrote, and I')
  await later()
  expect(source.written).toEqual(['a model wrote, and I'])

  context.updateText('mine')
  writeNode('theirs')
  await later()
  expect([context.text, source.texts.a, document.conflict]).toEqual(['mine', 'theirs', true])
})

test('edits are saved to their own output before another is shown', async () => {
  const { context, source } = await open('canvasNode')
  context.updateText('two')
  const switching = context.selectOutput('b')
  context.updateText('lost on the way')
  await Promise.all([switching, later()])
  expect([source.texts, context.text]).toEqual([{ a: 'two', b: 'other' }, 'other'])
})

test('a canvas is never written as something that is none, and can be loaded again', async () => {
  const canvas = '{"quorvexCanvas":true,"nodes":[],"edges":[]}'
  const { document, context, source } = await open('file', canvas, 'board.json')
  context.updateText(canvas.replace('[]', '["]'))
  await later()
  expect([context.error, source.written, document.conflict]).toEqual(['画布文件格式无效', [], true])
  await document.reloadDisk()
  expect([context.text, context.dirty]).toEqual([canvas, false])
})
