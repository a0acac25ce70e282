import { afterAll, beforeAll, expect, test } from 'vitest'
import type { ConversationView } from '#contracts/agent/conversation-view'
import type { CanvasDocument } from '#creative-core/canvas-document'
import { openTestDesk, type TestApp, type TestDesk } from '#tests/support/app'
import { leadTo } from '#tests/support/lead-to'

let desk: TestDesk
let app: TestApp
let canvasId: string

beforeAll(async () => {
  desk = await openTestDesk()
  app = await desk.start({ settings: { page: '/?canvas' } })
  await app.page.waitForSelector('[data-canvas-ready]')
  await app.signIn()
  await go('?canvas')
  canvasId = await app.page.$eval('[role=tab][aria-selected=true]', tab => `${tab.textContent.trim()}.json`)
})
afterAll(() => desk?.[Symbol.asyncDispose]())

async function go(search: string) {
  await leadTo(app.page, `${search}&${Date.now()}`)
  await app.page.waitForSelector(search === '?canvas' ? '[data-canvas-ready]' : '.studio')
}

/** A stream is only opened, and stays so. */
const ask = <Reply>(address: string, body?: object): Promise<Reply> =>
  app.page.evaluate(
    async (address, body) => {
      const headers = { 'content-type': 'application/json', 'x-quorvex-workspace': '1' }
      const reply = await fetch(`/api/${address}`, { method: body ? 'POST' : 'GET', body, headers })
      if (!reply.ok) throw new Error(await reply.text())
      return address.startsWith('agent/observe') ? void Object.assign(window, { reply }) : reply.json()
    },
    address,
    JSON.stringify(body),
  )

const stored = () => ask<CanvasDocument>(`imagine/workspace/files?path=${canvasId}`)

/** Has the local cloud's model make these calls, one after another, in a conversation of their own. */
async function converse(...calls: [tool: string, args: object][]) {
  const { file: sessionFile } = (await ask<{ data: ConversationView }>('agent/create', {})).data
  const observerId = crypto.randomUUID()
  await ask(`agent/observe?${new URLSearchParams({ sessionFile, observerId })}`)
  const prompt = calls.map(([tool, args]) => `!call ${tool} ${JSON.stringify(args)}`).join('\n')
  const message = {
    inputId: crypto.randomUUID(),
    prompt,
    modelId: 'deepseek-flash',
    canvas: { id: canvasId },
  }
  await ask('agent/submit', { sessionFile, observerId, ...message })

  const view = async () =>
    (await ask<{ data: ConversationView }>(`agent/get?sessionFile=${sessionFile}`)).data
  const steps = async () =>
    (await view()).messages.flatMap(({ parts = [] }) =>
      parts.flatMap(part => (part.type === 'tool' ? part.tool : [])),
    )
  return {
    steps,
    stop: () => ask('agent/native/stop', { sessionFile }),
    async ended() {
      await expect.poll(async () => (await view()).running, { timeout: 90_000 }).toBe(false)
      return steps()
    },
  }
}

const note = (label: string) => ({ type: 'remote-textNode', position: { x: 0, y: 0 }, label })
const labelled = async (label: string) =>
  (await stored()).nodes.filter(({ data }) => data?.label === label).length

