/*
 * Tests the MCP endpoint of a running desk from outside, with agents that connect over HTTP or
 * through the stdio bridge. `openPage` plays the canvas: a call by an agent reaches it over an
 * event stream, is kept in `messages`, and stays open until the test posts a result, which lets
 * the tests decide the order of events. Desk, token and the first agent are shared, and the server
 * remembers which project and canvas each agent last saw. So tests leave their pages when done,
 * put changed options back, and the token is renewed only in the last test.
 */
import { randomBytes } from 'node:crypto'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { StdioClientTransport } from '@modelcontextprotocol/client/stdio'
import { createParser } from 'eventsource-parser'
import { beforeAll, expect, onTestFinished, test } from 'vitest'
import { createOAuthStore } from '#agent-core/mcp/oauth/oauth-store'
import type { McpCallMessage, McpControlMessage } from '#contracts/mcp/control-messages'
import { workspaceOwner } from '#runtime/workspace-owner'
import { useAgentDesk } from '#tests/support/agent-desk'
import { connectAgent, type OutsideAgent, overHttp } from '#tests/support/outside-agent'

const desk = useAgentDesk()
let endpoint: string
let token: string
let agent: OutsideAgent

/**
 * The query can bind the connection to a project, and the year picks the protocol. Each call makes
 * a separate agent, even with the same token.
 */
const connect = (query = '', year?: 2026) => connectAgent(overHttp(endpoint + query, `Bearer ${token}`), year)
const setAccess = async (enabled: boolean) =>
  (await desk.runtime.ask('PUT', '/api/imagine/mcp', { enabled })).body

beforeAll(async () => {
  endpoint = `${desk.runtime.address}/mcp`
  token = (await setAccess(true)).token
  agent = await connect()
})

/** Stands for the canvas: it keeps the calls that it gets, and answers when it is told to. */
async function openPage(project = 'default', viewId = crypto.randomUUID()) {
  // Names this one connection, while `viewId` names the page behind it. A caller can pass an
  // earlier `viewId` to act as the same page in another project.
  const connectionId = crypto.randomUUID()
  const left = new AbortController()
  const messages: McpControlMessage[] = []
  // Raised before each post, so the first state report carries 1 and the first result 2.
  let revision = 0
  const post = (route: string, body: object) =>
    desk.runtime.ask('POST', `/api/mcp/control/${route}?project=${project}`, {
      connectionId,
      revision: ++revision,
      state: { canvasId: 'a.json' },
      ...body,
    })
  const address = `/api/mcp/control/events?${new URLSearchParams({ connectionId, viewId, project })}`
  const { body } = await desk.runtime.request(address, {
    headers: { 'x-quorvex-workspace': '1' },
    signal: left.signal,
  })
  // Parses the events as they come in. The pipe isn't awaited because it lasts until `left`
  // aborts, and the abort then rejects it, which the empty `catch` absorbs.
  const { feed } = createParser({ onEvent: ({ data }) => messages.push(JSON.parse(data)) })
  body!
    .pipeThrough(new TextDecoderStream())
    .pipeTo(new WritableStream({ write: feed }))
    .catch(() => {})
  await post('state', {})
  // Leaves out cancellations, so an index counts calls alone and doesn't shift when a `cancel`
  // arrives.
  const calls = () => messages.filter(message => message.type === 'call')
  return {
    viewId,
    messages,
    calls,
    post,
    // Waits for the call at that position, counted from zero. It takes nothing away, so the same
    // index can be asked for twice.
    async call(index: number) {
      await expect.poll(() => calls()[index]).toBeDefined()
      return calls()[index]!
    },
    answer: ({ callId }: McpCallMessage, result: unknown = {}) => post('result', { callId, result }),
    drop: () => left.abort(),
    // Waits until the server has noticed the departure, unlike `drop`. It needs `agent` to have
    // access and no other page to be open, or the list never becomes empty.
    async leave() {
      left.abort()
      await expect.poll(async () => (await agent.call('getAppState')).connections).toEqual([])
    },
  }
}

