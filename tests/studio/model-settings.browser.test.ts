import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { expectAccessible } from '#tests/support/accessibility'
import { openTestDesk, type TestApp, type TestDesk } from '#tests/support/app'
import { chatHands } from '#tests/support/chat-hands'
import { control } from '#tests/support/control'
import { leadTo } from '#tests/support/lead-to'
import {
  signInSettings,
  type SignInVendors,
  startSignInVendors,
  TOKEN_MARK,
} from '#tests/support/sign-in-vendors'
import { startTextVendor } from '#tests/support/text-vendor'

/**
 * Typed into the form a single time. It must never turn up in the page again, yet still be sent as
 * the bearer token after a restart.
 */
const KEY = 'sk-typed-once'

/**
 * The helpers below read `app` at the moment they are called, so they go on working when `start`
 * puts a new one in its place.
 */
let desk: TestDesk
let app: TestApp
let vendor: Awaited<ReturnType<typeof startTextVendor>>
let vendors: SignInVendors

async function start() {
  app = await desk.start({ settings: { page: '/?lang=en', signIn: signInSettings }, vendors: vendors.origin })
}

beforeAll(async () => {
  ;[desk, vendor, vendors] = await Promise.all([openTestDesk(), startTextVendor(), startSignInVendors()])
  // Signing in happens only here. The later restarts call `start` alone and rely on what the desk
  // has kept.
  await start()
  await app.signIn()
})
afterAll(() => Promise.all([desk[Symbol.asyncDispose](), vendor.stop(), vendors.stop()]))

/**
 * `JSON.stringify` puts the text in quotes, so spaces and punctuation in it can't upset the
 * selector. `trim` drops the leading blank that an empty `within` would leave.
 */
const shown = (text: string, within = '') =>
  app.page.locator(`${within} ::-p-text(${JSON.stringify(text)})`.trim()).wait()
const click = (selector: string) => app.page.locator(selector).click()
/** By the keyboard: a toast may lie over a button. */
async function press(name: string, within = '', role = 'button') {
  // The filter makes the wait last until the button is enabled, as a key press on a disabled one
  // would do nothing.
  const found = control(app.page, name, role, within)
  await (await found.filter(button => !(button as HTMLButtonElement).disabled).waitHandle()).press('Enter')
}
const fill = (selector: string, text: string) => app.page.locator(selector).fill(text)
const gone = (selector: string) => app.page.waitForSelector(selector, { hidden: true })
const texts = (selector: string) => chatHands(app.page).texts(selector)

/**
 * Opens the settings only if they are closed, so it serves both to enter them and to move between
 * sections.
 */
async function openSection(name: string) {
  if (!(await app.page.$('.settings'))) await press('Settings')
  await press(name, '.settings nav')
}

/**
 * A whole streamed answer in one chunk, already marked as finished and followed by the closing
 * `[DONE]`.
 */
const reply = (content: string) =>
  new Response(
    `data: ${JSON.stringify({ choices: [{ index: 0, delta: { content }, finish_reason: 'stop' }] })}\n\ndata: [DONE]\n\n`,
    {
      headers: { 'content-type': 'text/event-stream' },
    },
  )

