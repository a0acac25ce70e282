import type { KeyInput, Page } from 'puppeteer-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { PromptModel } from '#creative-core/prompt-model'
import { expectAccessible } from '#tests/support/accessibility'
import { seededRandom } from '#tests/support/seeded-random'
import { openTestPage, type TestPage } from '#tests/support/test-page'
import { hostileMarkup } from './hostile-markup.ts'

let sample: TestPage
let page: Page

beforeAll(async () => {
  sample = await openTestPage('prompt')
  await sample.browser
    .defaultBrowserContext()
    .setPermission(
      sample.origin,
      { permission: { name: 'clipboard-read' }, state: 'granted' },
      { permission: { name: 'clipboard-write' }, state: 'granted' },
    )
})
afterAll(() => sample?.[Symbol.asyncDispose]())
beforeEach(async () => {
  await page?.close()
  page = await sample.visit('?lang=en')
  await page.locator('.richInput .imageReference').wait()
  await page.focus('.richInput')
  await press('Control+End')
})

/** Browsers tell of a moved caret a moment later, so the keys come at the pace of a quick hand. */
async function press(...shortcuts: string[]) {
  for (const shortcut of shortcuts) {
    const keys = shortcut.split('+') as KeyInput[]
    for (const key of keys.slice(0, -1)) await page.keyboard.down(key)
    await page.keyboard.press(keys.at(-1)!)
    for (const key of keys.slice(0, -1).toReversed()) await page.keyboard.up(key)
    await page.evaluate(() => new Promise(done => requestAnimationFrame(() => setTimeout(done))))
  }
}

const click = (name: string) =>
  page.evaluate(label => {
    const buttons = [...document.querySelectorAll<HTMLElement>('nav button')]
    buttons.find(({ innerText }) => innerText === label)!.click()
  }, name)
const text = () => page.$eval('pre', ({ textContent }) => textContent)
const model = () => page.$eval('pre[hidden]', pre => JSON.parse(pre.textContent!) as PromptModel)
const shown = () => page.$eval('.richInput', field => (field as HTMLElement).innerText.trimEnd())
const menuOpen = async () => Boolean(await page.$('.referenceMenu'))

test('markers of a stored text are tags, which the caret passes and deletes as one character', async () => {
  await expect.poll(text).toBe('{{ref 1}} over {{ref 2}}, in warm light')
  await press('Control+Home', 'ArrowRight')
  await page.keyboard.type('!')
  await expect.poll(text).toBe('{{ref 1}}! over {{ref 2}}, in warm light')
  await press('Backspace', 'Backspace')
  await expect.poll(text).toBe(' over {{ref 2}}, in warm light')
  await press('Control+z')
  await expect.poll(text).toBe('{{ref 1}} over {{ref 2}}, in warm light')
})

test('Enter breaks the line, with any modifier', async () => {
  await press('Control+Home', 'ArrowRight', 'Enter', 'Shift+Enter', 'Control+Enter')
  await expect.poll(text).toBe('{{ref 1}}\n\n\n over {{ref 2}}, in warm light')
})

/**
 * Writes as an input method does: the word changes while it is chosen, and Enter takes it. Some systems send that
 * Enter once more when the word stands.
 */
async function compose(states: string[], word: string, meanwhile = async () => {}) {
  const input = await page.createCDPSession()
  await page.evaluate(() => {
    const enter = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true })
    const repeat = ({ target }: Event) => setTimeout(() => target!.dispatchEvent(enter))
    document.addEventListener('compositionend', repeat, { once: true })
  })
  const enter = { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 229 }
  for (const state of states) {
    const end = state.length
    await input.send('Input.imeSetComposition', { text: state, selectionStart: end, selectionEnd: end })
    await meanwhile()
  }
  await input.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...enter })
  await input.send('Input.insertText', { text: word })
  await input.send('Input.dispatchKeyEvent', { type: 'keyUp', ...enter })
}

test.each([
  ['Chinese', ['n', 'ni', 'ni h', 'ni hao'], '你好'],
  ['Japanese', ['n', 'に', 'にh', 'にほ', 'にほn', 'にほん'], '日本'],
])('%s is written through an input method, beside tags too', async (_, states, word) => {
  await compose(states, word)
  await expect.poll(text).toBe(`{{ref 1}} over {{ref 2}}, in warm light${word}`)
  await press('Control+Home')
  await compose(states, word)
  await press('ArrowRight')
  await compose(states, word)
  await expect.poll(text).toBe(`${word}{{ref 1}}${word} over {{ref 2}}, in warm light${word}`)
  await new Promise(resolve => setTimeout(resolve, 100))
  await press('Enter')
  await expect.poll(text).toBe(`${word}{{ref 1}}${word}\n over {{ref 2}}, in warm light${word}`)
})

test('references that change while a word is composed are followed once it stands', async () => {
  const input = await page.createCDPSession()
  await input.send('Input.imeSetComposition', { text: 'ni', selectionStart: 2, selectionEnd: 2 })
  await click('reverse')
  await input.send('Input.insertText', { text: '你' })
  await expect.poll(text).toBe('{{ref 3}} over {{ref 2}}, in warm light你')
})

