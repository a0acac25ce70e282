import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ref } from 'vue'
import type { CanvasDocument } from '#creative-core/canvas-document'
import { applyCanvasMedia } from '#creative-core/canvas-media-delivery'
import { mergeCanvasState } from '#creative-core/canvas-merge'
import { useCanvasRecords } from '#renderer/canvas/core/graph/canvas-records'
import { useNodeBodyState } from '#renderer/canvas/core/node/node-bodies'
import { nodeEventsOf } from '#renderer/canvas/core/node/node-events'
import { openTestGraph, textNode } from '#renderer/canvas/core/testing/test-graph'
import { showCanvas } from './show-canvas.ts'
import type { WorkspaceFileClient } from '#renderer/files'
import { useCanvasSaving } from './use-canvas-saving.ts'

vi.stubGlobal('location', { origin: 'http://127.0.0.1' })
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }))
afterEach(() => void vi.useRealTimers())

const document = (...nodes: object[]) =>
  ({ quorvexCanvas: true, schemaVersion: 1, nodes, edges: [], viewport: { x: 0, y: 0, zoom: 1 } }) as never

/** A file as the server keeps it, which others write to as well, and what comes to lie beside it. */
function openSaving(stored: CanvasDocument) {
  const newFile = (canvas: CanvasDocument) => ({ canvas, revision: 1, saves: 0, answer: Promise.resolve() })
  const file = newFile(stored)
  const project = new Map([['a.json', file]])
  const found = (path: string) => {
    const file = project.get(path)
    if (!file) throw Object.assign(new Error('gone'), { status: 404 })
    return file
  }
  const files = {
    async writeJson(path: string, canvas: CanvasDocument) {
      if (project.has(path)) throw Object.assign(new Error('there already'), { status: 409 })
      project.set(path, newFile(structuredClone(canvas)))
      await file.answer
      return { revision: '1' }
    },
    async saveCanvas(path: string, canvas: CanvasDocument, base: CanvasDocument, revision: string) {
      const file = project.get(path)
      if (!file) throw Object.assign(new Error('gone'), { status: 409 })
      file.saves++
      const merged = revision !== String(file.revision)
      const joined = merged ? mergeCanvasState(base, canvas, file.canvas) : { canvas, conflicts: [] }
      if (joined.conflicts.length) throw Object.assign(new Error('conflict'), { status: 409 })
      file.canvas = structuredClone(joined.canvas)
      const answer = { canvas: structuredClone(file.canvas), revision: String(++file.revision), merged }
      await file.answer
      return answer
    },
    async readSnapshot(path: string, known?: string) {
      const { canvas, revision } = found(path)
      return known === String(revision)
        ? null
        : { canvas: structuredClone(canvas), revision: String(revision) }
    },
  } as Partial<WorkspaceFileClient> as WorkspaceFileClient
  const canvas = openTestGraph([], graph => {
    const saving = useCanvasSaving({
      graph,
      records: useCanvasRecords(graph),
      path: () => 'a.json',
      files: () => files,
      show: async merged => showCanvas(graph, merged),
      signal: () => new AbortController().signal,
      copied() {},
    })
    for (const { id } of stored.nodes)
      useNodeBodyState(graph, id, () => (id === 'never loads' ? undefined : ''))
    saving.take({ canvas: stored, revision: '1' })
    showCanvas(graph, stored)
    return { saving }
  })
  const writeElsewhere = (change: (nodes: CanvasDocument['nodes']) => unknown) => {
    file.canvas = structuredClone(file.canvas)
    change(file.canvas.nodes)
    file.revision++
  }
  const promptsIn = ({ canvas }: typeof file) => canvas.nodes.map(({ data }) => data?.prompt)
  return {
    ...canvas,
    file,
    project,
    writeElsewhere,
    prompts: () => promptsIn(file),
    /** What the other canvases hold. */
    copies: () => [...project.values()].filter(other => other !== file).map(promptsIn),
  }
}

const settle = () => vi.advanceTimersByTimeAsync(600)

test('opening and looking around write nothing; many edits are written once', async () => {
  using canvas = openSaving(document(textNode('a'), textNode('b')))
  canvas.graph.viewport.value = { x: 9, y: 9, zoom: 2 }
  canvas.graph.findNode('a')!.selected = true
  await settle()
  expect(canvas.file.saves).toBe(0)
  for (const prompt of ['a', 'a f', 'a fox']) canvas.graph.findNode('a')!.data.prompt = prompt
  await settle()
  expect(canvas.file.saves).toBe(1)
  expect(canvas.prompts()).toEqual(['a fox', undefined])
})

test('the canvas is saved while a node writes on and on into a file of its own', async () => {
  using canvas = openSaving(document(textNode('a')))
  const written = ref(0)
  Object.assign(canvas.graph.findNode('a')!.data, {
    prompt: 'a fox',
    outputs: { toJSON: () => (written.value < 0 ? 'never' : {}) },
  })
  for (; written.value < 4; written.value++) await vi.advanceTimersByTimeAsync(300)
  expect(canvas.prompts()).toEqual(['a fox'])
})

