/*
 * Takes one film through the whole app in a single run: a library prompt becomes a storyboard, an
 * agent connected over HTTP has a picture and two shots made, the main process is killed and
 * started again, and the cut is exported and measured. Each stage builds on what the one before
 * left behind, so the stages can't be reordered. `desk` outlives both starts and holds the home
 * and download folders, while `app`, `hands` and `agent` belong to one start and are replaced
 * after the kill.
 */
import { execFileSync } from 'node:child_process'
import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openTestDesk } from '#tests/support/app'
import { call, chatHands } from '#tests/support/chat-hands'
import { libraryHands } from '#tests/support/library-hands'
import { connectAgent, overHttp } from '#tests/support/outside-agent'
import { requestAsPage } from '#tests/support/page-requests'

test('a film, from an idea in the library to its file', async () => {
  await using desk = await openTestDesk()
  let app = await desk.start({ settings: { page: '/?lang=en' } })
  await app.page.setViewport({ width: 1440, height: 900 })
  let hands = libraryHands(app.page)
  await app.signIn()
  await hands.says('2,000 credits')

  // an idea becomes a storyboard
  await hands.press('Inspiration')
  await app.page.locator('.gallery-card').click()
  await hands.press('Use prompt on canvas')
  await app.page.waitForSelector('.vue-flow__node.selected .text-body')
  await hands.press('Generate storyboard')
  await app.page.waitForSelector('.shot-row')

  // an agent outside the app draws the hero, adds a shot and has both made
  await hands.press('Agent apps', 'Add to Claude Code')
  await app.page.locator('.agent-apps .el-button--primary').click()
  await app.page.waitForSelector('.agent-apps .tag.is-success')
  await hands.press('Close settings')
  // Reads the settings file anew at each call, so after the restart it takes the address and
  // authorization that stand there then. The entry must have been written before, hence the wait
  // for the success tag above.
  const connect = () => {
    const { mcpServers } = JSON.parse(readFileSync(join(desk.home, '.claude.json'), 'utf8'))
    const { url, headers } = mcpServers['quorvex-canvas']
    return connectAgent(overHttp(url, headers.Authorization))
  }
  let agent = await connect()
  // Looks up `agent` when it is called, so it keeps working once `agent` has been replaced.
  const use = (nodeId: string, name: string, args = {}) =>
    agent.call('nodeTools', { nodeId, name: `node:${name}`, args })
  // An array of one matches only one connection, and that has to be ready and on a canvas before
  // any node is added.
  await expect
    .poll(async () => (await agent.call('getAppState')).connections)
    .toMatchObject([{ ready: true, canvasId: expect.any(String) }])
  const type = 'remote-imageGenerationNode'
  const hero = (await agent.call('addNode', { type, position: { x: 0, y: 900 }, label: 'Keeper' })).node.id
  await use(hero, 'setPrompt', { prompt: 'A lighthouse keeper' })
  await use(hero, 'generateImage')
  await expect.poll(async () => (await use(hero, 'getGenerationStatus')).status).toBe('succeeded')
  const board = (await agent.call('findCanvasNodes', {})).nodes.find(
    (node: { type: string }) => node.type === 'remote-storyboardNode',
  ).id
  await use(board, 'bindStoryboardReferences', { references: [{ nodeId: hero, role: 'character' }] })
  // The storyboard brought one shot of its own. With this one there are 1 + 1 = 2 to materialize.
  await use(board, 'updateShots', {
    operations: [{ op: 'insert', shot: { description: 'A boat comes in' } }],
  })
  const { nodeIds } = await use(board, 'materializeShots')
  expect(nodeIds).toHaveLength(2)
  for (const shot of nodeIds) await use(shot, 'generateVideo')
  // Counts the generations that are past `submitting`: one picture and two shots make 3. The kill
  // waits for that, so it never hits an order that is still being placed.
  const ordered = async () => {
    const { items } = await agent.call('listGenerationHistory')
    return items.filter(({ status }: { status: string }) => status !== 'submitting').length
  }
  await expect.poll(ordered).toBe(3)

  // a crash in the middle costs nothing
  app.kill('main')
  await app.exited
  await desk.endApps()
  app = await desk.start({ settings: { page: '/?lang=en' } })
  await app.page.setViewport({ width: 1440, height: 900 })
  // The earlier hands hold the page of the killed app.
  hands = libraryHands(app.page)
  await app.page.locator('.project-card').click()
  await app.page.waitForSelector('[data-canvas-ready]')
  agent = await connect()
  const states = async () =>
    (await use(board, 'getStoryboard')).videoUnits.map(({ state }: { state: string }) => state)
  await expect.poll(states).toEqual(['done', 'done'])

  // the app's own agent tidies up, and the film is cut, joined and saved
  const chat = chatHands(app.page)
  await chat.open()
  await chat.send(call('arrangeCanvas'), call('quoteGeneration', { kind: 'video', model: 'seedance-2.0' }))
  await chat.idle()
  await hands.press('Close chat')
  const { nodeId: cut } = await use(board, 'sendStoryboardToClipEdit')
  await hands.press('Export video')
  await app.page.locator(`[data-id="${cut}"] ::-p-aria(Download)`).click()
  // the browser gives it its name once it is whole
  const saved = () => globSync('*.mp4', { cwd: desk.downloads }).map(name => join(desk.downloads, name))
  await expect.poll(saved).toHaveLength(1)
  // Leaves nothing in the output but the seconds, which `Number` can read.
  const facts = ['-v', 'error', '-show_entries', 'format=duration', '-of', 'csv=p=0']
  // With 0 digits the length may be off by less than half a second: 9.6 passes, 10.5 doesn't.
  expect(Number(execFileSync('ffprobe', [...facts, ...saved()]))).toBeCloseTo(10, 0)

  // a second version of it names nothing of the first; only files stay where they are
  const { nodes } = await agent.call('findCanvasNodes', {})
  await agent.call('duplicateCanvas', { target: 'second.json' })
  const { projectId } = await agent.call('getAppState')
  const address = `/api/imagine/workspace/files?path=second.json&project=${projectId}`
  // Asset folders may carry the old ids, so they are cut out before the search: `assets/ab/x.png`
  // becomes `x.png`.
  const second = String(await requestAsPage(app.page, 'GET', address)).replace(/assets\/[^/]+\//g, '')
  expect(JSON.parse(second).nodes).toHaveLength(nodes.length)
  expect(nodes.filter(({ id }: { id: string }) => second.includes(id))).toEqual([])

  const [history, ledger, session] = await app.page.evaluate(() =>
    Promise.all(
      ['history', 'ledger', 'session?fresh=1'].map(async name =>
        (await fetch(`/api/imagine/${name}`)).json(),
      ),
    ),
  )
  // Still one picture and two shots, so the restart ordered nothing twice.
  expect(history.items).toHaveLength(3)
  // The sum starts at 0, so the opening credits have to be an entry of the ledger too.
  const sum = ledger.items.reduce((total: number, { delta }: { delta: number }) => total + delta, 0)
  expect(session.session.user.points).toBeCloseTo(sum)
})
