/*
 * Drives the sample page of the kit with real keys and a real pointer, and checks where the focus
 * goes and what opens, stays or closes. The served page is opened once, while each test visits it
 * anew in English. The tests name the focused element by its label or text and poll for it where
 * the focus moves only after a delay.
 */
import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { openTestPage, type TestPage } from '#tests/support/test-page'

let sample: TestPage
let page: Page

beforeAll(async () => {
  sample = await openTestPage('kit')
})
// The mark after `sample` lets the end pass quietly if opening the page has failed, so that the
// first error is the one reported.
afterAll(() => sample?.[Symbol.asyncDispose]())
beforeEach(async () => {
  await page?.close()
  page = await sample.visit('?lang=en')
  // The page is ready for keys only when its parts are drawn; the select stands for them.
  await page.locator('.fx-select').wait()
})

/**
 * The label goes before the text. An option has no label here, so its two texts run together:
 * "English" and "en" give "Englishen".
 */
const focused = () =>
  page.evaluate(() => document.activeElement?.ariaLabel || document.activeElement?.textContent?.trim())

/**
 * Sends the keys one after another without waiting for the page to react in between.
 */
async function press(...keys: Parameters<Page['keyboard']['press']>[0][]) {
  for (const key of keys) await page.keyboard.press(key)
}

async function focus(text: string) {
  await page.evaluate(label => {
    const buttons = [...document.querySelectorAll('button')]
    buttons.find(button => button.textContent?.trim() === label)!.focus()
  }, text)
}

test('a select is opened, walked and answered by keys', async () => {
  await page.focus('.fx-select')
  await press('ArrowDown')
  await expect.poll(focused).toBe('Englishen')
  // Walks to other options and leaves by Escape, which must keep the old choice: the select still
  // says English.
  await press('Home', 'ArrowUp', 'Escape')
  await expect.poll(focused).toBe('Language: English')
  await press('ArrowUp')
  await expect.poll(focused).toBe('Englishen')
  await press('End', 'Enter')
  await expect.poll(focused).toContain('Türkçe')
  expect(await page.evaluate(() => document.documentElement.lang)).toBe('tr')
})

test('the arrow keys choose but never press what is chosen, and its mark goes along when it moves', async () => {
  // The mark is a separate element laid over the chosen button, so place and width are compared,
  // within a pixel for rounding.
  const isMarked = () =>
    page.evaluate(() => {
      const [chosen, mark] = ['[aria-pressed=true]', '.mark'].map(part =>
        document.querySelector(`.option-group > ${part}`)!.getBoundingClientRect(),
      )
      return Math.abs(chosen!.x - mark!.x) < 1 && Math.abs(chosen!.width - mark!.width) < 1
    })
  await page.locator('.option-group > button::-p-text(dark)').click() // a first try has left another
  await focus('dark')
  // Each click that reaches the group adds a plus to the title, which counts the presses made by
  // keys.
  await page.evaluate(() =>
    document.querySelector('.option-group')!.addEventListener('click', () => (document.title += '+')),
  )
  await press('ArrowRight', 'End', 'End')
  expect(await focused()).toBe('custom')
  await page.$eval('.option-group > button', button => (button.ariaHasPopup = 'dialog')) // leads elsewhere
  await press('Home', 'End')
  // Just one plus may stand at the end, for the step from dark to custom. End on custom, already
  // chosen, adds none, and neither does Home on the first button, now marked as opening a dialog.
  expect(await page.title()).toMatch(/[^+]\+$/)
  await expect.poll(isMarked).toBe(true)
  // The switch changes the number of options, so two turns check the mark once in each state.
  for (let turn = 0; turn < 2; turn++) {
    const count = await page.$$eval('.option-group > button', buttons => buttons.length)
    await page.click('.el-switch')
    await page.waitForFunction(
      before => document.querySelectorAll('.option-group > button').length !== before,
      {},
      count,
    )
    await expect.poll(isMarked).toBe(true)
  }
  await page.focus('.fx-select')
  await press('ArrowDown')
  await page.locator('[role=option]::-p-text(العربية)').click()
  // From right to left the options change places, and the mark must move with them.
  await page.waitForSelector('[dir=rtl]')
  await expect.poll(isMarked).toBe(true)
})

test('a menu takes the focus and gives it back', async () => {
  await focus('PopoverMenu')
  await press('Enter')
  await expect.poll(focused).toBe('Open')
  await press('ArrowUp')
  // Up from the first entry goes round to the last, and Down from there comes back.
  expect(await focused()).toBe('Delete')
  await press('ArrowDown', 'Escape')
  await expect.poll(focused).toBe('PopoverMenu')
  expect(await page.$('.pg-menu')).toBeNull()

  await press('Enter')
  await expect.poll(focused).toBe('Open')
  await page.hover('.pg-menu ::-p-text(Delete)')
  expect(await focused()).toBe('Delete')
  // With the focus on the body, Escape doesn't start from within the menu, yet must close it and
  // give the focus back.
  await page.evaluate(() => (document.activeElement as HTMLElement).blur())
  await press('Escape')
  await expect.poll(focused).toBe('PopoverMenu')

  await press('Enter')
  await expect.poll(focused).toBe('Open')
  await press('ArrowDown', 'Enter')
  await page.waitForSelector('.pg-dialog input:focus')
  await press('Escape') // a dialog gives it back to where the menu was opened
  await expect.poll(focused).toBe('PopoverMenu')
})