test('what is typed while a save is under way is saved next', async () => {
  using canvas = openSaving(document(textNode('a')))
  const { graph, file, prompts } = canvas
  const answer = Promise.withResolvers<void>()
  file.answer = answer.promise
  graph.findNode('a')!.data.prompt = 'first'
  await settle()
  graph.findNode('a')!.data.prompt = 'second'
  answer.resolve()
  await settle()
  expect(graph.findNode('a')!.data.prompt).toBe('second')
  expect(prompts()).toEqual(['second'])
})

test('steady typing is saved all the same', async () => {
  vi.useFakeTimers()
  using canvas = openSaving(document(textNode('a')))
  for (let letters = 1; letters < 8; letters++) {
    canvas.graph.findNode('a')!.data.prompt = 'x'.repeat(letters)
    await vi.advanceTimersByTimeAsync(300)
  }
  expect(canvas.file.saves).toBe(1)
})

test('a save whose answer is lost is no conflict with the next one', async () => {
  using canvas = openSaving(document(textNode('a')))
  const { graph, saving, file, prompts } = canvas
  const answer = Promise.withResolvers<void>()
  file.answer = answer.promise
  graph.findNode('a')!.data.prompt = 'first'
  await settle()
  answer.reject(new TypeError('Failed to fetch'))
  await settle()
  expect([saving.notice.value, saving.conflict.value]).toEqual([
    expect.stringContaining('正在自动重试'),
    false,
  ])
  file.answer = Promise.resolve()
  graph.findNode('a')!.data.prompt = 'second'
  await settle()
  expect([prompts(), saving.notice.value]).toEqual([['second'], ''])
})

test('others’ changes join in without new node objects, on a save and on coming back', async () => {
  using canvas = openSaving(document(textNode('a'), textNode('b')))
  const { graph, saving, writeElsewhere, prompts } = canvas
  const nodes = ['a', 'b'].map(graph.findNode)
  writeElsewhere(stored => (stored[1]!.data!.prompt = 'theirs'))
  nodes[0]!.data.prompt = 'mine'
  await settle()
  expect(prompts()).toEqual(['mine', 'theirs'])
  expect(nodes.map(node => node!.data.prompt)).toEqual(['mine', 'theirs'])

  writeElsewhere(stored => (stored[0]!.data!.label = 'renamed'))
  await saving.checkFile()
  expect(nodes[0]!.data.label).toBe('renamed')
  expect(['a', 'b'].map(graph.findNode)).toEqual(nodes)
  expect(graph.findNode('a')).toBe(nodes[0])
  // who began to delete the canvas before all this never saw it
  expect(saving.latestRevision('1')).toBe('1')
})

test('who names or deletes the canvas is refused for what others did meanwhile, and not for a picture that came', async () => {
  const waiting = textNode('a', 0, { taskRequestId: 'r', taskOutputPath: '', taskExtraNodeIds: ['b'] })
  using canvas = openSaving(document({ ...waiting, type: 'remote-imageGenerationNode' }))
  const { saving, writeElsewhere } = canvas
  const items = ['a.png', 'b.png'].map(path => ({ path, mime: 'image/png' }))
  writeElsewhere(() =>
    applyCanvasMedia(canvas.file.canvas, { nodeId: 'a', requestId: 'r', kind: 'image', items }),
  )
  await saving.checkFile()
  expect(canvas.graph.findNode('b')).toBeDefined()
  expect(saving.latestRevision('1')).toBe('2')
  writeElsewhere(nodes => nodes.push(textNode('theirs')))
  await saving.checkFile()
  expect(saving.latestRevision('1')).toBe('2')
})

test('whoever is about to place a result learns what the file has, also where the canvas keeps still', async () => {
  using canvas = openSaving(document(textNode('a')))
  const { graph, saving, writeElsewhere } = canvas
  const renamed = Promise.withResolvers<void>()
  const still = saving.flushSave(() => renamed.promise)
  writeElsewhere(nodes => nodes.push(textNode('b')))
  const taken = saving.takeStored()
  await settle()
  expect(graph.findNode('b')).toBeUndefined()
  renamed.resolve()
  await Promise.all([still, taken])
  expect(graph.findNode('b')).toBeDefined()
})

test('where both changed the same thing, the edits stay and the user is told', async () => {
  using canvas = openSaving(document(textNode('a')))
  const { graph, saving, writeElsewhere, prompts } = canvas
  writeElsewhere(stored => (stored[0]!.data!.prompt = 'theirs'))
  graph.findNode('a')!.data.prompt = 'mine'
  await settle()
  expect(saving.notice.value).toContain('画布已在其他页面更新')
  expect([graph.findNode('a')!.data.prompt, prompts()]).toEqual(['mine', ['theirs']])
  saving.closeNotice()
  expect(saving.notice.value).toBe('')
  await expect(saving.flushSave()).rejects.toMatchObject({ status: 409 })
  expect(saving.notice.value).toContain('画布已在其他页面更新')
})