test('both protocols list the tools; an address with a project hides those that cross projects', async () => {
  const names = await agent.tools()
  expect(names.indexOf('listWorkspaceProjects')).toBe(59)
  // `toEqual` compares the order too, so both protocols must list the tools in the same sequence.
  expect(await (await connect('', 2026)).tools()).toEqual(names)
  const bound = await (await connect('?project=default')).tools()
  expect(names.filter(name => !bound.includes(name))).toHaveLength(7)
  const { groups } = await agent.call('getToolCatalog')
  expect(groups.flatMap((group: { tools: unknown[] }) => group.tools)).toHaveLength(names.length - 1)
  await expect(agent.call('ls')).rejects.toThrow('设备访问尚未开启')
  await desk.services.computer.grant(desk.services.cloud.account)
  // Goes past `agent.call`, which throws on a refusal, to look at the raw result: there a failed
  // tool is marked with `isError`.
  expect(await agent.client.callTool({ name: 'ls', arguments: {} })).not.toHaveProperty('isError')
  await expect(agent.call('getCanvas')).rejects.toThrow('请先打开Quorvex画布')
})

test('files go in and out, but for those that are not a tool’s', async () => {
  const files = (action: string, path: string, rest = {}) =>
    agent.call('workspaceFiles', { action, path, ...rest })
  // 20 MiB become 27,962,028 characters of base64, which still stays below the body of just over
  // 32 MiB that the last test sees refused.
  const base64 = randomBytes(20 * 1024 * 1024).toString('base64')
  await files('writeBinary', 'big.bin', { base64 })
  // Compared before `expect` sees them, so a failure prints `false` and not two strings of 28
  // million characters.
  expect((await files('readBinary', 'big.bin')).base64 === base64).toBe(true)
  await files('mkdir', 'notes')
  await files('writeText', 'notes/a.md', { content: 'Hello' })
  await files('copy', 'notes/a.md', { target: 'notes/b.md' })
  await files('rename', 'notes', { target: 'kept' })
  await files('remove', 'kept/a.md')
  // `a.md` was copied, its folder renamed and the first copy removed, so `b.md` with the five
  // bytes of `Hello` is left. The leading `./` and the last slash don't show in the paths
  // returned.
  expect((await files('list', './kept/')).entries).toMatchObject([
    { path: 'kept/b.md', type: 'file', size: 5 },
  ])
  expect((await files('readText', 'kept/b.md')).text).toBe('Hello')
  // A pattern that backtracks over a million slashes would run past the time limit; the path must
  // simply give an empty listing.
  await expect(files('list', `x${'/'.repeat(1_000_000)}y/x`)).resolves.toMatchObject({ entries: [] })

  await desk.put('board.json', { quorvexCanvas: true, nodes: [], edges: [] })
  // Each row ends with a part of the refusal expected. `QQ` lacks its padding, and `QR==` is
  // padded but has bits left over: `R` is 010001, of which one byte uses only the first two. The
  // last row shows that an existing file isn't replaced by default.
  for (const [action, path, rest, refusal] of [
    ['readText', 'settings/providers.json', {}, '受保护'],
    ['writeText', 'board.json', { content: '{}' }, '画布'],
    ['writeText', 'nodes/plugins.json', { content: '{}' }, '受保护'],
    ['writeText', 'kept/b.md', {}, 'content'],
    ['writeText', 'kept', { content: '', exclusive: true }, '目标已存在'],
    ['copy', 'board.json', { target: 'other.json' }, '必须独立'],
    ['copy', 'kept/b.md', {}, 'target'],
    ['readText', 'big.bin', {}, 'readBinary'],
    ['readText', '../x', {}, '文件路径无效'],
    ['writeBinary', 'x.bin', { base64: 'QQ' }, '完整的标准'],
    ['writeBinary', 'x.bin', { base64: 'QR==' }, '不完整'],
    ['writeBinary', 'big.bin', { base64: 'QQ==' }, /./],
  ] as const)
    await expect(files(action, path, rest), `${action} ${path}`).rejects.toThrow(refusal)
  // With `exclusive: false` the same write replaces the 20 MiB, and `QQ==` decodes to a single
  // byte.
  expect((await files('writeBinary', 'big.bin', { base64: 'QQ==', exclusive: false })).bytes).toBe(1)
})

