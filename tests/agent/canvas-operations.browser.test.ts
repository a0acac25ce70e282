import { afterAll, beforeAll, expect, test } from 'vitest'
import { canvasSchemas, type CanvasToolName } from '#contracts/agent/canvas-schemas'
import type { JsonRecord } from '#contracts/json'
import type { CanvasDocument } from '#creative-core/canvas-document'
import { takeCanvasChannel } from '#tests/support/canvas-channel'
import { openCanvasDesk, three } from '#tests/support/canvas-desk'
import { control } from '#tests/support/control'

let app: Awaited<ReturnType<typeof openCanvasDesk>>
let channel: Awaited<ReturnType<typeof takeCanvasChannel>>

beforeAll(async () => {
  app = await openCanvasDesk()
  channel = await takeCanvasChannel(app.page)
})
afterAll(async () => {
  channel?.[Symbol.dispose]()
  await app?.desk[Symbol.asyncDispose]()
})

const stored = (path: string) => app.ask<CanvasDocument>('GET', `files?path=${path}`)
/** What undo brings back, as the file has it. */
const structure = async (path: string) => {
  const { nodes, edges } = await stored(path)
  const places = nodes.map(({ id, position, parentNode, style, data }) => [
    id,
    position,
    parentNode,
    style,
    data?.label,
  ])
  return JSON.stringify([places, edges.map(({ id }) => id)])
}
const at = (x: number, y: number) => ({ x, y })
const joint = (source: string, target: string) => ({
  source,
  sourceHandle: 'text',
  target,
  targetHandle: 'in',
})
const tab = () => app.page.$eval('[role=tab][aria-selected=true]', shown => shown.textContent.trim())

