import { once } from 'node:events'
import { readdirSync, readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { auth, type OAuthClientProvider, StreamableHTTPClientTransport } from '@modelcontextprotocol/client'
import { afterAll, afterEach, expect, onTestFinished, test } from 'vitest'
import { expectAccessible } from '#tests/support/accessibility'
import { openTestDesk, type TestApp, type TestDesk } from '#tests/support/app'
import { pause } from '#contracts/pause'
import { control } from '#tests/support/control'
import { connectAgent, type OutsideAgent, overHttp } from '#tests/support/outside-agent'
import { pressKeys } from '#tests/support/press-keys'

let desk: TestDesk
let app: TestApp
let agent: OutsideAgent
let allows = true
let isIntact = false

const start = async (args?: string[]) =>
  desk.start({ args, settings: { page: '/?lang=en' }, answers: { ask: async () => Number(allows) } })
const press = (name: string) => control(app.page, name).click()
const nodeCount = () => app.page.$$eval('.canvas:not([inert]) .vue-flow__node', nodes => nodes.length)
/** By a press: while an agent works, nothing else takes the focus from the field in which the user was last. */
const enterDocument = () =>
  app.page.locator('.ext-view[data-active] :is(textarea, [contenteditable=true])').click()
const questions = () => app.asked.filter(({ name }) => name === 'ask').map(({ args }) => args[0])
const note = (label: string) => ({ type: 'remote-textNode', position: { x: 0, y: 0 }, label })
const written = () =>
  JSON.parse(readFileSync(join(desk.home, '.claude.json'), 'utf8')).mcpServers['quorvex-canvas']
const connect = (year?: 2026) => connectAgent(overHttp(written().url, written().headers.Authorization), year)
const canvasIsThere = () =>
  expect
    .poll(async () => (await agent.call('getAppState')).connections)
    .toMatchObject([{ ready: true, canvasId: expect.any(String) }])

async function openCanvas() {
  await app.page.waitForSelector('nav button')
  await app.page.evaluate(() => dispatchEvent(new Event('quor-open-canvas')))
  await app.page.waitForSelector('[data-canvas-ready=true]')
}

const withholdAnswers = () =>
  app.page.evaluate(() => {
    const send = fetch
    window.fetch = (url, init) =>
      String(url).includes('/control/result') ? new Promise(() => {}) : send(url, init)
  })

/** A plug-in's own server, and what the app posts to it. */
async function waitingPlugin() {
  const answer = Promise.withResolvers<unknown>()
  const server = createServer(async (request, response) => {
    if (request.method === 'POST') answer.resolve(JSON.parse(await text(request)))
    response.writeHead(204, { 'x-quor-canvas-client': 'cursor' }).end()
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  onTestFinished(() => void server.close())
  const { port } = server.address() as AddressInfo
  return {
    link: `quorvex-canvas://pair/cursor?port=${port}&challenge=${'c'.repeat(64)}`,
    answer: answer.promise,
  }
}

const askForAccess = (method: string, body?: string) =>
  app.page.evaluate(
    async (method, body) => {
      const headers = { 'x-quorvex-workspace': '1' }
      return (await fetch('/api/imagine/mcp', { method, headers, body })).json()
    },
    method,
    body,
  )

async function clearDesk() {
  await desk?.[Symbol.asyncDispose]()
  desk = await openTestDesk()
}

/** Each test goes on where the last one ended. After a failure, and so at a second try, it begins anew. */
async function goOn() {
  if (isIntact) return
  await clearDesk()
  app = await start()
  await app.signIn()
  const { token } = await askForAccess('PUT', '{"enabled":true}')
  await app.page.evaluate(async token => {
    const endpoint = `${location.origin}/mcp`
    await window.quorDesktop!.applyMcpConfig({ client: 'claude-code', endpoint, token })
  }, token)
  await openCanvas()
  agent = await connect(2026)
  await canvasIsThere()
}

afterEach(({ task }) => void (isIntact = task.result?.state === 'pass'))
afterAll(() => desk[Symbol.asyncDispose]())

test('one click connects an agent, which then builds and generates on the canvas', async () => {
  await clearDesk()
  const early = await waitingPlugin()
  app = await start([early.link])
  expect(await early.answer).toEqual({ error: 'sign-in' })
  await app.signIn()
  await openCanvas()
  await press('Agent apps')
  await press('Add to Claude Code')
  await app.page.locator('.agent-apps .el-button--primary').click()
  await app.page.waitForSelector('.agent-apps .tag.is-success')
  await app.page.click('.advanced-access summary')
  await app.page.waitForSelector('::-p-text(1 canvas page connected)')
  await expectAccessible(app.page, '.settings')
  await press('Close settings')

  agent = await connect(2026)
  await canvasIsThere()
  const idea = (await agent.call('addNode', note('Idea'))).node.id
  const nodeId = (
    await agent.call('addNode', { type: 'remote-imageGenerationNode', position: { x: 500, y: 0 } })
  ).node.id
  await agent.call('connectNodes', {
    connections: [{ source: idea, sourceHandle: 'text', target: nodeId, targetHandle: 'in' }],
  })
  await agent.call('nodeTools', { nodeId, name: 'node:setPrompt', args: { prompt: 'a fox in the snow' } })
  expect(await agent.call('quoteCanvasNode', { nodeId })).toMatchObject({ pricingAvailable: true })
  await expect(agent.call('quoteCanvasNode', { nodeId: idea })).rejects.toThrow('只有生成图片或视频的节点')
  await expect(agent.call('switchPanel')).rejects.toThrow('must be one of "canvas", "document"')
  await agent.call('nodeTools', { nodeId, name: 'node:generateImage', args: {} })
  await expect
    .poll(() => agent.call('inspectCanvasImages', { nodeIds: [nodeId] }))
    .toContainEqual(expect.objectContaining({ type: 'image' }))
  expect((await agent.call('listGenerationHistory')).items).toMatchObject([
    { nodeId, status: 'succeeded', images: [{}] },
  ])
  await expect(agent.call('addNode', { type: 'unknown' })).rejects.toThrow()

  await agent.call('addNode', note('Too much'))
  expect(await nodeCount()).toBe(3)
  await app.page.locator('button[aria-label=Undo]:enabled').click()
  await expect.poll(nodeCount).toBe(2)
})

test('the window follows to another project, and the edit before that is saved', async () => {
  await goOn()
  const { id } = await agent.call('createProject', { name: 'Second' })
  const kept = { action: 'writeText', path: 'kept.md', content: 'kept' }
  await agent.call('workspaceFiles', kept)
  const [{ canvasId }] = (await agent.call('getAppState')).connections
  await agent.call('addNode', note('Undone'))
  const before = await nodeCount()
  await app.page.locator('button[aria-label=Undo]:enabled').click()
  await expect.poll(nodeCount).toBe(before - 1)
  expect(await agent.call('switchProject', { projectId: id })).toMatchObject({
    projectId: id,
    project: { name: 'Second' },
  })
  await agent.call('addNode', note('Elsewhere'))
  expect(await nodeCount()).toBe(1)
  expect((await agent.call('readProjectCanvas', { projectId: 'default', canvasId })).nodeCount).toBe(
    before - 1,
  )

  const bound = await connectAgent(
    overHttp(`${written().url}?project=default`, written().headers.Authorization),
  )
  await expect(bound.call('getCanvas')).rejects.toThrow('配置不一致')
  await bound.call('workspaceFiles', kept) // a project that was left holds no files
})

test('a document that an agent closes can be written at once', async () => {
  await goOn()
  const write = (content: string) =>
    agent.call('workspaceFiles', { action: 'writeText', path: 'notes.md', content })
  await write('0')
  for (const content of ['1', '2', '3']) {
    await agent.call('openDocument', { path: 'notes.md' })
    await expect(write('refused')).rejects.toThrow()
    await agent.call('closeDocument', { path: 'notes.md' })
    await write(content)
  }
  await press('Canvas') // where the next test goes on
})

test('whenever the user opens a document, agents write it no more, and nothing of it is lost', async () => {
  await goOn()
  await press('Documents')
  const write = async (path: string, content: string) =>
    agent.call('workspaceFiles', { action: 'writeText', path, content })
  const read = async (path: string) => (await agent.call('workspaceFiles', { action: 'readText', path })).text
  await app.page.waitForSelector('.document-workspace')
  const [{ directory }] = (await agent.call('getAppState')).connections
  for (let round = 0; round < 12; round++) {
    const path = `race ${round}.txt`
    await write(path, 'begun')
    let last = 'begun'
    const refused = (async () => {
      for (let count = 0; ; count++) {
        const answer = await write(path, `agent ${count}`).catch(error => String(error))
        if (typeof answer === 'string') return answer
        last = `agent ${count}`
      }
    })()
    await pause(round * 7)
    await app.page.evaluate(detail => dispatchEvent(new CustomEvent('quorvex:ext-open-file', { detail })), {
      directory,
      path,
    })
    await enterDocument()
    await app.page.keyboard.type('Mine: ')
    expect(await refused).toContain('正在Quorvex里打开')
    await expect.poll(() => read(path)).toBe(`${last}Mine: `)
    await agent.call('closeDocument', { path })
  }
  await write('race 0.txt', 'over it')
  const { items } = await agent.call('listTrash')
  expect(items.map((item: { path: string }) => item.path)).toContain('race 0.txt')
  await press('Canvas')
})

test('what an agent replaces comes back by undo, and lies in the trash once the tab is closed', async () => {
  await goOn()
  for (const path of ['diary.txt', 'diary.md']) {
    await agent.call('workspaceFiles', { action: 'writeText', path, content: 'Begun' })
    await agent.call('openDocument', { path })
    await enterDocument()
    await app.page.keyboard.press('End')
    await app.page.keyboard.type(', and mine')
    const overwrite = async () => {
      const { documentId, text: expectedText } = await agent.call('getDocument')
      await agent.call('writeDocument', { documentId, expectedText, text: 'The agent’s' })
    }
    await app.page.evaluate(() => (document.activeElement as HTMLElement).blur())
    await overwrite()
    await enterDocument()
    await pressKeys(app.page, 'Control', 'z')
    await expect.poll(async () => (await agent.call('getDocument')).text).toBe('Begun, and mine')
    await overwrite()
    await agent.call('closeDocument', { path })
    const [{ id }] = (await agent.call('listTrash')).items
    const copy = await agent.call('restoreTrash', { id })
    const kept = await agent.call('workspaceFiles', { action: 'readText', path: copy.path })
    expect(kept.text).toBe('Begun, and mine')
  }
  await press('Canvas')
})

test('a name that the user has begun to type keeps no agent on this canvas, nor does a search in the chat or a finished text', async () => {
  await goOn()
  const [{ canvasId }] = (await agent.call('getAppState')).connections
  await press('New canvas')
  await app.page.waitForSelector('[role=tablist] input:focus')
  expect(await agent.call('switchCanvas', { canvasId })).toMatchObject({ canvasId })
  await app.page.keyboard.type('Mine')
  await expect(agent.call('switchPanel', { panel: 'document' })).rejects.toThrow('手动操作')
  await app.page.keyboard.press('Enter')
  await expect.poll(async () => (await agent.call('getAppState')).canvasFiles).toContain('Mine.json')

  await app.page.locator('.agent-button__round').click()
  await app.page.locator('.conversationHistoryTrigger').click()
  await app.page.locator('.conversation-history input').click()
  await app.page.keyboard.type('fox')
  await agent.call('selectNodes', { nodeIds: [] })

  // nor does a finished text that the user has only clicked into since
  const { node } = await agent.call('addNode', note('Done'))
  await agent.call('nodeTools', { nodeId: node.id, name: 'node:setText', args: { text: 'All is said.' } })
  await app.page.locator(`[data-id="${node.id}"]`).click({ count: 2 })
  await app.page.locator(`[data-id="${node.id}"] [role=textbox]:focus`).click()
  await agent.call('workspaceFiles', { action: 'writeText', path: 'asked.md', content: '' })
  await agent.call('openDocument', { path: 'asked.md' })
  await app.page.waitForSelector('.canvas:not([inert])', { hidden: true })
})

test('agents leave the user in their document, and change no canvas that the user has opened meanwhile', async () => {
  await goOn()
  await agent.call('workspaceFiles', { action: 'writeText', path: 'mine.md', content: 'Mine: ' })
  await agent.call('openDocument', { path: 'mine.md' })
  const text = await app.page.waitForSelector('.document-panel [contenteditable=true]')
  await text!.click()
  const sentence = 'all that is typed stays here'
  const typing = app.page.keyboard.type(sentence, { delay: 20 })
  const nodes: { position: { x: number; y: number }; size: { width: number } }[] = []
  for (const label of ['One', 'Two'])
    nodes.push((await agent.call('addNode', { type: 'remote-textNode', label })).node)
  await typing
  expect(await text!.evaluate(({ textContent }) => textContent)).toContain(sentence)
  const [one, two] = nodes
  expect(Math.abs(one!.position.x - two!.position.x)).toBeGreaterThan(one!.size.width)

  await press('Canvas')
  const { id } = await agent.call('getCanvas')
  await agent.call('addCanvas', { name: 'Other' })
  await agent.call('addNode', note('There'))
  await control(app.page, id.replace('.json', ''), 'tab').click()
  await expect(agent.call('addNode', note('Astray'))).rejects.toThrow(`“${id}”`)
  await agent.call('switchCanvas', { canvasId: 'Other.json' })
  await agent.call('addNode', note('There too'))
  expect(await nodeCount()).toBe(2)
})

test('beside an agent, whoever writes goes on writing, and no key does anything else once their field is gone', async () => {
  await goOn()
  await agent.call('switchPanel', { panel: 'canvas' })
  await agent.call('addCanvas', { name: 'Typing' })
  const [own, prey] = [
    (await agent.call('addNode', note('Own'))).node.id,
    (await agent.call('addNode', { ...note('Prey'), position: { x: 500, y: 0 } })).node.id,
  ]
  const stage = await agent.call('addNode', { type: 'remote-director3dNode', position: { x: 1000, y: 0 } })
  await agent.call('workspaceFiles', { action: 'writeText', path: 'typed.md', content: '' })
  await agent.call('fitCanvas')
  const nodes = [{ nodeIds: [prey] }] as const
  await app.page.locator(`.vue-flow__node[data-id="${own}"]`).click({ count: 2 })
  const field = await app.page.waitForSelector(`[data-id="${own}"] [role=textbox]:focus`)
  const typing = app.page.keyboard.type('all that is typed stays here', { delay: 20 })
  await agent.call('duplicateNodes', ...nodes)
  await agent.call('groupNodes', ...nodes)
  await agent.call('openDocument', { path: 'typed.md' }) // behind the canvas
  for (const [name, args] of [
    ['addCanvas', {}],
    ['switchPanel', { panel: 'document' }],
    ['switchProject', { projectId: 'default' }],
    ['nodeTools', { nodeId: stage.node.id, name: 'node:setDirectorEditor', args: { open: true } }],
    ['selectNodes', ...nodes],
    ['undoCanvas', {}],
    ['deleteNodes', { nodeIds: [own] }],
    ['deleteCanvas', { canvasId: 'Typing.json' }],
    ['nodeTools', { nodeId: own, name: 'node:setText', args: { text: 'over it' } }],
  ] as const)
    await expect(agent.call(name, args)).rejects.toThrow('手动操作')
  await typing
  expect(await field!.evaluate(({ textContent }) => textContent)).toBe('all that is typed stays here')

  await app.page.keyboard.press('Escape')
  await agent.call('groupNodes', ...nodes)
  await app.page.waitForSelector(`.selected[data-id="${own}"]`) // the next key is still for that
  for (let steps = 0; steps < 2; steps++) await agent.call('undoCanvas') // two groups; what was typed lies between them
  await app.page.waitForSelector(`[data-id="${own}"] ::-p-text(all that is typed stays here)`)
  await agent.call('selectNodes', ...nodes)
  const before = await nodeCount()
  async function loseField() {
    await agent.call('openDocument', { path: 'typed.md' })
    await app.page.click('.ext-view[data-active] [contenteditable=true]')
    await agent.call('switchPanel', { panel: 'canvas' })
  }
  await loseField()
  for (const key of ['h', 'Enter', 'Backspace', 'Delete'] as const) await app.page.keyboard.press(key)
  await pressKeys(app.page, 'Control', 'x')
  expect(await nodeCount()).toBe(before)
  await control(app.page, 'Move').click()
  await app.page.keyboard.press('Backspace')
  await expect.poll(nodeCount).toBeLessThan(before)

  await loseField()
  await pressKeys(app.page, 'Control', 'f') // leads on, also while the agent works
  await app.page.waitForSelector('[aria-label="Search nodes"]:focus')
})

test('an agent orders no prompt that somebody is still writing', async () => {
  await goOn()
  await agent.call('addCanvas', { name: 'Half' })
  const { node } = await agent.call('addNode', { type: 'remote-imageGenerationNode' })
  await app.page.locator(`.vue-flow__node[data-id="${node.id}"]`).click()
  await app.page.locator('.promptInput [contenteditable=true]').click()
  await app.page.keyboard.type('A boy, seen f')
  const generate = () => agent.call('nodeTools', { nodeId: node.id, name: 'node:generateImage', args: {} })
  await expect(generate()).rejects.toThrow('手动操作')
  await app.page.keyboard.type('rom behind')
  await app.page.keyboard.press('Escape')
  await generate()
  const ordered = { prompt: 'A boy, seen from behind' }
  await expect
    .poll(async () => (await agent.call('listGenerationHistory')).items)
    .toContainEqual(expect.objectContaining(ordered))
})

test('after a reload in the middle of a call, the result awaits confirmation and the next call works', async () => {
  await goOn()
  const before = await nodeCount()
  await withholdAnswers()
  const lost = expect(agent.call('addNode', note('Lost'))).rejects.toThrow('结果待确认')
  await expect.poll(nodeCount).toBe(before + 1)
  await app.page.evaluate(() => void window.quorDesktop!.reload())
  await lost
  await expect.poll(() => openCanvas().then(() => true)).toBe(true)
  await canvasIsThere()
  await agent.call('addNode', note('Next'))
  expect(await nodeCount()).toBe(before + 2)
})

test('the three plug-in packages lead to the app', async () => {
  await goOn()
  const access = { endpoint: written().url, token: written().headers.Authorization.slice('Bearer '.length) }
  for (const [client, count] of [
    ['codex', 6],
    ['claude-code', 6],
    ['deepseek-harness', 4],
  ] as const) {
    await app.page.evaluate(request => window.quorDesktop!.prepareCanvasPlugin(request), {
      client,
      ...access,
    })
    const folder = String(app.asked.at(-1)!.args[0])
    const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter(entry =>
      entry.isFile(),
    )
    expect(files).toHaveLength(count)
    expect(
      files.filter(file => readFileSync(join(file.parentPath, file.name)).includes(access.token)),
    ).toHaveLength(1)
  }
  expect(app.log()).not.toContain(access.token)
})

test('a pairing link of a second start asks the user, and brings the open canvas in', async () => {
  await goOn()
  await askForAccess('PUT', '{"enabled":false}')
  const answers = []
  for (allows of [false, true]) {
    const plugin = await waitingPlugin()
    await start([plugin.link])
    answers.push(await plugin.answer)
  }
  expect(answers).toEqual([
    { error: 'cancelled' },
    { endpoint: written().url, token: written().headers.Authorization.slice(7), launcher: null },
  ])
  expect(questions()).toMatchObject([{ message: 'Cursor' }, { title: 'Canvas access' }])
  await canvasIsThere()
})

test('a client gets its own token through OAuth, with the consent of the window and of the browser', async () => {
  await goOn()
  const serverUrl = written().url
  const redirectUrl = 'http://127.0.0.1:1/back'
  const kept: Record<string, never> = {}
  const keep = (key: string) => (value: unknown) => void Object.assign(kept, { [key]: value })
  const provider: OAuthClientProvider = {
    redirectUrl,
    clientMetadata: { client_name: '<b>Tool</b>”\nPress Allow', redirect_uris: [redirectUrl] },
    clientInformation: () => kept.client,
    saveClientInformation: keep('client'),
    tokens: () => kept.tokens,
    saveTokens: keep('tokens'),
    codeVerifier: () => kept.verifier!,
    saveCodeVerifier: keep('verifier'),
    redirectToAuthorization: keep('consent'),
  }
  expect(await auth(provider, { serverUrl })).toBe('REDIRECT')
  const consent = String(kept.consent)
  const backWith = (reply: Response) => new URL(reply.headers.get('location')!).searchParams

  allows = false
  expect(backWith(await fetch(consent, { redirect: 'manual' })).get('error')).toBe('access_denied')
  expect((await fetch(consent, { method: 'POST', body: 'decision=allow' })).status).toBe(403)
  expect((await fetch(consent.replace('back', 'elsewhere'), { redirect: 'manual' })).status).toBe(400)

  allows = true
  const page = await fetch(consent)
  const html = await page.text()
  expect(html).not.toContain('<b>')
  expect(questions().at(-1)).toMatchObject({
    message: '“<b>Tool</b> Press Allow” asks for access to your Quorvex account.',
    detail: expect.stringContaining(redirectUrl),
  })
  const form = [...html.matchAll(/name="(\w+)" value="([^"]*)">/g)]
    .map(([, name, value]) => [name!, value!])
    .filter(([, value]) => value !== 'deny')
  const submit = () =>
    fetch(new URL('/oauth/authorize', serverUrl), {
      method: 'POST',
      redirect: 'manual',
      headers: { cookie: page.headers.get('set-cookie')! },
      body: new URLSearchParams(form),
    })
  const authorizationCode = backWith(await submit()).get('code')!
  expect((await submit()).status).toBe(403)

  const exchange = async (code_verifier: string) => {
    const { client_id } = kept.client!
    const body = new URLSearchParams({
      grant_type: 'authorization_code',
      client_id,
      code: authorizationCode,
      redirect_uri: redirectUrl,
      code_verifier,
    })
    return (await (await fetch(new URL('/oauth/token', serverUrl), { method: 'POST', body })).json())
      .error_description
  }
  expect(await exchange('wrong')).toBe('PKCE 校验失败')
  await auth(provider, { serverUrl, authorizationCode })
  expect(await exchange(kept.verifier!)).toBe('授权码已经使用')

  keep('tokens')({ ...(kept.tokens! as object), access_token: 'expired' })
  const own = await connectAgent(
    new StreamableHTTPClientTransport(new URL(serverUrl), { authProvider: provider }),
  )
  expect((await own.call('getAppState')).connections).toHaveLength(1)

  app.kill('main')
  await desk.endApps()
  app = await start()
  await (await connect()).call('listProjects')
  await own.call('listProjects')
  for (const enabled of [false, true]) await askForAccess('PUT', JSON.stringify({ enabled }))
  await expect(own.call('listProjects')).rejects.toThrow()
})

test('a call that runs doesn’t keep the app from quitting', async () => {
  await goOn()
  await openCanvas()
  await askForAccess('POST')
  await app.page.evaluate(() =>
    dispatchEvent(new CustomEvent('quor-desktop-settings', { detail: { panel: 'mcp:claude-code' } })),
  )
  await app.page.waitForSelector('.agent-apps .tag.is-warning')
  await press('Add to Claude Code')
  await app.page.waitForSelector('.agent-apps .tag.is-success')
  agent = await connect(2026)
  await canvasIsThere()
  await withholdAnswers()
  const before = await nodeCount()
  const cut = expect(agent.call('addNode', note('Last'))).rejects.toThrow()
  await expect.poll(nodeCount).toBe(before + 1)
  expect(await app.quit()).toBe(0)
  await cut
})