test('a provider is set up from a preset, tried, made the default and edited', async () => {
  await openSection('Text models')
  await press('Add provider')
  await fill('.provider-picker input', 'groq')
  await click('[data-preset]')
  // The key is still missing, so this save must be refused.
  await press('Save')
  await shown('Enter an API key', '.el-message')
  await fill('[name=label]', 'My Gateway')
  await fill('[name=apiUrl]', vendor.origin)
  await fill('[name=apiKey]', KEY)
  // Runs for 2 and 1, taking out two model entries, so that later only the models picked from the
  // vendor's list are counted.
  for (let left = 2; left; left--) await press('Remove')

  // Each answer must lead to its own message: a refused key, a body that isn't JSON, and a
  // redirect to another host.
  const mishaps = [
    [Response.json({}, { status: 401 }), 'sign in again'],
    [new Response('<html>'), 'JSON'],
    [Response.redirect('https://elsewhere.test'), 'text model settings'],
  ] as const
  for (const [answer, words] of mishaps) {
    vendor.reply = () => answer
    await press('Load model list')
    await shown(words, '.el-message--error')
  }
  vendor.reply = () => Response.json({ data: ['one', 'two', 'three'].map(id => ({ id })) })
  await press('Load model list')
  for (const id of ['one', 'three'])
    await (await app.page.waitForSelector(`.fetched-models label:has([title=${id}]) input`))!.press('Space')
  // Ends the scripted answers, so the connection test meets the vendor's usual behaviour.
  vendor.reply = null
  await press('Test connection', '.provider-editor')
  await shown('Connected')
  await expectAccessible(app.page, '.provider-editor')
  await press('Save')
  // Two of the three listed models were ticked. The id `my-gateway` follows the label given at
  // creation and stays the same when the label is changed below.
  await shown('2 models', '[data-provider=my-gateway]')
  await gone('.provider-editor')

  await click('.default-model .el-select')
  await app.page.keyboard.type('three')
  await click('.default-model__option ::-p-text(three)')
  await shown('Default', '[data-provider=my-gateway]')
  await expectAccessible(app.page, '.settings')

  await press('Edit', '[data-provider]')
  // A new address without the key being typed again is refused, and the unsaved change then makes
  // Escape ask before closing.
  await fill('[name=apiUrl]', 'https://other.test')
  await press('Save')
  await shown('API address', '.el-message--error')
  await app.page.focus('[name=label]')
  await app.page.keyboard.press('Escape')
  await press('Discard', '.fx-confirm')
  await gone('.provider-editor')
  // After the editor closes, the focus must be back on a button in the provider's row, so that
  // keyboard users don't lose their place.
  expect(await app.page.$('[data-provider] button:focus')).not.toBeNull()
  await press('Edit', '[data-provider]')
  await fill('[name=label]', 'Renamed')
  await fill('.provider-editor [name=model]', 'four')
  // by the mouse: nothing may move from under it
  await app.page.locator('.provider-editor .el-button--primary').click({ delay: 100 })
  await shown('Renamed', '.default-model')
  // `four` joins `one` and `three`, which makes three.
  await shown('3 models', '[data-provider=my-gateway]')
  expect(await app.page.content()).not.toContain(KEY)
})

test('instructions outlive a visit elsewhere and a conflict, and reach the agent with the memory', async () => {
  const file = join(desk.data, 'instructions.md')
  const [global, project, memory] = ['global', 'agents', 'memory'].map(name => `[data-document=${name}]`)
  await openSection('Instructions and memory')
  // `:enabled` makes the fill wait until the field can be edited.
  await fill(`${global} textarea:enabled`, 'Always in ochre')
  await openSection('Images and videos')
  await shown('credits/image', '[data-model=gpt-image-2]')
  await expectAccessible(app.page, '.settings')
  await openSection('Instructions and memory')
  // Changes the file behind the app's back. The save that follows must report the conflict and
  // leave the typed text in the field, although the section was left and entered again in between.
  writeFileSync(file, 'By hand')
  await press('Save', global)
  await shown('another window', '.el-message--error')
  const typed = () => app.page.$eval(`${global} textarea`, field => (field as HTMLTextAreaElement).value)
  expect(await typed()).toBe('Always in ochre')
  await press('Reload', global)
  await press('Discard and reload')
  await expect.poll(typed).toBe('By hand')
  // After the reload the app knows the file's present content, so this save is accepted.
  await fill(`${global} textarea:enabled`, 'Always in teal')
  await press('Save', global)
  await expect.poll(() => readFileSync(file, 'utf8')).toBe('Always in teal')
  await fill(`${project} textarea:enabled`, 'A film of foxes')
  await app.page.keyboard.press('Escape')
  await press('Keep editing', '.fx-confirm')
  await press('Save', project)

  await press('View', memory)
  await shown('Nothing remembered yet')
  await press('Edit memory')
  // Written as Markdown, and expected below as a real `h1` element.
  await fill('.pg-dialog textarea', '# Likes lanterns')
  await press('Save memory')
  await shown('Likes lanterns', '.pg-dialog h1')
  await press('Close', '.pg-dialog')
  await expectAccessible(app.page, '.settings')

  // `void` keeps the call from waiting for a promise of a page that is about to vanish. The exit
  // is awaited before the next start, so that two apps don't use the same data at once.
  await app.page.evaluate(() => void window.quorDesktop!.close())
  await app.exited
  await start()
  await shown('credits')
  await app.page.evaluate(() => void dispatchEvent(new CustomEvent('quor-open-canvas')))
  await app.page.waitForSelector('[data-canvas-ready=true]')
  await gone('.canvas-opening')
  const chat = chatHands(app.page)
  await chat.open()
  async function askAgent(answer: string) {
    vendor.reply = () => reply(answer)
    await chat.send('Hello')
    await shown(answer, '.transcript-row')
    await chat.idle()
    // Takes the latest request that carries tools, as that is the agent's own. Its headers and
    // model show that the key and the default `three` outlived the restart.
    const { headers, body } = vendor.requests.findLast(request => request.body.tools)!
    expect([headers.authorization, body.model]).toEqual([`Bearer ${KEY}`, 'three'])
    return JSON.stringify(body)
  }
  // `[^]*` matches any characters, line breaks included, so the pattern also fixes the order:
  // global instructions, then the project's, then the memory.
  expect(await askAgent('First answer')).toMatch(/Always in teal[^]*A film of foxes[^]*Likes lanterns/)

  const showSettings = (panel: string) =>
    app.page.evaluate(detail => void dispatchEvent(new CustomEvent('quor-desktop-settings', { detail })), {
      panel,
    })
  // Switching memory off leaves it stored but keeps it out of the next request.
  await showSettings('personalization')
  await (await app.page.waitForSelector('[aria-label="Use memory"]'))!.press('Space')
  await press('Close settings')
  expect(await askAgent('Second answer')).not.toContain('Likes lanterns')

  await showSettings('personalization')
  await press('Delete', memory)
  await press('Delete', '.fx-confirm')
  await shown('Memory deleted')
  await openSection('Text models')
  // With the only provider gone, the default model gives way to a status note.
  await press('Delete', '[data-provider]')
  await press('Delete', '.fx-confirm')
  await app.page.waitForSelector('.default-model [role=status]')
})