test('one turn builds a group, hears the price that a quote names too, and generates', async () => {
  const [text, picture] = ['$1.node.id', '$2.node.id']
  const turn = await converse(
    ['addNode', note('Idea')],
    ['addNode', { type: 'remote-imageGenerationNode', position: { x: 20, y: 20 } }],
    ['nodeTools', { nodeId: picture, name: 'node:setPrompt', args: { prompt: 'a fox in the snow' } }],
    [
      'connectNodes',
      { connections: [{ source: text, sourceHandle: 'text', target: picture, targetHandle: 'in' }] },
    ],
    ['groupNodes', { nodeIds: [text, picture] }],
    ['arrangeNodes', { nodeIds: [text, picture], mode: 'horizontal' }],
    ['estimateGroup', { groupId: '$5.groupId' }],
    ['listGenerationModels', { kind: 'image' }],
    ['quoteGeneration', { kind: 'image', model: '$8.defaultModel' }],
    ['nodeTools', { nodeId: picture, name: 'node:generateImage', args: {} }],
    ['searchInspirationLibrary', { media: 'image', limit: 3, saveReference: true }],
    ['importCanvasAssets', { paths: ['$11.savedReference.path'], position: { x: 0, y: 700 } }],
    ['fitCanvas', {}],
    ['writeWorkspaceFile', { path: canvasId, content: '{}' }],
  )
  const steps = await turn.ended()
  expect(steps.filter(({ status }) => status !== 'success')).toMatchObject([
    { name: 'writeWorkspaceFile', result: expect.stringMatching(/Quorvex/) },
  ])
  const [group, quote] = [6, 8].map(index => JSON.parse(steps[index]!.result!))
  expect(quote.points).toBeGreaterThan(0)
  expect(group).toMatchObject({ nodeCount: 1, unquoted: 0, totalPoints: quote.points })
  await expect
    .poll(
      async () =>
        (await stored()).nodes.filter(({ data }) => JSON.stringify(data?.outputs ?? {}).includes('IMAGE'))
          .length,
    )
    .toBe(2)
})

test('nodes for which an agent has no place stand free, and come into view', async () => {
  const calls = Array.from({ length: 5 }, () => ['addNode', { type: 'remote-textNode' }] as [string, object])
  const steps = await (await converse(...calls)).ended()
  const nodes = steps.map(({ result }) => JSON.parse(result!).node)
  const touch = nodes.filter(({ position: a, size }) =>
    nodes.some(({ position: b }) => {
      const [across, down] = [Math.abs(a.x - b.x), Math.abs(a.y - b.y)]
      return across + down > 0 && across < size.width && down < size.height
    }),
  )
  expect(touch).toEqual([])
  const last = (await app.page.waitForSelector(`.vue-flow__node[data-id="${nodes.at(-1).id}"]`))!
  // of a node on a zoomed canvas, rounding may hide a millionth
  await expect.poll(() => last.isIntersectingViewport({ threshold: 0.99 })).toBe(true)
})

test('a reload in the middle of a call leaves it uncertain, runs it once, and frees the files', async () => {
  await app.page.evaluate(() => {
    const send = fetch
    window.fetch = (address, init) =>
      String(address).includes('/control/result') ? new Promise(() => {}) : send(address, init)
  })
  const turn = await converse(['addNode', note('Once')], ['getCanvas', {}])
  await expect.poll(() => labelled('Once')).toBe(1)
  await go('?canvas')
  expect(await turn.ended()).toMatchObject([
    { result: expect.stringMatching(/待确认|isn't known/) },
    { status: 'success' },
  ])
  expect(await labelled('Once')).toBe(1)

  const write = ['writeWorkspaceFile', { path: 'notes.md', content: 'fox' }] as [string, object]
  expect(await (await converse(write, write)).ended()).toMatchObject([
    { status: 'success' },
    { status: 'success' },
  ])
})

test('without an open canvas a call waits, says so, and runs when it opens, unless it was stopped', async () => {
  await go('?home')
  const [kept, stopped] = [
    await converse(['addNode', note('Late')]),
    await converse(['addNode', note('Never')]),
  ]
  for (const turn of [kept, stopped])
    await expect
      .poll(turn.steps)
      .toMatchObject([{ status: 'running', result: expect.stringMatching(/等待|Waiting/) }])
  await stopped.stop()
  await go('?canvas')
  expect(await kept.ended()).toMatchObject([{ status: 'success' }])
  expect([await labelled('Late'), await labelled('Never')]).toEqual([1, 0])
})