test('every operation does what it promises; each change is one step, and in the file when it has answered', async () => {
  await app.ask('PUT', 'files?path=notes/idea.txt&exclusive=1', { an: 'idea' })
  await app.show('board.json', three)
  const call = channel.conversation('board.json')
  const untried = new Set(Object.keys(canvasSchemas))

  async function does(name: CanvasToolName, args: JsonRecord, expected: object) {
    untried.delete(name)
    const answer = await call(name, args)
    expect(answer, name).toMatchObject(expected)
    return answer
  }
  async function changes(name: CanvasToolName, args: JsonRecord, expected: object) {
    const before = await structure('board.json')
    const answer = await does(name, args, expected)
    const after = await structure('board.json')
    expect(after, name).not.toBe(before)
    await does('undoCanvas', {}, { canRedo: true })
    expect(await structure('board.json'), `${name} undone`).toBe(before)
    await does('redoCanvas', {}, { canRedo: false })
    expect(await structure('board.json'), `${name} redone`).toBe(after)
    return answer
  }

  await expect(call('undoCanvas')).rejects.toThrow('没有可撤销的操作')
  const picture = { type: 'remote-imageGenerationNode', position: at(0, 600), label: 'Fox' }
  const { node: fox } = await changes('addNode', picture, {
    node: { label: 'Fox', position: at(0, 600), selected: false },
  })
  const { edges } = await changes(
    'connectNodes',
    { connections: [joint('a', fox.id), joint('a', fox.id)] },
    {},
  )
  expect([edges[0].id, (await stored('board.json')).edges.length]).toEqual([edges[1].id, 3])
  await changes('deleteEdges', { edgeIds: ['b-c'] }, { edgeIds: ['b-c'], nodes: { length: 2 } })
  await changes(
    'renameNodes',
    { renames: [{ nodeId: 'c', label: 'Sea' }] },
    { nodes: [{ node: { label: 'Sea' } }] },
  )
  const { groupId } = await changes(
    'groupNodes',
    { nodeIds: ['a', fox.id], label: 'Ideas' },
    { node: { selected: true } },
  )
  const moves = [
    { nodeId: 'a', position: at(-500, 100) },
    { nodeId: groupId, position: at(-600, 0) },
  ]
  await changes('moveNodes', { moves }, { nodes: moves.map(({ position }) => ({ node: { position } })) })
  const frame = { position: at(-700, -100), width: 900, height: 1400 }
  await changes('resizeGroups', { sizes: [{ nodeId: groupId, ...frame }] }, { nodes: [frame] })
  await does('getCanvasNodes', { nodeIds: ['a'] }, { nodes: [{ position: at(-500, 100) }] })
  const { node: other } = await changes('addNode', { type: 'canvasGroup', position: at(450, -100) }, {})
  await changes('reparentNodes', { nodeIds: ['b'], parentId: other.id }, { nodeIds: ['b'] })
  await changes(
    'mergeGroups',
    { nodeIds: [groupId, other.id], label: 'All' },
    { groupId, node: { label: 'All' } },
  )
  await does('findCanvasNodes', { parentIds: [groupId] }, { nodes: { length: 3 } })
  await does('estimateGroup', { groupId }, { groupId, generationStarted: false })
  await changes('arrangeNodes', { nodeIds: ['a', 'b'], mode: 'vertical' }, { nodes: { length: 2 } })
  await changes('arrangeCanvas', {}, { arrangedCount: 2 })
  await changes('ungroupNodes', { nodeIds: [groupId] }, { removedGroupIds: [groupId], nodeCount: 3 })
  const { idMap } = await changes('duplicateNodes', { nodeIds: ['b'] }, { nodeCount: 1 })
  await does('getCanvasEdges', { nodeIds: [idMap.b] }, { edges: [{ source: 'a' }] })
  await changes('deleteNodes', { nodeIds: [idMap.b] }, { removedEdgeCount: 1, truncated: false })
  const { command } = await does('copyNodes', { nodeIds: ['a', 'b'] }, { nodeCount: 2 })
  await changes('pasteNodes', { command, position: at(0, 2000) }, { nodeCount: 2 })
  await changes(
    'importCanvasAssets',
    { paths: ['notes/idea.txt'], position: at(0, -900) },
    { nodes: [{ position: at(0, -900) }] },
  )
  await does('selectNodes', { nodeIds: ['a', 'c'] }, { selectedCount: 2 })
  await does('fitCanvas', { nodeIds: ['c', 'gone'] }, { fitted: true, ignoredNodeIds: ['gone'] })
  const viewport = { x: 1, y: 2, zoom: 0.1 }
  await does(
    'setCanvasView',
    { viewport, handMode: true, showAssets: true },
    { viewport, view: { handMode: true, showEdges: true, showAssets: true } },
  )
  const saving = { nodeId: 'c', name: 'node:saveOutputAsAsset' }
  await does('getNodeTools', { nodeIds: ['c'], names: [saving.name] }, { nodeTools: [saving] })
  await does('createAssetFolder', { folder: 'kept/texts' }, { folder: 'kept/texts' })
  await does(
    'nodeTools',
    { ...saving, args: { handleId: 'text', path: 'kept/texts/c.txt' } },
    { dataType: 'STRING' },
  )
  await app.page.waitForSelector('.canvas ::-p-text(kept)') // the open library follows

  const before = await structure('board.json')
  const refusals: [CanvasToolName, JsonRecord, string][] = [
    ['moveNodes', { moves: [moves[0], { nodeId: 'gone', position: at(0, 0) }] }, '节点不存在：gone'],
    [
      'moveNodes',
      { moves: [{ nodeId: 'a', position: { x: 0 } }] },
      'moves.0.position.y: required, expected number',
    ],
    ['connectNodes', { connections: [joint('a', 'c'), joint(fox.id, 'c')] }, `连接无效：${fox.id} -> c`],
    ['deleteEdges', { edgeIds: ['a-b', 'gone'] }, '连线不存在：gone'],
    ['addNode', { type: 'other', position: at(0, 0) }, '请先用 getCanvas({include:["nodeTypes"]}) 查询'],
    [
      'renameCanvas',
      { canvasId: 'gone.json', name: 'x' },
      'Unknown canvasId "gone.json". Active canvas: "board.json".',
    ],
    ['addCanvas', { name: 'board' }, '同名画布已存在'],
    ['switchCanvas', { canvasId: 'gone.json' }, '画布不存在'],
    ['duplicateCanvas', { target: 'Nodes/plugins.json' }, '该路径受保护'],
    ['moveCanvas', { folder: 'ext' }, '该路径受保护'],
    ['nodeTools', { ...saving, args: { handleId: 'text', path: 'nodes/a.umd.js' } }, '该路径受保护'],
  ]
  for (const [name, args, words] of refusals) await expect(call(name, args), name).rejects.toThrow(words)
  expect(await structure('board.json')).toBe(before)

  await does(
    'duplicateCanvas',
    { canvasId: '', target: 'copies/again.json' },
    { canvasId: 'copies/again.json' },
  )
  await does('createCanvasFolder', { folder: 'drafts' }, { folder: 'drafts' })
  await does('addCanvas', { name: 'fresh' }, { id: 'fresh.json', nodeCount: 0 })
  await does('renameCanvas', { name: 'named' }, { id: 'named.json' })
  await does('moveCanvas', { folder: 'drafts' }, { id: 'drafts/named.json' })
  await call('pasteNodes', { command, position: at(0, 0) })
  expect([(await stored('drafts/named.json')).nodes.length, await tab()]).toEqual([2, 'named'])
  await does('switchCanvas', { canvasId: 'copies/again.json' }, { nodeCount: 7 })
  const { id } = await does('deleteCanvas', { canvasId: 'copies/again.json' }, {})
  const overview = await does(
    'getCanvas',
    { include: ['canvases', 'folders'] },
    { id, folders: expect.arrayContaining(['drafts']) },
  )
  expect(overview.canvases).not.toContainEqual(expect.objectContaining({ name: 'again' }))

  const asText = await call('openDocument', { path: 'board.json' })
  const emptied = JSON.stringify({ ...JSON.parse(asText.text), nodes: [], edges: [] })
  await expect(
    call('writeDocument', { documentId: asText.documentId, text: emptied, expectedText: asText.text }),
  ).rejects.toThrow('画布文件请使用画布工具')
  const { documentId, text } = await does('openDocument', { path: 'kept/texts/c.txt' }, { text: 'c' })
  await does('writeDocument', { documentId, text: 'sea', expectedText: text }, { dirty: false })
  for (const target of ['ext/a.umd.js', './nodes/plugins.json', 'Nodes\\a.umd.js'])
    await expect(call('moveDocument', { target }), target).rejects.toThrow('该路径受保护')
  await does('moveDocument', { target: 'kept/sea.txt' }, { path: 'kept/sea.txt' })
  await expect(call('openDocument', { path: 'gone.md' })).rejects.toThrow('gone.md')
  await does('getDocument', {}, { text: 'sea', selection: { filePath: 'kept/sea.txt' } })
  await does('closeDocument', {}, { closedViews: 1, remainingViews: 0 })
  await does('switchPanel', { panel: 'canvas' }, { panel: 'canvas' })
  expect([...untried]).toEqual([])
})

