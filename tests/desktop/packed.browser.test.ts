/*
 * Stages the app as a package in a temporary folder and runs it from there, to show that nothing
 * in it depends on the source tree. The first test starts it through the desk and uses its page,
 * its interface and an agent's file search. The second runs a small script inside the same folder.
 * Both need the staging in the setup to be finished.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { ConversationView } from '#contracts/agent/conversation-view'
import { translateModules } from '#scripts/modules'
import { stageApp } from '#scripts/stage'
import { openTestDesk, type TestDesk } from '#tests/support/app'
import { builtPage } from '#tools/setup/page-build'

const packed = mkdtempSync(join(tmpdir(), 'quorvex-packed-'))
let desk: TestDesk
beforeAll(async () => {
  desk = await openTestDesk()
  stageApp(process.cwd(), { folder: packed, page: builtPage() })
  // The test's own app process has to be in the package folder as well, translated like the app's
  // modules.
  translateModules(process.cwd(), ['tests/support/app-process.ts'], packed)
}, 300_000) // it installs packages
afterAll(async () => {
  // The desk is missing when the setup failed early; the folder is removed all the same.
  await desk?.[Symbol.asyncDispose]()
  rmSync(packed, { recursive: true, force: true })
})

test('the app as a package holds it runs without its sources: its page, its texts, its threads', async () => {
  const { page, signIn } = await desk.start({
    packed,
    settings: { page: '/?canvas&lang=en' },
    answers: { ask: async () => 1 },
  })
  await page.waitForSelector('[data-canvas-ready]')
  /** A stream is only opened, and stays so. */
  const ask = <Reply>(address: string, body?: object): Promise<Reply> =>
    page.evaluate(
      async (address, body) => {
        // The body arrives here already as a string. An empty object becomes '{}', which is truthy
        // and makes a POST, while a missing body stays undefined and makes a GET.
        const headers = { 'content-type': 'application/json', 'x-quorvex-workspace': '1' }
        const reply = await fetch(`/api/${address}`, { method: body ? 'POST' : 'GET', body, headers })
        // Reading a stream that stays open as JSON would never end. The reply is kept on the
        // window instead, and the caller gets undefined.
        return address.startsWith('agent/observe') ? void Object.assign(window, { reply }) : reply.json()
      },
      address,
      JSON.stringify(body),
    )
  // The wrong code is sent on purpose: the reply must be a readable English sentence, which shows
  // that the package brings its texts along.
  const wrong = await ask('imagine/email/verify-code', { email: 'ann@example.test', code: '000000' })
  expect(wrong).toEqual({ error: 'The code is wrong or has expired' })
  await signIn()

  writeFileSync(join(desk.downloads, 'note.txt'), 'a white fox')
  await page.evaluate(() => window.quorDesktop!.enableComputer())
  const { file: sessionFile } = (await ask<{ data: ConversationView }>('agent/create', {})).data
  const observerId = crypto.randomUUID()
  // The observer is there before the message is sent, and the message below carries the same
  // observer id.
  await ask(`agent/observe?${new URLSearchParams({ sessionFile, observerId })}`)
  const prompt = `!call grep ${JSON.stringify({ pattern: 'fox', path: desk.downloads })}`
  const message = { inputId: crypto.randomUUID(), prompt, modelId: 'deepseek-flash' }
  await ask('agent/submit', { sessionFile, observerId, ...message })
  // Fetches the conversation anew at each poll, as the answer may come well after the message was
  // accepted.
  const said = async () =>
    JSON.stringify(
      (await ask<{ data: ConversationView }>(`agent/get?sessionFile=${sessionFile}`)).data.messages,
    )
  await expect.poll(said).toContain('note.txt:1: a white fox')
})

test.each(['darwin', 'win32'])('in Electron on %s, its window finds the first script of its page', system => {
  // The system's name is pasted into the source of the script, and the script prints the one path
  // it finds.
  const script = `
    import { PRELOADS } from '#host/electron-preloads'
    import { pageBridge } from '#host/bridge/page-bridge'
    import { findPreloadFile } from '#shell/electron/preload-files'
    console.log(findPreloadFile(PRELOADS, pageBridge({ platform: '${system}', systemTitleBar: false })))`
  // Imports in an evaluated script are resolved from the working directory, so the '#' names go
  // through the package.json of the package and not that of the sources.
  const found = execFileSync(process.execPath, ['--input-type=module', '-e', script], { cwd: packed })
  // The pattern allows one line only, a path relative to the package with forward slashes, on both
  // systems.
  expect(String(found)).toMatch(/^dist\/preload\/\w+\.js\n$/)
})
