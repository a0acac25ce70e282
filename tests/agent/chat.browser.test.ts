/*
 * Drives the chat panel in a single browser page, against the desk that openCanvasDesk starts, and
 * checks both what the page draws and what the server has stored. The tests share that page, its
 * sign-in and the chats left by earlier ones; one test opens a chat by the title that the first
 * test gave it, so their order matters. Each begins by opening the page anew or showing its own
 * canvas, and most then start an empty chat. Messages carry small scripts such as "!say one",
 * whose answers are known beforehand, so rows can be compared word for word. Faults are made by
 * replacing the page's fetch, which lasts until the next load.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ElementHandle } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { ConversationListReply } from '#contracts/agent/conversation-requests'
import { makeMedia } from '#media-core/testing/media'
import { expectAccessible } from '#tests/support/accessibility'
import { openCanvasDesk, text } from '#tests/support/canvas-desk'
import { call, chatHands } from '#tests/support/chat-hands'

let hands: Awaited<ReturnType<typeof openCanvasDesk>>
let chat: ReturnType<typeof chatHands>
let page: typeof hands.page
/**
 * Grows with the address of each request of the page, so a test that wants to judge only its own
 * requests has to empty it first.
 */
const requested: string[] = []

beforeAll(async () => {
  hands = await openCanvasDesk('?canvas&lang=en', { watchesRequests: true })
  page = hands.page
  chat = chatHands(page)
  page.on('request', request => void requested.push(request.url()))
  await hands.signIn()
  await page.evaluate(() => {
    localStorage.clear() // of the visitor who hadn't signed in
    localStorage['quorvex.page-memory'] = Date.now() // or the main process's copy brings it back
  })
  await hands.open()
})
// The question mark matters when openCanvasDesk has thrown: hands is then still undefined, and the
// first error should be the one that is reported.
afterAll(() => hands?.desk[Symbol.asyncDispose]())

const LIST = '.message-list__scroll'
/**
 * Counts from 0 over questions and replies alike: in a new chat row(0) is the first message and
 * row(1) its reply.
 */
const row = (index: number) => `[data-index="${index}"] .transcript-row`
const lastRow = async () => (await chat.rows()).at(-1)
const title = async () => (await chat.texts('.conversationTitle'))[0]
const toasts = () => chat.texts('.el-message')
/**
 * A DOMRect keeps its numbers in getters of its prototype, which are lost on the way out of the
 * browser; toJSON makes a plain object that arrives whole.
 */
const box = (selector: string) =>
  page.$eval(selector, each => each.getBoundingClientRect().toJSON() as DOMRect)

/**
 * Asks the server instead of reading the rows, so it shows what was really stored. Without a
 * session it throws, which expect.poll takes as a reason to try again.
 */
const storedMessages = async () => {
  const reply: ConversationListReply = await page.evaluate(async () =>
    (await fetch('/api/agent/list?includeLatest=1')).json(),
  )
  return reply.session!.messages
}

const storedNames = () =>
  page.evaluate(async () => {
    const { data }: ConversationListReply = await (await fetch('/api/agent/list')).json()
    return data.map(({ name }) => name)
  })

/** Each test begins at a known place, also when it is tried again. */
async function startOver(canvas?: string) {
  // A test below shrinks the window to 900 by 600, and others count on places within 1280 by 800,
  // so the size is set before the page is opened.
  await page.setViewport({ width: 1280, height: 800 })
  await hands.open('default', canvas)
}

async function newChat() {
  await chat.press('New chat')
  await page.waitForSelector('.agentEmptyState')
}

/**
 * The search looks for name, while the title is compared with shown. The two differ for a chat
 * whose first message was not sent: it is found by its words but is titled "New chat".
 */
async function openFromHistory(name: string, shown = name) {
  await page.locator('.conversationHistoryTrigger').click()
  await page.locator('.conversation-history input').fill(name)
  await page.locator('.conversation-history__open:enabled').click()
  await expect.poll(title).toContain(shown)
}

/**
 * The selector passes over a conversation that is inert, so the files go to the one in use.
 */
async function attach(...files: string[]) {
  const input = await page.$('.agentConversation:not([inert]) .messageInput [type=file]')
  await (input as ElementHandle<HTMLInputElement>).uploadFile(...files)
}