test('references that come and go while words are composed have their tags, and the words stand in order', async () => {
  const random = seededRandom(3)
  const wires = new Set<string>()
  async function rewire() {
    const change = ['', 'reverse', 'wire 3', 'wire 4', 'wire 3,4'][random(5)]!
    if (change) await click(change)
    for (const wire of change.match(/\d/g) ?? []) if (!wires.delete(wire)) wires.add(wire)
  }
  let written = ' over , in warm light'
  for (let count = 0; count < 30; count++) {
    const word = ['', `你好${count}`][random(2)]! // some are given up
    await compose(['n', 'ni', 'ni h', 'ni hao'], word, rewire)
    written += word
    await new Promise(resolve => setTimeout(resolve, random(100)))
  }
  const words = async () =>
    (await text())!
      .replace(/\{\{ref \d\}\}/g, '')
      .split('\n')
      .filter(Boolean)
  await expect.poll(words).toEqual([written])
  expect(await page.$$eval('.richInput .imageReference', tags => tags.length)).toBe(2 + wires.size)
})

test('a word that is given up at the start of a line takes only its line break along', async () => {
  await press('Control+Home', 'ArrowRight', 'Enter')
  const input = await page.createCDPSession()
  await input.send('Input.imeSetComposition', { text: 'n', selectionStart: 1, selectionEnd: 1 })
  await click('wire 3')
  const givenUp = input.send('Input.imeSetComposition', { text: '', selectionStart: 0, selectionEnd: 0 })
  await Promise.all([givenUp, page.keyboard.press('Backspace')]) // the key is held
  await expect.poll(text).toBe('{{ref 1}} over {{ref 2}}, in warm light\n{{ref 4}}')
})

test('the at sign opens a menu that keys walk, search and leave', async () => {
  const active = () => page.$eval('[aria-selected=true]', option => (option as HTMLElement).innerText.trim())
  await page.keyboard.type(' @')
  await expect.poll(active).toBe('Sunset')
  await press('ArrowUp')
  expect(await active()).toBe('Asset library')
  await press('ArrowUp', 'ArrowUp', 'ArrowUp', 'ArrowRight')
  expect(await page.$$eval('[role=option]', options => options.length)).toBe(80)
  expect(await page.$eval('.referenceMenu > p', note => note.textContent)).toContain('13 more')
  await expectAccessible(page, '.referenceMenu')
  await press('Escape')
  await page.keyboard.type('study 90')
  await expect.poll(menuOpen).toBe(false) // a space ends it
  await press(...Array<string>(8).fill('Backspace'))
  await page.keyboard.type('for')
  await expect.poll(active).toBe('Forest\nConnected')
  await press('Enter')
  await expect.poll(text).toBe('{{ref 1}} over {{ref 2}}, in warm light {{ref 2}}')
  await expect.poll(menuOpen).toBe(false)
  await page.keyboard.type('!')
  await expect.poll(text).toMatch(/ \{\{ref 2\}\}!$/)
})

test('an Escape that the prompt has no use for reaches what is around it', async () => {
  await page.evaluate(() =>
    addEventListener('keydown', event => (document.title = `${event.defaultPrevented}`)),
  )
  await press('Escape')
  expect(await page.title()).toBe('false')
})

test('Enter takes the word of an input method, not the row of the menu', async () => {
  await page.keyboard.type('@')
  await compose(['f', 'for'], 'forest')
  await expect.poll(() => page.$$eval('[role=option]', options => options.length)).toBe(1)
  await expect.poll(text).toMatch(/light@forest$/)
})

test('choosing an output connects it; when that fails, the words stay', async () => {
  await page.keyboard.type('@90')
  await page.locator('[role=option]').click()
  await expect.poll(text).toBe('{{ref 1}} over {{ref 2}}, in warm light{{ref 4}}')
  await page.keyboard.type('@harb')
  await page.locator('[role=option]').click()
  await page.locator('.el-message').wait()
  await expect.poll(text).toMatch(/\{\{ref 4\}\}@harb$/)
})

test('the button that opens the menu leaves nothing behind', async () => {
  await click('refer')
  await expect.poll(menuOpen).toBe(true)
  await press('Escape')
  await expect.poll(menuOpen).toBe(false)
  await expect.poll(text).toBe('{{ref 1}} over {{ref 2}}, in warm light')
})

test('tags follow references that are reordered, disconnected and back, and the caret stays', async () => {
  await press('Control+Home', 'ArrowRight', 'ArrowRight')
  await click('reverse')
  await expect.poll(text).toBe('{{ref 3}} over {{ref 2}}, in warm light')
  await expect.poll(shown).toBe('Image 3 over Image 2, in warm light')
  await page.keyboard.type('+')
  await expect.poll(text).toBe('{{ref 3}} +over {{ref 2}}, in warm light')
  await click('disconnect')
  await click('disconnect')
  await expect.poll(shown).toBe('Image 1 +over Image 1 (not connected), in warm light')
  await click('connect')
  await expect.poll(text).toBe('{{ref 1}} +over {{ref 2}}, in warm light')
  await expect.poll(shown).toBe('Image 1 +over Image 2, in warm light')
})