test('a menu at the pointer stays while a list elsewhere scrolls, and goes when its own place does', async () => {
  await page.locator('[data-menu]').click({ button: 'right' })
  await page.waitForSelector('.pg-menu')
  const scroll = (selector: string) =>
    page.$eval(selector, async element => {
      // The scroll event comes with the next frame, so two frames pass before the menu is looked
      // for.
      element.scrollTop = 20
      await new Promise(requestAnimationFrame)
      await new Promise(requestAnimationFrame)
      return [element.scrollTop, document.querySelector('.pg-menu') !== null]
    })
  // Fifty lines make the field tall enough to scroll; in an empty one `scrollTop` would stay 0.
  await page.$eval('textarea', field => (field.value = 'line\n'.repeat(50)))
  expect(await scroll('textarea')).toEqual([20, true])
  expect(await scroll('.kit-sample')).toEqual([20, false])
})

test('a dialog keeps the focus until it closes', async () => {
  await focus('Delete')
  await press('Enter')
  await expect.poll(focused).toBe('Cancel')
  await press('Tab')
  // This Delete is the button in the dialog. After the dialog has gone, the same name means the
  // button on the page that opened it.
  expect(await focused()).toBe('Delete')
  await press('Tab')
  expect(await focused()).toBe('Cancel')
  await page.keyboard.down('Shift')
  await press('Tab')
  await page.keyboard.up('Shift')
  expect(await focused()).toBe('Delete')
  await press('Escape')
  await expect.poll(() => page.$('.fx-dialog')).toBeNull()
  expect(await focused()).toBe('Delete')

  // also while the pressed button is disabled, which then has it again
  await focus('PageDialog')
  await press('Enter')
  await page.waitForSelector('.pg-dialog input:focus')
  await page.focus('.pg-dialog .el-button--primary')
  await press('Enter')
  // Save can't hold the focus while it is disabled, so the focus falls to the dialog or the body
  // first; only then does its return prove anything.
  await page.waitForFunction(() => document.activeElement?.matches('[role=dialog], body'))
  await expect.poll(focused).toBe('Save')
  await press('Escape')
  await page.locator('button::-p-text(PageDialog)').click({ count: 2 }) // the second half lands beside it
  await page.waitForSelector('.pg-dialog input:focus')

  const inputMethod = await page.createCDPSession()
  // Starts a word in the focused field as an input method does, without finishing it.
  await inputMethod.send('Input.imeSetComposition', { text: 'xue', selectionStart: 3, selectionEnd: 3 })
  await press('Escape') // takes back the word, and no more
  // Gives a dialog that wrongly closes one frame to disappear before it is looked for.
  await page.evaluate(() => new Promise(requestAnimationFrame))
  expect(await page.$('.pg-dialog')).not.toBeNull()
})

test('a title becomes a tip with its shortcut as a key, and stays the name of a button without text', async () => {
  await page.hover('.icon-button')
  const tip = await page.waitForSelector('.hover-tip:not([hidden])')
  expect(await tip!.evaluate(({ children }) => [...children].map(part => part.textContent))).toEqual([
    'Undo',
    'Ctrl+Z',
  ])
  // The title is emptied, which keeps the browser from showing its own tip as well, and its text
  // becomes the label, so the button keeps a name.
  expect(await page.$eval('button.icon-button', button => [button.title, button.ariaLabel])).toEqual([
    '',
    'Undo (Ctrl+Z)',
  ])
  await press('Shift')
  expect(await page.$('.hover-tip:not([hidden])')).toBeNull()
})

test('a passing message lets the pointer through to what it covers', async () => {
  await focus('Message')
  await press('Enter')
  const message = await page.waitForSelector('.el-message')
  const place = () => message!.boundingBox()
  let last = await place()
  // The old place is read before the new one is assigned, so this compares two readings in a row:
  // 40 and 24 go on, 24 and 24 end the wait.
  await expect.poll(async () => last?.y === (last = await place())?.y).toBe(true)
  const [x, y] = [last!.x + last!.width / 2, last!.y + last!.height / 2]
  await page.evaluate(
    (left, top) => {
      // The button starts 5 pixels left of and above the middle of the message, and its padding of
      // 9 on each side makes it reach past that point.
      const covered = document.body.appendChild(document.createElement('button'))
      Object.assign(covered.style, { position: 'fixed', left: `${left}px`, top: `${top}px`, padding: '9px' })
      covered.onclick = () => (covered.textContent = 'pressed')
    },
    x - 5,
    y - 5,
  )
  // A click by the mouse goes to whatever lies on top at that point, which `click()` on the button
  // itself would not check.
  await page.mouse.click(x, y)
  expect(await page.$eval('body > button', button => button.textContent)).toBe('pressed')
})