test('a wish on the empty canvas leads to steps, a file on the canvas, and a reply that runs nothing', async () => {
  // A random name lets a second try create its canvas without meeting the file of the first.
  const canvas = `${crypto.randomUUID()}.json`
  const empty = { quorvexCanvas: true, nodes: [], edges: [], viewport: { x: 0, y: 0, zoom: 1 } }
  await hands.ask('PUT', `files?exclusive=1&path=${canvas}`, empty)
  // Emptied before the page loads: the two scripts looked for below must not have been requested
  // until the chat is really needed.
  requested.length = 0
  await startOver(canvas)
  const loaded = () =>
    ['floating-agent', 'message-markdown'].map(name => requested.some(url => url.includes(`/${name}-`)))
  expect(loaded()).toEqual([false, false])
  await page.waitForSelector('.request-box input')
  // The line break is typed as the Enter key, which hands the wish over to the chat.
  await page.type('.request-box input', 'A fox film\n')
  await page.waitForSelector('.richInput:focus')
  await page.waitForSelector('.model-chooser .model-logo')
  expect(await chat.input()).toBe('A fox film')
  await expect.poll(loaded).toEqual([true, true])
  await expectAccessible(page, '#agentPanel')

  // The comma expression writes the file and then gives its path, so each call can stand directly
  // in the list of files.
  const file = (name: string, content: string) => (
    writeFileSync(join(hands.desk.home, name), content),
    join(hands.desk.home, name)
  )
  // One file of three is taken. The film passes despite its capital extension and is stored with a
  // small one, the PDF is refused for its type and the PNG for having no bytes.
  await attach(
    makeMedia(join(hands.desk.home, 'Take.MP4'), 'testsrc2=s=320x180:d=1'),
    file('a.pdf', '%PDF'),
    file('a.png', ''),
  )
  await expect
    .poll(toasts)
    .toEqual([expect.stringContaining('Only images'), expect.stringContaining("can't be empty")])
  // Two clicks must send one message: a second one would add rows to the exact list of two that is
  // expected next.
  await page.click('[data-action=send]', { count: 2 })
  await expect.poll(chat.rows).toEqual(['A fox film', expect.stringContaining('sample model')])
  await chat.idle()
  /** With Shift, up to behind the end of the last line. What loads above may still move it. */
  async function markReply() {
    const words = await box(`${row(1)} .messageMarkdown p`)
    await page.mouse.click(words.left + 1, words.top + 9)
    await page.keyboard.down('Shift')
    await page.mouse.click(words.right - 2, words.bottom - 9)
    await page.keyboard.up('Shift')
    return page.evaluate(() => String(getSelection()))
  }
  await expect.poll(markReply).toContain('sample model')
  const film = (await storedMessages())[0]!.attachments![0]!.path
  expect(film).toMatch(/^assets\/chat\/[\da-f-]{36}\.mp4$/)

  const still = `assets/still-${Date.now()}.png`
  // Each pair becomes a step, for example ['frames', 1] becomes { method: 'frames', args: [1] }.
  // Together they take a single picture out of the film that was just uploaded.
  const steps = [
    ['input', film],
    ['frames', 1],
    ['output', still],
  ].map(([method, value]) => ({ method, args: [value] }))
  // Each entry is a block of its own, parted by blank lines: very deep quoting, then a table, a
  // task, a formula and pictures that do and don't exist, then HTML, links and diagrams that would
  // load something or set ran if the page let them.
  const reply = [
    '>'.repeat(1500),
    '| Shot |\n|---|\n| Wide |',
    '- [ ] Music',
    '$$\na^2\n$$',
    `![still](${still}) in \`${still}\`, ![gone](assets/gone.png)`,
    'List<T> <img src=//foreign.test/a onerror="ran=1"> [link](javascript:ran=1)',
    '```html\n<script>parent.ran=1</script><img src=//foreign.test/b>\n```',
    '![near](http://localhost:9/near.png)',
    '```mermaid\ngraph LR\nA@{ img: "//foreign.test/d" } --> Film\n```',
    '```mermaid\n%%{init: {"htmlLabels": true}}%%\ngraph LR\nA["<img src=//foreign.test/c>"] --> Film\n```',
  ].join('\n\n')
  // Line breaks within the reply are written as a backslash and an n, so that the whole reply
  // remains one line of the script. The two reading calls are expected to be drawn together as
  // "Read 2 items".
  await chat.send(
    '!think Hm',
    call('getCanvas'),
    call('listWorkspaceFiles'),
    call('ffmpeg', { steps }),
    `!say ${reply.replaceAll('\n', '\\n')}`,
  )
  await chat.idle()
  await expect
    .poll(() => chat.texts('.step-line'))
    .toEqual(['Thought it through', 'Read 2 items', 'Process media'])
  // Rows 0 and 1 hold the first exchange and row 2 this script, so the reply is row 3.
  for (const part of [
    'td',
    '[aria-label=Music]',
    '.katex',
    '[data-stream-markdown=mermaid] svg',
    'code[role=link]',
  ])
    await page.waitForSelector(`${row(3)} ${part}`)
  // The film is 320 pixels wide and so is a frame of it. The width is known only once the picture
  // has been loaded and decoded, so this proves more than an element being there.
  await page.waitForFunction(
    () => document.querySelector<HTMLImageElement>('[data-stream-markdown=image]')?.naturalWidth === 320,
  )
  await expect.poll(lastRow).toContain("[The image couldn't be loaded]")
  // A picture at another address is offered as a link with its alternative text as the name, and
  // the check below makes sure that it wasn't fetched.
  await page.waitForSelector(`${row(3)} ::-p-aria([role="link"][name="near"])`)
  expect(await lastRow()).toContain('List<T> <img src=//foreign.test/a')
  // Clicked before the check, so that a link which ran its script would already have set ran to 1.
  await page.$eval('.messageMarkdown__link', link => (link as HTMLElement).click())
  expect([
    await page.evaluate('window.ran'),
    await page.$('iframe'),
    requested.filter(url => /foreign|^http:..localhost/.test(url)),
  ]).toEqual([undefined, null, []])

  await page.locator('.turnFiles [title], .turnFiles [data-tip]').click()
  await expect
    .poll(() => hands.asked.at(-1))
    .toMatchObject({ name: 'revealPath', args: [expect.stringContaining('still')] })
  await page.click('.turnFiles > :last-child', { button: 'right' })
  await chat.press('Add to canvas', 'menuitem')
  await page.waitForSelector('.vue-flow__node img')

  await startOver()
  await chat.open()
  // also from the first texts that a page draws
  const enlarge = await page.waitForSelector('[data-stream-markdown=code-block] button[aria-label=Maximize]')
  // Calls click on the element itself, which needs neither a pointer over the code block nor the
  // button to be in view.
  await enlarge!.evaluate(button => (button as HTMLElement).click())
  await page.waitForSelector('[data-stream-markdown=modal]:focus')
  // The list may be scrolled far down, so the place is measured: the enlarged block has to begin
  // near the top of the window, not somewhere inside the reply.
  expect((await box('[data-stream-markdown=modal]')).top).toBeLessThan(100)
  await chat.keys('Escape')
  await page.waitForSelector('[data-stream-markdown=modal]', { hidden: true })
})