test('tags travel between prompts as tags and leave the app as markers', async () => {
  await press('Control+a', 'Control+c')
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(
    '{{ref 1}} over {{ref 2}}, in warm light',
  )
  await page.focus('.isCompact .richInput')
  await press('Control+v')
  expect(await page.$$eval('.isCompact [data-reference-disconnected]', tags => tags.length)).toBe(2)
  await page.focus('.richInput')
  await press('Control+x')
  await expect.poll(text).toBe('')
  await press('Control+v')
  await expect.poll(text).toBe('{{ref 1}} over {{ref 2}}, in warm light')
})

test('markup in a stored prompt and on the clipboard is only text', async () => {
  await click('hostile')
  await expect.poll(shown).toContain('link')
  await press('Control+a')
  await page.evaluate(html => {
    const flavours = { 'text/html': html, 'text/plain': html }
    return navigator.clipboard.write([new ClipboardItem(flavours)])
  }, hostileMarkup)
  await press('ArrowRight', 'Control+v')
  await page.evaluate(html => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/html', html)
    clipboardData.setData('application/chat-nodes', JSON.stringify([[{ type: 'Custom', html }]]))
    const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
    document.querySelector('.richInput')!.dispatchEvent(paste)
  }, hostileMarkup)
  await page.click('.richInput .imageReference')
  await new Promise(resolve => setTimeout(resolve, 200))
  expect(await page.evaluate(() => Reflect.get(window, 'harmed'))).toBeUndefined()
  expect(
    await page.$$eval('.richInput :is(a, script, svg, iframe, [style], [onclick])', all => all.length),
  ).toBe(0)
  expect(JSON.stringify(await model())).not.toMatch(/"html":"[^"]*(onclick|iframe|onerror)/)
})

test('what is changed elsewhere shows, and can be undone', async () => {
  await click('set')
  await expect.poll(shown).toBe('set Image 2')
  await page.focus('.richInput')
  await press('Control+z')
  await expect.poll(text).toBe('{{ref 1}} over {{ref 2}}, in warm light')
})

/** A hand rests on the target until it sees what it wants. */
async function drag(from: string, to: { x: number; y: number }, isThere = async () => true) {
  const box = (await (await page.$(from))!.boundingBox())!
  await page.mouse.move(box.x + box.width / 2, box.y + box.height / 2)
  await page.mouse.down()
  await page.mouse.move(to.x - 5, to.y, { steps: 8 })
  await page.mouse.move(to.x, to.y, { steps: 4 })
  for (let tries = 0; tries < 100 && !(await isThere()); tries++)
    await page.mouse.move(to.x - (tries % 2), to.y)
  await page.mouse.up()
}

test('a tag is dragged within its text, and copied to another', async () => {
  const { right, y } = await page.$eval('.richInput p', line => {
    const range = document.createRange()
    range.selectNodeContents(line)
    const { right, top, height } = range.getBoundingClientRect()
    return { right, y: top + height / 2 }
  })
  await drag('.richInput .imageReference', { x: right + 20, y })
  await expect.poll(text).toBe(' over {{ref 2}}, in warm light{{ref 1}}')
  await press('Control+z')
  await expect.poll(text).toBe('{{ref 1}} over {{ref 2}}, in warm light')
  const other = (await (await page.$('.isCompact .richInput'))!.boundingBox())!
  await drag('.richInput .imageReference', { x: other.x + 50, y: other.y + 10 })
  await expect.poll(() => page.$$eval('.isCompact .imageReference', tags => tags.length)).toBe(1)
  await expect.poll(text).toBe('{{ref 1}} over {{ref 2}}, in warm light')
})

test('cards are put in another order by mouse and keys; the markers follow', async () => {
  const cards = () => page.$$eval('.referenceItem', all => all.map(card => card.ariaLabel))
  const third = (await (await page.$('.referenceItem:nth-child(3)'))!.boundingBox())!
  await drag('.referenceItem', { x: third.x + third.width - 4, y: third.y + 20 }, async () => {
    return (await cards())[2] === 'Reference 1: Image'
  })
  await expect
    .poll(cards)
    .toEqual(['Last frame · Reference 1: Image', 'Reference 2: Text', 'Reference 3: Image'])
  await expect.poll(text).toBe('{{ref 3}} over {{ref 1}}, in warm light')

  await page.focus('.referenceItem:nth-child(3)')
  await press('Alt+ArrowRight', 'Alt+ArrowLeft', 'Alt+ArrowLeft', 'Alt+ArrowLeft')
  await expect.poll(text).toBe('{{ref 1}} over {{ref 2}}, in warm light')
})