test('a user signs in at vendors, makes providers of the accounts and looks after them', async () => {
  /** The next page that the app opens in the browser. */
  async function opened(open: () => Promise<unknown>) {
    // Cleared first, so that the single entry expected afterwards can only come from `open`.
    app.asked.length = 0
    await open()
    await expect.poll(() => app.asked).toHaveLength(1)
    return String(app.asked[0]!.args[0])
  }
  const claude = '[data-vendor=anthropic]'
  await openSection('Text models')
  await (await app.page.waitForSelector(`${claude} > button`))!.press('Enter')
  const left = await opened(() => press('Sign in', claude))
  // The app waits for the vendor's answer at this local address. Using the number instead of
  // `localhost` rules out the name resolving to IPv6.
  const back = new URL(left).searchParams.get('redirect_uri')!.replace('localhost', '127.0.0.1')
  await shown('One more step')
  await leadTo(app.page, '?lang=en')
  // `fetch` rejects only when no connection is made, so any reply at all, even an error status,
  // counts as open. Leaving the page in the middle of a sign-in must shut the listener down.
  await expect
    .poll(() =>
      fetch(back).then(
        () => 'open',
        () => 'closed',
      ),
    )
    .toBe('closed')

  await openSection('Text models')
  const page = await opened(() => press('Sign in with a code'))
  await shown('ABCD-1234')
  // Plays the user's part at the vendor's page; the app then goes on to the provider editor by
  // itself.
  await vendors.browse(page)
  await press('Test connection', '.provider-editor')
  await shown('Connected')
  await press('Save')
  await shown('Used by OpenAI', '.account-line')
  await gone('.provider-editor')
  await press('More actions', '.account-line')
  // An account that a provider uses can't be removed, so this menu entry is disabled and gives the
  // reason.
  await app.page.waitForSelector('[role=menuitem]:disabled ::-p-text(In use by a provider)')
  await press('Refresh usage', '', 'menuitem')
  await expect.poll(() => texts('.account-line__gauge')).toEqual(['5 hours · 15% left', '1 week · 80% left'])
  await press('More actions', '.account-line')
  await press('Rename', '', 'menuitem')
  await fill('.rename-dialog input', ' Work ')
  await press('Save')
  await shown('Work', '.account-line')

  await (await app.page.waitForSelector(`${claude} > button:enabled`))!.press('Enter')
  // Read from the inside out: the sign-in opens a page, approving it there yields a code, and only
  // then is the code typed in.
  await fill('.oauth-challenge input', (await vendors.approve(await opened(() => press('Sign in', claude))))!)
  await press('Continue')
  await app.page.waitForSelector('.provider-editor .model-entries')
  expect((await app.page.content()) + app.log()).not.toContain(TOKEN_MARK)
  // The app is killed with the provider still unsaved. The account itself must already be on disk,
  // since it is used below without another sign-in.
  app.kill('main')
  await desk.endApps()

  await start()
  await openSection('Text models')
  await (await app.page.waitForSelector(`${claude} > button`))!.press('Enter')
  await press('Use for a provider', claude)
  await press('Save')
  await press('Test connection', '[data-provider=anthropic-oauth]')
  await shown('Connected')
})