test('projects, names, tags and the trash are reached without a page', async () => {
  const node = (id: string) => ({
    id,
    type: 'remote-imageNode',
    position: { x: 0, y: 0 },
    data: { label: id },
  })
  await desk.put('two.json', { quorvexCanvas: true, nodes: [node('a'), node('b')], edges: [] })
  const { canvases } = await agent.call('listProjectCanvases', { projectId: 'default' })
  expect(canvases.at(-1)).toMatchObject({ id: 'two.json', name: 'two', nodeCount: 2 })
  const read = { projectId: 'default', canvasId: 'two.json', nodeIds: ['b'] }
  // `nodeCount` counts the whole canvas, not the nodes asked for: one of two is returned, hence
  // `truncated`.
  expect(await agent.call('readProjectCanvas', read)).toMatchObject({
    nodes: [{ label: 'b' }],
    nodeCount: 2,
    truncated: true,
  })
  await expect(
    agent.call('readProjectCanvas', { ...read, canvasId: 'settings/providers.json' }),
  ).rejects.toThrow('不是该项目中的画布')

  await desk.put('assets/characters.json', {
    version: 1,
    items: [{ id: '1', name: 'Mia', description: 'x'.repeat(600) }, {}],
  })
  // `MI` finds `Mia` regardless of case, and the entry without a name is passed over. The
  // description of 600 characters is cut to 500 plus an ellipsis, and an unknown project is
  // reported as ignored, not refused.
  expect(await agent.call('listCharacters', { projectId: 'none', query: 'MI' })).toMatchObject({
    items: [{ description: `${'x'.repeat(500)}…` }],
    ignoredProjectId: true,
  })
  // read in part, it would be written back damaged
  await desk.put(
    'assets/characters.json',
    Buffer.from('{"version":1,"items":[{"id":"1","name":"Zoë"}]}', 'latin1'),
  )
  // In latin1 `ë` is the single byte EB, which can't stand before a quote in UTF-8, so the file
  // doesn't count as readable.
  expect(await agent.call('listCharacters')).toMatchObject({ items: [] })

  const path = 'art/a.png'
  await desk.put(path, 'picture', 'image/png')
  const [{ id, label }] = (await agent.call('assetMetadata', { action: 'listTags' })).tags
  // Label and id name the same tag, so the two collapse into one id.
  expect((await agent.call('assetMetadata', { action: 'setTags', path, tags: [label, id] })).tags).toEqual([
    id,
  ])
  // The revision from the listing goes back with the rename, which ties the change to the name
  // that was read.
  const [{ nameRevision }] = (await agent.call('workspaceFiles', { action: 'list', path: 'art' })).entries
  expect(
    (await agent.call('assetMetadata', { action: 'rename', path, nameRevision, displayName: 'Sea' }))
      .displayName,
  ).toMatch('Sea')
  await agent.call('workspaceFiles', { action: 'remove', path })
  const [trashed] = (await agent.call('listTrash')).items
  expect(await agent.call('restoreTrash', { id: trashed.id })).toMatchObject({ path })
  expect(await agent.call('getAccountStatus')).toMatchObject({ signedIn: true, canGenerateImage: true })
})

test('writes keep their order, reads and stops overtake, and a cancelled call leaves the queue', async () => {
  const page = await openPage()
  const other = await connect('', 2026)
  const first = other.call('fitCanvas')
  // Stays unanswered until the stop has come and gone, so the writes behind it have to queue.
  const held = await page.call(0)
  const cancel = new AbortController()
  const cancelled = agent.call('undoCanvas', {}, cancel.signal)
  // Returns although a write is still open, which shows that reads don't wait for the queue.
  await agent.call('listProjects')
  cancel.abort()
  await expect(cancelled).rejects.toThrow()
  const last = other.call('redoCanvas')

  const stop = agent.call('nodeTools', { nodeId: 'a', name: 'node:cancelGeneration', args: {} })
  // The stop reaches the page as its second call while `fitCanvas` is still open. The answers 1, 2
  // and 3 differ so that each can be traced to its caller.
  await page.answer(await page.call(1), 1)
  expect(await stop).toBe(1)
  await page.answer(held, 2)
  await page.answer(await page.call(2), 3)
  expect([await first, await last]).toEqual([2, 3])
  // `undoCanvas` is absent: cancelled while it waited, it never got to the page.
  expect(page.calls().map(({ name }) => name)).toEqual(['fitCanvas', 'nodeTools', 'redoCanvas'])
  await page.leave()
})