test('the user goes on typing and dragging, and keeps their view, while agents work in front and behind', async () => {
  const { page } = app
  await app.ask('PUT', 'files?path=behind.json&exclusive=1', {
    quorvexCanvas: true,
    viewport: { x: 0, y: 0, zoom: 1 },
    ...three,
  })
  await app.show('front.json', {
    nodes: [{ id: 't', type: 'remote-imageGenerationNode', position: at(0, 0), data: {} }],
  })
  const [inFront, behind] = [channel.conversation('front.json'), channel.conversation('behind.json')]
  const note = (y: number) => ({ type: 'remote-textNode', position: at(700, y) })

  await inFront('selectNodes', { nodeIds: ['t'] })
  const prompt = await page.waitForSelector('.canvas:not([inert]) [contenteditable=true]', { visible: true })
  await prompt!.focus()
  const { viewport } = await inFront('getCanvas')
  const work = [0, 300, 600].flatMap(y => [inFront('addNode', note(y)), behind('addNode', note(y))])
  await Promise.all([
    ...work,
    behind('arrangeCanvas'),
    page.keyboard.type('a fox in the snow', { delay: 20 }),
  ])
  expect(await page.evaluate(() => document.activeElement!.textContent)).toBe('a fox in the snow')
  await control(page, '展开编辑提示词').click()
  await page.waitForSelector('.is-expanded [contenteditable=true]:focus')
  await page.keyboard.type('!')
  await expect(inFront('selectNodes', { nodeIds: [] })).rejects.toThrow('手动操作')
  await page.keyboard.press('Escape')
  expect(await inFront('getCanvas')).toMatchObject({ nodeCount: 4, viewport })
  const { nodes } = await stored('behind.json')
  expect([await tab(), nodes.length, nodes.filter(({ position }) => position.x === 700)]).toEqual([
    'front',
    6,
    [],
  ])
  await expect
    .poll(() => channel.views().find(view => !view.uncertain))
    .toMatchObject({ busy: false, paths: expect.arrayContaining(['behind.json', `assets/${nodes[5]!.id}`]) })

  const { x, y } = (await (await page.$('.canvas:not([inert]) [data-id=t] .node-head'))!.boundingBox())!
  await app.drag([x + 6, y + 6], [x + 60, y + 60], false)
  await expect(inFront('addNode', note(900))).rejects.toThrow('画布正在进行手动操作')
  expect(await inFront('getCanvas')).toMatchObject({ nodeCount: 4 })
  await page.mouse.up()
  await inFront('addNode', note(900))

  await inFront('renameCanvas', { canvasId: 'behind.json', name: 'renamed' })
  expect(await behind('findCanvasNodes')).toMatchObject({ canvasId: 'renamed.json', totalNodes: 6 })
  await inFront('deleteCanvas', { canvasId: 'renamed.json' })
  await expect(behind('addNode', note(0))).rejects.toThrow('画布不存在')
  expect(await behind('getCanvas')).toMatchObject({ id: 'front.json' })
})

test('a window that is hidden, and gets no frames, still groups new nodes', async () => {
  await app.show('hidden.json', three)
  await app.page.evaluate(() => {
    window.requestAnimationFrame = () => 0
    ResizeObserver.prototype.observe = () => {}
  })
  const call = channel.conversation('hidden.json')
  const { node } = await call('addNode', { type: 'remote-textNode', position: at(0, 500) })
  const grouping = call('groupNodes', { nodeIds: ['a', node.id] })
  await app.page.evaluate(() => {
    Object.defineProperty(document, 'hidden', { value: true })
    document.dispatchEvent(new Event('visibilitychange'))
  })
  expect(await grouping).toMatchObject({ node: { type: 'canvasGroup' } })
})