test('in a conflict, one copy has the latest edits, and keeps those that the user undoes to end it', async () => {
  using canvas = openSaving(document(textNode('a'), textNode('b')))
  const { graph, saving, project, writeElsewhere, prompts, copies } = canvas
  const type = async (id: string, prompt?: string) => {
    graph.findNode(id)!.data.prompt = prompt
    await settle()
  }
  const conflict = async () => {
    writeElsewhere(stored => (stored[0]!.data!.prompt = `theirs ${canvas.file.revision}`))
    await type('a', 'mine')
  }
  const allow = nodeEventsOf(graph, 'b').on('copy', () => Promise.reject(new Error('its text is gone')))
  await conflict()
  expect(copies()).toEqual([['mine', undefined]])

  // the answer to a write is lost
  const [, copy] = [...project.values()]
  const answer = Promise.withResolvers<void>()
  copy!.answer = answer.promise
  await type('b', 'lost')
  answer.reject(new TypeError('Failed to fetch'))
  copy!.answer = Promise.resolve()
  await type('b', 'more')
  expect(copies()).toEqual([['mine', 'more']])

  // undone, the edit is no conflict any more, but redo may not bring it back
  await type('a')
  expect([prompts(), copies()]).toEqual([['theirs 1', 'more'], [['mine', 'more']]])

  await conflict()
  await expect(saving.keepEditsAndReload()).rejects.toThrow('its text is gone')
  allow()
  await saving.keepEditsAndReload()
  await conflict()
  expect(copies()).toEqual(Array(3).fill(['mine', 'more']))
})

test('the copy is there soon, whatever else loads, and is written again only after an edit', async () => {
  const board = { id: 'never loads', type: 'remote-storyboardNode', position: { x: 0, y: 0 }, data: {} }
  using canvas = openSaving(document(textNode('a'), board))
  canvas.writeElsewhere(stored => (stored[0]!.data!.prompt = 'theirs'))
  canvas.graph.findNode('a')!.data.prompt = 'mine'
  await vi.advanceTimersByTimeAsync(10_000)
  const [, copy] = [...canvas.project.values()]
  expect(copy).toMatchObject({ revision: 1, saves: 0 })
})

test('a copy that others use or remove is left alone, and the edits are kept all the same', async () => {
  using canvas = openSaving(document(textNode('a'), textNode('b')))
  const { graph, saving, project, writeElsewhere, copies } = canvas
  const type = async (prompt?: string) => {
    graph.findNode('a')!.data.prompt = prompt
    await settle()
  }
  const lastCopy = () => [...project].at(-1)!
  const edit = (node: number, prompt: string) => {
    const [, copy] = lastCopy()
    copy.canvas.nodes[node]!.data!.prompt = prompt
    copy.revision++
  }
  writeElsewhere(stored => (stored[0]!.data!.prompt = 'theirs'))
  const lost = Promise.withResolvers<void>()
  canvas.file.answer = lost.promise
  await type('zero')
  edit(1, 'before its answer is lost')
  canvas.file.answer = Promise.resolve()
  lost.reject(new TypeError('Failed to fetch'))
  await type('one')
  await vi.advanceTimersByTimeAsync(5000)
  expect(copies()).toEqual([
    ['zero', 'before its answer is lost'],
    ['one', undefined],
  ])

  project.delete([...project.keys()][1]!)
  project.delete(lastCopy()[0])
  await vi.advanceTimersByTimeAsync(5000)
  expect(copies()).toEqual([]) // it doesn't come back by itself
  await type('two')
  expect(copies()).toEqual([['two', undefined]])

  edit(1, 'edited there')
  await type('three')
  await type('four')
  expect(copies()).toEqual([['four', 'edited there']])
  edit(0, 'also there')
  await type('five')
  expect(copies()).toEqual([
    ['also there', 'edited there'],
    ['five', undefined],
  ])

  project.delete(lastCopy()[0])
  await saving.keepEditsAndReload() // which shows something else
  expect(copies()).toEqual([
    ['also there', 'edited there'],
    ['five', undefined],
  ])
})

test('a flush waits for what nodes still hold, and names the one that refuses or never rests', async () => {
  using canvas = openSaving(document(textNode('a', 0, { label: 'Clock' })))
  const { graph, saving, prompts } = canvas
  const { on } = nodeEventsOf(graph, 'a')
  const off = on('save', () => void (graph.findNode('a')!.data.prompt = 'put away'))
  let inFile: unknown
  await saving.flushSave(() => (inFile = prompts()))
  expect(inFile).toEqual(['put away'])
  off()

  const allow = on('save', () => Promise.reject(new Error('上传中')))
  await expect(saving.flushSave()).rejects.toThrow(/Clock.*上传中/)
  graph.findNode('a')!.data.prompt = 'changed beside it'
  await saving.flushSave(undefined, ({ id }) => id === 'a')
  expect(prompts()).toEqual(['changed beside it'])
  allow()

  let ticks = 0
  on('save', () => void (graph.findNode('a')!.data.prompt = String(ticks++)))
  await expect(saving.flushSave()).rejects.toThrow('Clock')
  saving.cancelSave()
  await expect(saving.flushSave()).rejects.toThrow('画布保存已取消')
})