// The first script keeps the agent busy until Stop is pressed, so what is sent meanwhile has to
// wait. Its "never" would only be said if the turn ran to its end.
test('while the agent works, messages queue, come back, pause and go on; then history is edited and forked', async () => {
  await startOver()
  await chat.open()
  await newChat()
  await chat.send('!slow 600', '!say never')
  await page.waitForSelector('.transcript-row:not([aria-busy=true])')
  for (const word of ['one', 'two']) await chat.send(`!say ${word}`)
  await expect.poll(chat.waiting).toEqual(['!say one', '!say two'])
  await chat.choose('.pending-panel li:last-child', 'Move back to the message box')
  await expect.poll(chat.input).toBe('!say two')
  await page.waitForSelector('.richInput:focus')
  // This shortcut puts the message into the transcript at once, but marked as busy. The server
  // still counts two pending inputs, this one and "!say one", and after Stop both are back in the
  // waiting list as paused.
  await chat.keys('Control', 'Shift', 'Enter')
  await expect.poll(() => chat.texts('.transcript-row[aria-busy=true]')).toEqual(['!say two'])
  await expect
    .poll(() =>
      page.evaluate(
        async () =>
          (await (await fetch('/api/agent/list?includeLatest=1')).json()).session.pendingInputs.length,
      ),
    )
    .toBe(2)

  await chat.press('Stop')
  await expect.poll(chat.waiting).toEqual(['!say one Paused', '!say two Paused'])
  await chat.choose('.pending-panel li:last-child', 'Remove')
  await chat.press('Continue')
  await expect.poll(lastRow).toBe('one')
  await chat.idle()
  expect(await chat.waiting()).toEqual([])

  await chat.write('set aside')
  // The last row is the reply "one", so the row before it is its question: with four rows the
  // index is 2. The selector goes by index and therefore also fits the copied chat further down.
  const edited = row((await chat.rows()).length - 2)
  await page.locator(`${edited} [aria-label="Edit message"]`).click()
  await expect.poll(chat.input).toBe('!say one')
  // Editing has put "!say one" into the input, so this adds to it and sends "!say one more". The
  // new exchange replaces the old one, and the draft that had to make way comes back.
  await chat.send(' more')
  await expect.poll(async () => (await chat.rows()).slice(-2)).toEqual(['!say one more', 'one more'])
  expect([await chat.input(), (await chat.rows()).includes('one')]).toEqual(['set aside', false])

  await chat.idle()
  const whole = await chat.rows()
  // The copy starts with an empty input, as the draft belongs to the chat it was written in.
  // Deleting the question there takes its reply along, hence the two rows fewer than in whole.
  await chat.choose('.transcript-row.is-last', 'Start a new chat from here')
  await expect.poll(chat.input).toBe('')
  await chat.choose(edited, 'Delete message')
  await expect.poll(chat.rows).toEqual(whole.slice(0, -2))

  await newChat()
  // The message for the child carries a script of its own, so the child answers "found" while the
  // parent says "sent".
  await chat.send(call('subagent', { action: 'spawn', name: 'Scout', message: '\n!say found' }), '!say sent')
  await page.locator('.child-tasks [data-status=completed]').click()
  await expect.poll(lastRow).toBe('found')
  await chat.press('Back to the chat')
  await expect.poll(lastRow).toContain('Scout Done')
})