test('a change waits for no film, and long work outlives its request', async () => {
  const page = await openPage()
  const cut = { nodeId: 'a', name: 'node:processVideo', args: { action: 'extractAudio' } }
  // Once this short wait is over, an agent gets the status `running` and a `callId` in place of
  // the result.
  desk.services.options.answerAgentsWithin = 100
  onTestFinished(() => void delete desk.services.options.answerAgentsWithin)
  const { status, callId } = await agent.call('nodeTools', cut)
  const film = await page.call(0)
  // Sent while the film is unanswered, and it reaches the page all the same: the long job doesn't
  // block the queue of changes.
  const change = agent.call('fitCanvas')
  await page.answer(await page.call(1), 1)
  expect([status, await change]).toEqual(['running', 1])

  // Asked before the film is done, so the request waits and then delivers the page's own result.
  const asked = agent.call('getCallResult', { callId })
  await page.answer(film, { nodeIds: ['b'] })
  expect(await asked).toEqual({ nodeIds: ['b'] })
  const other = await agent.call('nodeTools', cut)
  await expect(agent.call('getCallResult', { callId: other.callId, stop: true })).rejects.toThrow('已取消')
  await expect.poll(() => page.messages.at(-1)).toMatchObject({ type: 'cancel' })
  // The page answers even after the cancellation. A call left open when the page goes would hold
  // the project, as the next test shows.
  await page.answer(await page.call(2))
  await expect(agent.call('getCallResult', { callId: 'x' })).rejects.toThrow('已过期')
  await page.leave()
})

test('what a page leaves unconfirmed holds its project, and removing a project waits for its page', async () => {
  const { id } = await agent.call('createProject', { name: 'Film' })
  const remove = () => desk.runtime.ask('POST', '/api/imagine/workspace/projects/remove', { id })
  const page = await openPage(id)
  // Lets the agent learn which project is open now. Without it the first change would be refused,
  // as the test on switching projects shows.
  await agent.call('getAppState')
  // The expectation is attached before the page leaves, so the rejection finds a handler as soon
  // as it happens.
  const lost = expect(agent.call('fitCanvas')).rejects.toThrow('画布连接已断开；已下发操作的结果待确认')
  const { callId } = await page.call(0)
  await page.leave()
  await lost
  // Nobody knows whether the lost call took effect, so the removal is turned down as a conflict.
  expect((await remove()).status).toBe(409)

  const next = await openPage(id)
  await expect(agent.call('fitCanvas')).rejects.toThrow('等待旧操作结束')
  // The new page reports for the old one: `viewId` and `callId` are those of the lost call, while
  // the connection is its own. This frees the queue for the next change.
  await next.post('settled', {
    owner: workspaceOwner(desk.services.cloud),
    projectId: id,
    viewId: page.viewId,
    callId,
  })
  const ended = expect(agent.call('fitCanvas')).rejects.toThrow('项目正在删除')
  const running = await next.call(0)
  // Not awaited, because the removal can't finish before the page has answered the running call.
  // The agent's call fails at once, and the page is told to cancel.
  const removal = remove()
  await ended
  await expect.poll(() => next.messages.at(-1)).toEqual({ type: 'cancel', callId: running.callId })
  // The project must still be there between the cancellation and the page's answer.
  await desk.services.store.project(id)
  await next.answer(running)
  expect((await removal).status).toBe(200)
})

test('an agent stays in the project that was open last, and no change lands in another or on another canvas unseen', async () => {
  const { id } = await agent.call('createProject', { name: 'Tea advert' })
  const write = () => agent.call('workspaceFiles', { action: 'writeText', path: 'brief.md', content: 'Tea' })
  // Reads the last block of a reply, which holds as JSON the project, and where known the canvas,
  // that the call went to.
  const place = async (name: string, args = {}) => {
    const { content } = await agent.client.callTool({ name, arguments: args })
    return JSON.parse((content as { text: string }[]).at(-1)!.text)
  }
  await write()
  const page = await openPage(id)
  // The refusal itself tells the agent of the switch, so the identical call right after it goes
  // through, now into the new project.
  await expect(write()).rejects.toThrow('用户现在打开的是“Tea advert”')
  await write()
  await page.leave()
  // With no page open, the agent stays in the project it was last told of. This removes the second
  // `brief.md`; the first, written before the switch, is still in the default project at the end.
  expect(await place('workspaceFiles', { action: 'remove', path: 'brief.md' })).toEqual({ projectId: id })

  const other = await openPage()
  // who asks for a node of the other project is told, and yet may change nothing here
  await expect(agent.call('getCanvasNodes', { nodeIds: ['a'] })).rejects.toThrow('没有在其中查找节点')
  const { directory } = await desk.services.computer.grant(desk.services.cloud.account)
  await writeFile(join(directory, 'brief.txt'), 'Tea')
  await expect(agent.call('importLocalFile', { source: 'brief.txt' })).rejects.toThrow('用户现在打开的是')
  expect(await place('ls')).toEqual({ projectId: 'default' })
  await other.leave()
  expect(await desk.paths(id)).not.toContain('brief.md')
  expect(await desk.paths()).toContain('brief.md')

  const again = await openPage(id)
  const read = place('getCanvas')
  // The page answers from another canvas than the `a.json` it reported, and the agent is told of
  // `b.json`.
  await again.post('result', { callId: (await again.call(0)).callId, result: {}, canvasId: 'b.json' })
  expect(await read).toEqual({ projectId: id, canvasId: 'b.json' })
  const change = agent.call('fitCanvas')
  // The change carries the canvas the agent last saw, so the page can tell when the user has moved
  // on.
  expect(await again.call(1)).toMatchObject({ outside: true, expectedCanvasId: 'b.json' })
  await again.answer(await again.call(1))
  await change

  desk.services.options.answerAgentsWithin = 100
  onTestFinished(() => void delete desk.services.options.answerAgentsWithin)
  const { callId } = await agent.call('fitCanvas')
  await again.answer(await again.call(2))
  await again.leave()
  const last = await openPage()
  // The result still names the project in which the call was made, though another is open by now.
  expect(await place('getCallResult', { callId })).toMatchObject({ projectId: id })
  // Fetching an old result doesn't count as having seen the newly opened project.
  await expect(agent.call('fitCanvas')).rejects.toThrow('用户现在打开的是')
  await last.leave()
})

