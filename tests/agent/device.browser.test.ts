import { readFileSync, readlinkSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { ConversationListReply } from '#contracts/agent/conversation-requests'
import { expectAccessible } from '#tests/support/accessibility'
import { openTestDesk, type TestApp, type TestDesk } from '#tests/support/app'
import { call, chatHands } from '#tests/support/chat-hands'
import { leadTo } from '#tests/support/lead-to'

let desk: TestDesk
let app: TestApp
let chat: ReturnType<typeof chatHands>
let consent = 0

async function start() {
  const answers = { ask: async () => consent, pickFolder: async () => desk.downloads }
  app = await desk.start({ settings: { page: '/?lang=en' }, answers })
  chat = chatHands(app.page)
}

beforeAll(async () => {
  desk = await openTestDesk()
  await start()
  await app.signIn()
})
afterAll(() => desk?.[Symbol.asyncDispose]())

const shown = (text: string) => app.page.locator(`::-p-text(${text})`).wait()

const go = (search: string) => leadTo(app.page, `${search}&lang=en&${Date.now()}`)

async function openChat() {
  await go('?canvas')
  await app.page.waitForSelector('[data-canvas-ready]')
  await chat.open()
}

/** The tool steps of the newest conversation, and whether it still runs. */
async function conversation() {
  const { session }: ConversationListReply = await app.page.evaluate(async () =>
    (await fetch('/api/agent/list?includeLatest=1', { headers: { 'x-quorvex-workspace': '1' } })).json(),
  )
  const parts = session?.messages.flatMap(({ parts = [] }) => parts) ?? []
  return {
    file: session?.file,
    running: session?.running,
    steps: parts.flatMap(part => (part.type === 'tool' ? part.tool : [])),
  }
}

/** Sends these calls from the chat, and answers what became of each. */
async function converse(...calls: string[]) {
  const earlier = await conversation()
  /** What the newest conversation holds beyond that: all of it, if it is a new one. */
  async function added() {
    const { file, running, steps } = await conversation()
    return { running, steps: steps.slice(file === earlier.file ? earlier.steps.length : 0) }
  }
  await chat.send(...calls)
  await expect
    .poll(added, { timeout: 90_000 })
    .toMatchObject({ running: false, steps: { length: calls.length } })
  await chat.idle()
  return (await added()).steps.map(({ status, result }) => `${status} ${result}`)
}

/** What the agent has started and still runs. */
function agentPrograms() {
  const commands = desk.processes().map(pid => {
    try {
      return `${readlinkSync(`/proc/${pid}/exe`)} ${readFileSync(`/proc/${pid}/cmdline`, 'latin1')}`
    } catch {
      return '' // it has just ended
    }
  })
  return Object.entries({ browser: /--screen-info/, sleep: /^\S*sleep / }).flatMap(([name, sign]) =>
    commands.some(line => sign.test(line)) ? name : [],
  )
}

async function beginLongWork() {
  await chat.send(
    call('browser', { action: 'open' }),
    call('bash', { command: 'echo "at $((6 * 7))"; sleep 600' }),
    call('ls'),
  )
  await expect.poll(agentPrograms).toEqual(['browser', 'sleep'])
}

test('the web is open to the agent, the device only once the user has allowed it', async () => {
  await openChat()
  expect(await converse(call('webSearch', { query: 'lamps site:example.com' }), call('ls'))).toEqual([
    expect.stringMatching(/^success .*example\.com\/samples\/1/),
    expect.stringMatching(/^error /), // the model isn't even told of it
  ])

  await go('?')
  await chat.press('Settings')
  await chat.press('Device access')
  await chat.press('Allow access')
  await expect.poll(() => app.asked.length).toBe(1)
  await shown('Off until you allow it')
  consent = 1
  await chat.press('Allow access')
  await shown('Access allowed')
  await chat.press('Choose folder')
  await shown(desk.downloads)
  await expectAccessible(app.page, '.settings')
})

test('an old chat keeps its folder; a new one works in the chosen one, and carries files in and out', async () => {
  await openChat()
  expect(await converse(call('bash', { command: 'pwd' }))).toEqual([
    expect.stringContaining(join(desk.data, 'tmp/agent')),
  ])

  await chat.press('New chat')
  await expect.poll(chat.rows).toEqual([])
  const ffmpeg = (options: string) => call('bash', { command: `ffmpeg -v error ${options}` })
  const steps = await converse(
    ffmpeg('-f lavfi -i testsrc=d=1:s=64x64 clip.mp4'),
    call('importLocalFile', { source: 'clip.mp4' }),
    call('exportWorkspaceFile', { path: '$2.path', destination: 'out/clip.mp4' }),
    ffmpeg('-i out/clip.mp4 -frames:v 1 still.png'),
    call('importLocalFile', { source: '~/Downloads/still.png' }),
    call('importCanvasAssets', { paths: ['$5.path'], position: { x: 0, y: 0 } }),
    call('write', { path: 'note.txt', content: 'a red fox' }),
    call('edit', { path: 'note.txt', edits: [{ oldText: 'red', newText: 'white' }] }),
    call('grep', { pattern: 'white' }),
  )
  expect(steps.filter(step => !step.startsWith('success'))).toEqual([])
  expect(steps.at(-1)).toContain(`${desk.downloads}/note.txt:1: a white fox`)
  await app.page.waitForSelector('.vue-flow__node img')
})

test('what runs on the device ends with a stop, a revoke and the app', async () => {
  await beginLongWork()
  await app.page.locator('.tool-target::-p-text(sleep 600)').click()
  await shown('at 42')
  await app.page.locator('[data-action=stop]:not([aria-disabled])').click()
  await expect.poll(agentPrograms).toEqual(['browser'])
  await chat.idle()

  await beginLongWork()
  await app.page.evaluate(() => window.quorDesktop!.disableComputer())
  await expect.poll(agentPrograms).toEqual([])
  await chat.idle()
  expect((await conversation()).steps.at(-1)?.result).toMatch(/设备访问|device access/i)

  await app.page.evaluate(() => window.quorDesktop!.enableComputer())
  await beginLongWork()
  expect(await app.quit()).toBe(0)
  await expect.poll(agentPrograms).toEqual([])
})

test('the grant outlasts a restart; a browser outlasts neither its chat nor its account', async () => {
  await start()
  await openChat()
  await converse(call('browser', { action: 'open' }), call('browser', { action: 'screenshot' }))
  expect(agentPrograms()).toEqual(['browser'])
  await app.page.evaluate(
    body =>
      fetch('/api/agent/delete', {
        method: 'DELETE',
        body,
        headers: { 'x-quorvex-workspace': '1', 'content-type': 'application/json' },
      }),
    JSON.stringify({ sessionFile: (await conversation()).file }),
  )
  await expect.poll(agentPrograms).toEqual([])

  await openChat()
  await beginLongWork()
  await app.signIn('bob@example.test')
  await expect.poll(agentPrograms).toEqual([])
  expect(await app.page.evaluate(() => window.quorDesktop!.computerStatus())).toMatchObject({
    enabled: false,
  })
})