test('a question keeps what was typed, calls from the closed window, and can be answered after its end', async () => {
  // Options stay undefined for the types that have none, and JSON then leaves the key out. Since
  // each field is required, the form can't be submitted half filled.
  const field = (id: string, type: string, options?: string[]) => ({
    id,
    label: id,
    type,
    options,
    required: true,
  })
  const fields = [
    field('Name', 'input'),
    field('Moods', 'checkbox', ['calm', 'warm']),
    field('Shots', 'inputNumber'),
    field('Sound', 'switch'),
  ]
  await startOver()
  await chat.open()
  await newChat()
  await chat.send('Form', call('askUser', { title: 'Film', question: 'Details?', fields }), '!say thanks')
  await page.locator('.question-field [aria-label=Name]').fill('Winter')
  await page.locator('.question-field .el-checkbox:last-child').click()
  // Only two of the four fields are filled when the chat is left. The draft is compared right
  // after coming back, and the two answers in the row that the submitted form leaves.
  await chat.write('half a thought')
  await openFromHistory('A fox film')
  await openFromHistory('Form')
  expect(await chat.input()).toBe('half a thought')
  await chat.press('Close chat')
  await chat.press('Waiting for your answer')
  // Still disabled because Shots is empty. One press of its button makes it 1, while the untouched
  // switch counts as an answer and is reported as "No".
  await page.waitForSelector('.questionCard [type=submit]:disabled')
  await expectAccessible(page, '#agentPanel')
  await page.locator('.is-inputNumber button:last-of-type').click()
  await chat.press('Submit answer')
  await expect.poll(lastRow).toBe('Film Answered Details? Name: Winter Moods: warm Shots: 1 Sound: No thanks')
  await page.waitForSelector('.questionCard:focus')

  const style = call('askUser', { title: 'Style', question: 'Which?', options: ['Photo', 'Ink'] })
  await newChat()
  await chat.send(style)
  await page.waitForSelector('.questionCard [value=Ink]')
  // An ordinary message sent while a question waits is taken as its answer, even though "Oil" is
  // none of the options.
  await chat.send('Oil')
  await expect.poll(chat.rows).toContainEqual(expect.stringContaining('Style Answered Which? Oil'))
  await chat.idle()

  // A blank title makes the question fail as a step, and the scripted failure after it must show
  // up as exactly one alert.
  await chat.send(call('askUser', { title: ' ', question: 'Which?' }), '!fail 500')
  await expect.poll(lastRow).toBe('Ask a question Failed')
  await expect.poll(() => chat.texts('#agentPanel [role=alert]')).toHaveLength(1)

  // The slow step leaves time to close the window before the question arrives, so that the button
  // outside has to call.
  await chat.send('!slow 1', style)
  await chat.press('Close chat')
  await chat.press('Waiting for your answer')
  await page.locator('.questionCard [value=Ink]').click()
  // Stop ends the turn that asked, so the choice can no longer be handed to it. It is sent as a
  // message instead, one that names the question.
  await chat.press('Stop')
  await chat.press('Send answer')
  await expect.poll(chat.rows).toContain('My answer to “Style”: Ink')
  await chat.idle()

  await newChat()
  await chat.send('!slow 2', style)
  await page.waitForSelector('[data-action=stop]')
  // Leaves before the question has come up, so it arrives in a chat that isn't shown. The mark on
  // the history button and the bold entry in the list lead back to it.
  await newChat()
  await page.waitForSelector('.conversationHistoryTrigger.is-waiting')
  await page.locator('.conversationHistoryTrigger').click()
  await page.locator('.conversation-history__open:has(strong)').click()
  await page.locator('.questionCard [value=Ink]').click()
  await newChat()
  // The choice was made but not submitted. After the page has been opened anew it must still be
  // checked, or the submit below would have nothing to send.
  await startOver()
  await chat.press('Waiting for your answer')
  await page.waitForSelector('.questionCard [value=Ink]:checked')
  await chat.press('Submit answer')
  await chat.idle()
})

test('a lost reply, a cut stream and a reload neither double a message nor lose one', async () => {
  await startOver()
  await chat.open()
  await page.evaluate(() => {
    const real = fetch
    const wire = { fault: '', stream: new AbortController() }
    Object.assign(window, { wire })
    // There are two kinds of fault. With "down" the request never leaves the page; with "lose" the
    // server gets the message and acts on it, and only its reply is thrown away, which is the case
    // where sending again could double it.
    window.fetch = async (address, init = {}) => {
      const [observes, submits] = ['agent/observe', 'agent/submit'].map(route =>
        String(address).includes(route),
      )
      if (wire.fault === 'down' && (observes || submits)) throw new TypeError('Failed to fetch')
      // Each observing request gets a new controller, joined with the caller's own signal, so
      // wire.stream.abort() cuts the stream that was opened last and nothing else.
      if (observes)
        init.signal = AbortSignal.any([init.signal!, (wire.stream = new AbortController()).signal])
      // Decided before the request is made, so a change of the fault while it is under way doesn't
      // alter its fate.
      const lost = submits && wire.fault === 'lose'
      const reply = await real(address, init)
      if (lost) throw new TypeError('Failed to fetch')
      return reply
    }
  })
  await newChat()
  await page.evaluate('wire.fault = "lose"')
  await chat.send('!say one')
  // Rows and waiting messages are joined into one list, so a second copy would be noticed in
  // either place.
  await expect
    .poll(async () => [...(await chat.rows()), ...(await chat.waiting())])
    .toEqual(['!say one', 'one'])
  await chat.idle()

  // The fault is set before the stream is cut; in the other order a quick reconnection could
  // succeed and the chat would not notice the loss.
  await page.evaluate('wire.fault = "down"; wire.stream.abort()')
  await page.waitForSelector('.status-line[role=status]')
  await chat.send('!slow 2', '!say two')
  await expect.poll(chat.waiting).toEqual([expect.stringContaining('The chat is disconnected')])
  await page.evaluate('wire.fault = ""')
  await page.waitForSelector('.status-line', { hidden: true })
  await chat.press('Try again')
  // The first exchange makes two stored messages, so a third shows that the server has the new
  // one. Only then is the page loaded again, which also brings back the real fetch.
  await expect.poll(async () => (await storedMessages()).length).toBeGreaterThan(2)
  await hands.open()
  await chat.open()
  await expect.poll(chat.rows).toEqual(['!say one', 'one', '!slow 2 !say two', 'two'])
})