test('agents of one program are told apart, and a call knows no more than its agent did when it was made', async () => {
  const page = await openPage()
  const other = await connect()
  const tell = async (call: McpCallMessage, outcome: object) =>
    page.post('result', { callId: call.callId, ...outcome })
  // Both agents read the same page but are shown different canvases: call 0 gives `a.json` to the
  // first, call 1 gives `b.json` to the second.
  for (const [index, [reader, canvasId]] of [
    [agent, 'a.json'] as const,
    [other, 'b.json'] as const,
  ].entries()) {
    const read = reader.call('getCanvas')
    await tell(await page.call(index), { result: {}, canvasId })
    await read
  }
  // Both are made before either is answered. The first fails and reports `b.json`, yet the second
  // still expects `a.json`, because what an agent knew is fixed when it makes the call.
  const changes = [agent.call('fitCanvas'), agent.call('undoCanvas')]
  const refused = expect(changes[0]).rejects.toThrow('moved')
  expect(await page.call(2)).toMatchObject({ name: 'fitCanvas', expectedCanvasId: 'a.json' })
  await tell(await page.call(2), { error: 'moved', canvasId: 'b.json' })
  await refused
  expect(await page.call(3)).toMatchObject({ name: 'undoCanvas', expectedCanvasId: 'a.json' })
  await tell(await page.call(3), { result: 1, canvasId: 'c.json' })
  await changes[1]

  const { id } = await agent.call('createProject', { name: 'Next' })
  const moved = await openPage(id, page.viewId) // and hasn't left the one before yet
  await agent.call('workspaceFiles', { action: 'list' })

  const params = { name: 'workspaceFiles', arguments: { action: 'mkdir', path: 'early' } }
  // Speaks plain HTTP under a session id that no connection here was given. `accept` names both
  // types because the protocol's HTTP transport may answer with either.
  const fromBeforeTheStart = async () =>
    (
      await fetch(endpoint, {
        method: 'POST',
        headers: {
          authorization: `Bearer ${token}`,
          accept: 'application/json, text/event-stream',
          'accept-language': 'zh-CN',
          'content-type': 'application/json',
          'mcp-session-id': 'early',
        },
        body: JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/call', params }),
      })
    ).text()
  expect(await fromBeforeTheStart()).toContain('用户现在打开的是“Next”')
  // The first try has told this session about the open project, so the same request now succeeds.
  expect(await fromBeforeTheStart()).not.toContain('isError')
  // Doesn't wait by itself; `moved.leave` then waits until both connections are gone.
  page.drop()
  await moved.leave()
})

test('the bridge relays both protocols, and says when the app isn’t running', async () => {
  // Runs the bridge as a child process that learns address and token from its environment. The
  // script's path is relative, so the tests must start in the root of the repository.
  const bridge = (QUORVEX_MCP_ENDPOINT: string) =>
    new StdioClientTransport({
      command: process.execPath,
      args: ['apps/mcp-bridge/main.ts'],
      env: { QUORVEX_MCP_ENDPOINT, QUORVEX_MCP_AUTHORIZATION: `Bearer ${token}` },
    })
  for (const year of [2025, 2026] as const) {
    const { call, client } = await connectAgent(bridge(endpoint), year)
    expect(await call('getAppState')).toMatchObject({ connections: [] })
    await client.close()
  }
  // Relies on nothing listening at that port.
  await expect(connectAgent(bridge('http://127.0.0.1:1999/mcp'))).rejects.toThrow('isn’t running')
})