test('chats that begin together, each with a file, keep to themselves; what one could not send is found in it', async () => {
  await startOver()
  await chat.open()
  const still = join(hands.desk.home, 'still.png')
  makeMedia(still, 'testsrc2=s=40x40', ['-frames:v', '1'])
  await page.evaluate(() => {
    const real = fetch
    // Uploads into a chat's folder wait for this promise, so all four chats are begun before any
    // of their files gets through.
    const released = new Promise(resolve => Object.assign(window, { release: resolve }))
    let uploads = 0
    window.fetch = async (address, init) => {
      if (!/chat(%2F|\/)[\da-f-]{36}/.test(String(address)) || init?.method !== 'PUT')
        return real(address, init)
      // The number is taken before the wait, so it follows the order in which the uploads began:
      // red 1, green 2, blue 3, grey 4. The even ones fail, which are green and grey.
      const number = ++uploads
      await released
      if (number % 2 === 0) throw new TypeError('Failed to fetch')
      return real(address, init)
    }
  })
  for (const words of ['!say red', '!say green', '!say blue', '!say grey']) {
    await newChat()
    // An empty input proves that the words of the chat before haven't come along.
    expect(await chat.input()).toBe('')
    await chat.write(words)
    await attach(still)
    await page.waitForSelector('.agentConversation:not([inert]) .attachment')
    await chat.keys('Enter')
    await expect.poll(chat.rows).toEqual([expect.stringContaining(words)])
  }
  await newChat()
  // Written before the uploads are released: the failures that follow belong to other chats and
  // must leave this draft alone, as is checked after the reload.
  await chat.write('the next one')
  await page.evaluate('release()')
  for (const words of ['green', 'grey'])
    await expect.poll(toasts).toContainEqual(expect.stringContaining(`“!say ${words}” wasn't sent`))
  for (const words of ['red', 'blue']) {
    await expect.poll(async () => (await storedNames()).includes(`!say ${words}`)).toBe(true)
    await openFromHistory(words)
    await expect.poll(lastRow).toBe(words)
  }

  await page.evaluate('quorDesktop.flushSave()')
  await startOver()
  await chat.open()
  await newChat()
  await expect.poll(chat.input).toBe('the next one')
  await openFromHistory('grey', 'New chat')
  await chat.choose('.pending-panel li', 'Remove')
  await openFromHistory('green', 'New chat')
  await page.locator('.conversationHistoryTrigger').click()
  // With its only message removed, the chat of "grey" has nothing left to show, so no entry called
  // "New chat" may remain.
  await expect.poll(() => chat.texts('.conversation-history__open .one-line')).not.toContain('New chat')
  await page.keyboard.press('Escape')
  await expect.poll(chat.waiting).toEqual([expect.stringMatching(/^!say green Not sent It wasn't sent/)])
  await chat.press('Try again')
  await expect.poll(lastRow).toBe('green')

  await chat.write('set aside')
  await attach(still)
  await page.locator(`${row(0)} [aria-label="Edit message"]`).click()
  await expect.poll(chat.input).toBe('!say green')
  // The page is opened anew in the middle of an edit. Cancel must still know the draft that the
  // edit had displaced.
  await page.evaluate('quorDesktop.flushSave()')
  await startOver()
  await chat.open()
  await chat.press('Cancel')
  await expect.poll(chat.input).toBe('set aside')
  // This attachment has outlived a reload, so it no longer depends on the file on the disk, and
  // the message goes out. Below, the file changes right after it was chosen; the browser then
  // refuses to read it, and the message waits with the reason.
  writeFileSync(still, 'saved again')
  await chat.press('Send message')
  await expect.poll(lastRow).toContain('sample model')
  await attach(still)
  writeFileSync(still, 'once more')
  await chat.send('!say never')
  await expect.poll(chat.waiting).toEqual([expect.stringContaining('“still.png” was lost')])
})

test('a first message whose conversation is never created waits in the next new chat, also after two crashes', async () => {
  await startOver()
  await chat.open()
  await page.evaluate(() => {
    const real = fetch
    const creations = Object.assign(window, { creations: [] as Array<(error: Error) => void> }).creations
    // Requests to create a conversation are never answered. Their reject functions are kept in the
    // order of the calls, so creations[0] belongs to "!say one".
    window.fetch = (address, init) =>
      String(address).endsWith('/api/agent/create')
        ? new Promise((_, reject) => creations.push(reject))
        : real(address, init)
  })
  for (const words of ['!say one', '!say two']) {
    await newChat()
    await chat.send(words)
    await expect.poll(chat.rows).toEqual([expect.stringContaining(words)])
  }
  const unsent = (words: string) => expect.stringContaining(`${words} Not sent It wasn't sent`)
  // The first creation fails while the second chat is shown. That chat must not change; the unsent
  // message turns up only in the next new chat.
  await page.evaluate('creations[0](new TypeError("Failed to fetch"))')
  await expect.poll(chat.rows).toEqual(['!say two'])
  expect(await chat.waiting()).toEqual([])
  await chat.press('New chat')
  await expect.poll(chat.waiting).toEqual([unsent('!say one')])
  // Nothing is saved on purpose before the page goes away, and the second creation is still open.
  // The second round shows that finding the messages once neither uses them up nor doubles them.
  for (let crash = 0; crash < 2; crash++) {
    await startOver()
    await chat.open()
    await expect.poll(chat.waiting).toEqual([unsent('!say one'), unsent('!say two')])
  }
  // Clears both messages, the later one first, since they would otherwise wait in the new chats of
  // the tests that follow.
  await chat.choose('.pending-panel li:last-child', 'Remove')
  await chat.choose('.pending-panel li:last-child', 'Remove')
})

test('who chooses from a menu of the chat and writes on there deletes no node', async () => {
  await hands.show('Beside.json', { nodes: [text('Fox', 0, 0), text('Owl', 450, 200)] })
  await chat.open()
  await newChat()
  await chat.send('!slow 600', '!say never')
  await page.waitForSelector('[data-action=stop]')
  await chat.write('later')
  const [fox, owl] = await hands.look()
  // Selects Fox, so that a Backspace reaching the canvas would delete it. After the choice from
  // the menu the key has to land in the input instead.
  await page.locator('[data-id=Fox] .node-title').click()
  await chat.press('Send options · Queue')
  await page.waitForSelector('[role=menu] :focus')
  for (const key of ['Enter', 'Backspace'] as const) await chat.keys(key)
  // The counterpart: with Owl selected and the focus on the canvas, Delete does remove the node.
  // Without this the test would also pass if the keys did nothing at all.
  await page.locator('[data-id=Owl] .node-title').click()
  await chat.keys('Delete')
  await expect.poll(hands.look).not.toContain(owl)
  expect(await hands.look()).toContain(fox)
  await chat.press('Stop')
  await chat.idle()
})

test('nodes are mentioned by keys or from a selection; the input keeps its keys and long pastes to itself', async () => {
  const both = { ...text('Pair', 500, 0), type: 'remote-pair' } // of a plug-in
  // A second output for the node, so dragging over both nodes yields three mentions: one of Fox
  // and two of Pair.
  Object.assign(both.data.outputs, { count: { dataType: 'INT', value: 3 } })
  await hands.show('Story.json', { nodes: [text('Fox', 0, 0, 'A red fox'), both] })
  await page.click('.vue-flow__pane', { offset: { x: 600, y: 600 } })
  await hands.drag([150, 180], [800, 500])
  await chat.press('Add to chat')
  await expect.poll(() => chat.texts('.richInput .mentionTag')).toHaveLength(3)
  await page.waitForSelector('.richInput:focus')
  await page.waitForSelector('.model-chooser .model-logo')

  const before = await hands.look()
  // Select all, delete, undo, select all and delete again would each mean something to the canvas
  // too. Its nodes have to be the same afterwards, while the input ends up empty.
  await chat.keys('Control', 'a')
  for (const keys of [['Delete'], ['Control', 'z'], ['Control', 'a'], ['Backspace']] as const)
    await chat.keys(...keys)
  expect([await hands.look(), await chat.input()]).toEqual([before, ''])

  const protocol = await page.createCDPSession()
  // Plays an input method: text is being composed, and Enter comes with key code 229, which says
  // that the input method has handled it. It must not send the message, hence no rows; the text
  // inserted next ends the composition.
  await protocol.send('Input.imeSetComposition', { text: 'hu', selectionStart: 2, selectionEnd: 2 })
  await protocol.send('Input.dispatchKeyEvent', {
    type: 'rawKeyDown',
    key: 'Enter',
    code: 'Enter',
    windowsVirtualKeyCode: 229,
  })
  await protocol.send('Input.insertText', { text: '狐狸' })
  expect([await chat.input(), await chat.rows()]).toEqual(['狐狸', []])

  await page.keyboard.type(' @')
  await expect.poll(() => chat.texts('.mentionPopup [role=option]')).toEqual(['Fox Text', 'Pair Text'])
  await expectAccessible(page, '.mentionPopup')
  // From the first entry the arrow goes round to the last, Pair. As that node has several outputs,
  // Enter opens a list in which more than one can be chosen.
  await chat.keys('ArrowUp')
  await chat.keys('Enter')
  await page.waitForSelector('.mentionPopup [aria-multiselectable=true] [role=option]')
  for (const key of ['ArrowDown', 'Enter', 'ArrowDown', 'Enter'] as const) await chat.keys(key)
  await chat.press('Insert mentions')
  await page.waitForSelector('.mentionPopup', { hidden: true })
  await page.keyboard.type('@fo')
  await expect.poll(() => chat.texts('.mentionPopup [role=option]')).toEqual(['Fox Text'])
  await chat.keys('Enter')
  await page.locator('.richInput p > span:nth-of-type(3) .mentionTag').wait()
  // The tags are now two outputs of Pair and then Fox. Without the second, the count and Fox are
  // left, which the stored message shows as 4 and "A red fox".
  await page.click('.richInput p > span:nth-of-type(2) .mentionTag')
  await chat.press('Remove this mention')

  await page.$eval('.richInput', input => {
    const [words, film] = [new DataTransfer(), new DataTransfer()]
    // Makes 3000 characters, which become a text attachment instead of filling the input. The film
    // of 25 million bytes is pasted as an event of its own.
    words.setData('text/plain', 'long '.repeat(600))
    film.items.add(new File([new Uint8Array(25_000_000)], 'film.mp4', { type: 'video/mp4' }))
    for (const clipboardData of [words, film])
      input.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  })
  await page.waitForSelector('.attachment.is-text')
  await page.evaluate('quorDesktop.flushSave()') // as a reload from the menu does it
  // what has changed since it was mentioned is sent as it is now
  Object.assign(both.data.outputs, { count: { dataType: 'INT', value: 4 } })
  await hands.show('Story.json', { nodes: [text('Fox', 0, 0, 'A red fox'), both] })
  await chat.open()
  await page.waitForSelector('.attachment.is-text')
  await chat.press('Send message')
  // The text holds only a placeholder for each mention, and the values stand in a list in the same
  // order. The count was 3 when it was mentioned and has to arrive as 4.
  await expect
    .poll(async () => (await storedMessages())[0])
    .toMatchObject({
      content: expect.stringMatching(/^狐狸 (\{\{mention:[\da-f-]+\}\}){2}$/),
      mentions: [{ value: 4 }, { value: 'A red fox' }],
      attachments: [{ mimeType: 'text/plain' }, { name: 'film.mp4', mimeType: 'video/mp4' }],
    })
  await chat.idle()
})

test('cells of a spreadsheet are words, though a picture comes with them; words of a reply are copied with their links', async () => {
  await hands.show('Cells.json', { nodes: [text('Fox', 0, 0, 'A red fox')] })
  await chat.open()
  await newChat()
  const pasteCells = (selector: string) =>
    page.$eval(selector, target => {
      // Offers the same cells as plain text, as a table and as a picture, the way a spreadsheet
      // does. The words must win, so no attachment may appear.
      const clipboardData = new DataTransfer()
      clipboardData.setData('text/plain', 'Shot\tLength')
      clipboardData.setData('text/html', '<table><tr><td>Shot<td>Length</table>')
      clipboardData.items.add(new File(['-'], 'image.png', { type: 'image/png' }))
      target.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
    })
  await pasteCells('.agentConversation:not([inert]) .richInput')
  await chat.press('Close chat')
  // Waits until the panel is inert, so that the second paste goes to the canvas and makes a node
  // there, while the input keeps only the first.
  await page.waitForSelector('#agentPanel[inert]')
  await pasteCells('body')
  await expect.poll(async () => String(await hands.look())).toMatch(/Pasted text/)
  await chat.open()
  expect([await chat.input(), await page.$('.attachment')]).toEqual(['Shot Length', null])

  await chat.keys('Control', 'a')
  await chat.send('!say [a fox](https://example.com/fox)')
  await expect.poll(lastRow).toBe('a fox')
  const copied = await page.$eval('.messageMarkdown', reply => {
    getSelection()!.selectAllChildren(reply)
    let html = ''
    // Listens on the document, so handlers further inside have already run when the reply's HTML
    // is read. If no copy event came, html would stay empty and the check would fail.
    document.addEventListener('copy', () => (html = reply.innerHTML), { once: true })
    document.execCommand('copy')
    return html
  })
  expect(copied).toContain('href="https://example.com/fox"')
})

test('earlier pages and a growing reply leave the reader in place; the history renames and deletes', async () => {
  // The text is repeated 0 to 16 times, so the rows differ in height, and a place kept by counting
  // rows alone would be wrong.
  const messages = Array.from({ length: 150 }, (_, at) => ({
    id: `m${at}`,
    role: at % 3 ? 'assistant' : 'user', // the last page begins in the middle of a reply
    content: `Message ${at} ${'and so on '.repeat(at % 17)}`,
  }))
  await hands.ask('PUT', `files?exclusive=1&path=agent/${crypto.randomUUID()}.json`, {
    name: 'Older',
    messages,
  })
  await startOver()
  await chat.open()
  await openFromHistory('Older')
  await expect.poll(lastRow).toContain('Message 149')
  const topOf = (id: string) =>
    hands.settled(async () => Math.round((await box(`[data-transcript-id=${id}]`)).top))
  await page.focus(LIST)
  // Home is pressed again at each attempt, because rows that are measured late can move the list
  // away from its top.
  await expect.poll(() => chat.keys('Home').then(() => page.$eval(LIST, list => list.scrollTop))).toBe(0)
  const before = await topOf('m51')
  await chat.press('Load earlier messages')
  await page.waitForSelector('.message-list__rows > button', { hidden: true })
  // A precision of -1 allows a difference of less than 5 pixels, enough for rounding but not for a
  // row that has jumped.
  expect(await topOf('m51')).toBeCloseTo(before, -1)

  await chat.send('!slow 1', '!long 1500')
  await expect.poll(lastRow).toMatch(/!long|word1/) // the reply may have begun
  await page.hover(LIST)
  await page.mouse.wheel({ deltaY: -200 })
  const offset = await hands.settled(() => page.$eval(LIST, list => list.scrollTop))
  await chat.idle()
  // The reply goes on growing below after the reader has scrolled up. The list may not follow it,
  // and 1 pixel is left for rounding.
  expect(await page.$eval(LIST, list => list.scrollTop)).toBeLessThanOrEqual(offset + 1)
  await chat.press('Go to the latest message')
  await expect
    .poll(() => page.$eval(LIST, list => list.scrollHeight - list.clientHeight - list.scrollTop))
    .toBeLessThan(2)

  await page.click('.conversationTitle', { count: 2 })
  await page.waitForSelector('.agentMenu > input:focus')
  await page.keyboard.type('Renamed\n')
  await expect.poll(title).toBe('Renamed')
  await page.locator('.conversationHistoryTrigger').click()
  await page.locator('.conversation-history__row').hover()
  await chat.press('Delete chat Renamed')
  await chat.press('Delete')
  await expect.poll(title).not.toBe('Renamed')
})

test('the window moves, resizes and docks within reach, and a located node keeps clear of it', async () => {
  await page.evaluate(() => {
    for (const key of Object.keys(localStorage)) if (key.includes('agent-button')) delete localStorage[key]
  })
  await startOver()
  await hands.show('Away.json', { nodes: [text('Far', 500, 0)] })
  await chat.open()
  const start = await box('#agentPanel')
  // Moves the panel 100 pixels to the left by its header. The history must stay closed, as a drag
  // isn't a click on what lies under the pointer.
  await hands.drag([start.x + 40, start.y + 24], [start.x - 60, start.y + 24])
  expect(await page.$('.conversation-history')).toBeNull()
  // The left edge is now at start.x - 100 and is caught one pixel outside. Pulling it another 100
  // gives x = start.x - 200 and a width of 500.
  await hands.drag([start.x - 101, 400], [start.x - 201, 400])
  await page.focus('.resize-handle.is-corner')
  await chat.keys('ArrowUp')
  expect(await box('#agentPanel')).toMatchObject({ x: start.x - 200, width: 500, height: 624 })

  await page.evaluate(() =>
    dispatchEvent(new CustomEvent('quor-canvas-locate-node', { detail: { id: 'Far' } })),
  )
  await expect.poll(() => page.$$('.selected[data-id=Far]')).toHaveLength(1)
  expect((await hands.settled(() => box('[data-id=Far]'))).right).toBeLessThan(start.x - 200)

  await page.click('.floatingAgent__dock')
  // The docked panel keeps its width of 500, which leaves the canvas 1280 - 500 = 780 pixels.
  expect((await box('.canvas')).right).toBe(780)
  await chat.press('Close chat')
  const button = await box('.agent-button__round')
  // The button is held 10 pixels below its top and dropped at 300, so its top is at 290. In the
  // window of 900 it has to come back at that height, 8 pixels from the right edge.
  await hands.drag([button.x + 10, button.y + 10], [1200, 300])
  expect(await page.$('#agentPanel[inert]')).not.toBeNull()
  await page.setViewport({ width: 900, height: 600 })
  await hands.open()
  await expect.poll(() => box('.agent-button__round')).toMatchObject({ right: 892, y: 290 })
  await chat.open()
  expect((await box('#agentPanel')).bottom).toBeLessThan((await box('.view-controls')).top)
})

test('a double click on an attached picture leaves it open, and a sound that a reply names is heard', async () => {
  const made = (name: string, source: string) =>
    makeMedia(join(hands.desk.home, name), source, name === 'tower.png' ? ['-frames:v', '1'] : [])
  const tone = `tone-${Date.now()}.mp3`
  await hands.store(tone, 'audio/mpeg', readFileSync(made(tone, 'sine=d=5')))
  await startOver()
  await chat.open()
  await newChat()
  await attach(made('tower.png', 'testsrc2=s=40x400'))
  // The first click opens the picture and the second falls on the opened viewer, which must not
  // take it as a wish to close.
  await page.locator('[aria-label="Preview tower.png"]').click({ count: 2 })
  // Leaves out a viewer that is still fading, so the keys are pressed only when it is fully open.
  const isOpen = '.el-image-viewer__wrapper:not([class*=viewer-fade])'
  await page.waitForSelector(isOpen)
  await chat.keys('Escape')
  await page.waitForSelector(isOpen, { hidden: true })

  await chat.send(`!say Listen to \`${tone}\``)
  await page.locator(`code[title="${tone}"]`).click({ button: 'right' })
  await chat.press('Preview', 'menuitem')
  // A time above 0 shows that the sound is really playing and not merely loaded; until then the
  // expression is falsy and is tried again.
  await page.waitForFunction(() => {
    const sound = document.querySelector<HTMLAudioElement>('.media-viewer audio')
    return sound?.currentTime && !sound.muted
  })
  await page.mouse.click(5, 5)
  await page.waitForSelector('code[role=link]:focus')
})

test('messages that ask their writer to sign in are in the input afterwards, with all that they mention', async () => {
  const still = makeMedia(join(hands.desk.home, 'still.png'), 'testsrc2=s=40x40', ['-frames:v', '1'])
  await page.evaluate(() => fetch('/api/desktop/logout', { method: 'POST' }))
  await hands.show('Sign-in.json', { nodes: [text('Fox', 0, 0, 'A red fox')] })
  await chat.open()
  await newChat()
  await attach(still)
  await chat.write('A film about @fo')
  await page.waitForSelector('.mentionPopup [role=option]')
  await chat.keys('Enter')
  await page.waitForSelector('.richInput .mentionTag')
  // The Enter before this chose Fox from the list of mentions, and this one sends. It is refused
  // because the page was signed out above.
  await chat.keys('Enter')
  const refused = (words: string) => expect.stringMatching(new RegExp(`${words}.*Please sign in first`))
  await expect.poll(chat.waiting).toEqual([refused('A film about')])
  await chat.send('Not this')
  await expect.poll(chat.waiting).toEqual([refused('A film'), refused('Not this')])
  // Of the three refused messages this one is taken away, so it must be missing from the text that
  // is stored in the end.
  await chat.choose('.pending-panel li:last-child', 'Remove')
  await chat.send('In the snow')
  await expect.poll(chat.waiting).toEqual([refused('A film'), refused('In the snow')])
  await hands.signIn()
  await startOver('Sign-in.json')
  await chat.open()
  // After signing in and a new load, the two messages left over stand in the input as one text,
  // with the mention and the picture. Sending it makes a single message, which the pattern checks
  // from start to end.
  await page.waitForSelector('.richInput .mentionTag')
  await chat.press('Send message')
  await expect
    .poll(async () => (await storedMessages())[0])
    .toMatchObject({
      content: expect.stringMatching(/^A film about \{\{mention:[\da-f-]+\}\}\s+In the snow$/),
      mentions: [{ value: 'A red fox' }],
      attachments: [{ name: 'still.png', path: expect.stringContaining('assets/chat/') }],
    })
  await chat.idle()
})