test('no website registers clients, nobody does while access is off, and few are kept without a token', async () => {
  // Gives the status and the new id, which is `undefined` when the registration is refused.
  const register = async (headers = {}, redirect = 'http://localhost/back') => {
    const body = JSON.stringify({ client_name: 'Tool', redirect_uris: [redirect] })
    const reply = await fetch(new URL('/oauth/register', endpoint), { method: 'POST', headers, body })
    return [reply.status, (await reply.json()).client_id] as const
  }
  const [, client_id] = await register()
  const grant = { client_id, user_id: desk.services.cloud.account, scope: 'mcp', resource: endpoint }
  // A refresh token marks this client as in use before the flood of registrations begins.
  await createOAuthStore(desk.services.store).issueToken('refresh', grant)
  for (let count = 0; count < 102; count++) await register()
  const clients = await desk.services.store.all('SELECT client_id FROM mcp_oauth_clients')
  // Of the 102 clients without a token 100 are kept, and the one with a token makes 101, although
  // it is the oldest.
  expect(clients).toHaveLength(101)
  expect(clients).toContainEqual({ client_id })

  expect(await register({ origin: 'https://other.example' })).toEqual([403, undefined])
  expect(await register({}, `http://localhost/${'x'.repeat(2000)}`)).toEqual([400, undefined])
  await setAccess(false)
  expect(await register()).toEqual([403, undefined])
  // The next test expects access to be on.
  await setAccess(true)
})

test('who isn’t let in gets the reason', async () => {
  // Gathers status, error code, message and whether the reply asks for authentication, so one
  // comparison covers the whole refusal.
  async function refusal(headers: object, body = '{}') {
    const reply = await fetch(endpoint, {
      method: 'POST',
      body,
      headers: { 'accept-language': 'zh-CN', ...headers },
    })
    const { code, message } = (await reply.json()).error
    return [reply.status, code, message, reply.headers.has('www-authenticate')]
  }
  const bearer = (secret: string) => ({ authorization: `Bearer ${secret}` })
  const unknown = [401, -32001, 'MCP 访问令牌无效', true]
  // No header, a wrong secret and the right token after a lower-case `bearer` get the same answer,
  // which doesn't say what was wrong.
  for (const headers of [{}, bearer('0'.repeat(64)), { authorization: `bearer ${token}` }])
    expect(await refusal(headers)).toEqual(unknown)
  expect((await refusal({ ...bearer(token), origin: 'https://other.example' }))[0]).toBe(403)
  expect(await refusal(bearer(token), '{')).toEqual([400, -32700, 'Parse error', false])
  // One byte more than 32 MiB. The token is valid, so the size alone is the reason.
  expect(await refusal(bearer(token), ' '.repeat(32 * 1024 * 1024 + 1))).toEqual([
    413,
    -32700,
    'MCP 请求过大',
    false,
  ])

  const page = await openPage()
  await agent.call('getAppState')
  const cut = expect(agent.call('fitCanvas')).rejects.toThrow('MCP 授权已关闭或更新')
  // The token is renewed only after the call has reached the page, so it cuts off work already
  // under way.
  await page.call(0)
  const renewed = (await desk.runtime.ask('POST', '/api/imagine/mcp')).body.token
  await cut
  expect(await refusal(bearer(token))).toEqual(unknown)
  // The token must not be found as it is in any of the desk's files.
  expect(await desk.filesHolding(renewed)).toEqual([])
  expect(await setAccess(false)).toEqual({ ok: true, desktop: true, enabled: false, hasToken: true })
  expect(await refusal(bearer(renewed))).toEqual(unknown)
  // Switching access off keeps the token without accepting it; switching it on again brings back
  // the same one.
  expect((await setAccess(true)).token).toBe(renewed)

  await desk.services.cloud.logout()
  expect((await desk.runtime.ask('GET', '/api/imagine/mcp')).status).toBe(401)
  expect(await refusal(bearer(renewed))).toEqual(unknown)
  await desk.signIn()
  await setAccess(true)
  // Signing out ends the token for good: neither signing in nor switching access on makes it valid
  // again.
  expect(await refusal(bearer(renewed))).toEqual(unknown)
})
