import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { pressKeys } from '#tests/support/press-keys'
import { openTestPage, type TestPage } from '#tests/support/test-page'

let sample: TestPage
let page: Page

beforeAll(async () => {
  sample = await openTestPage('markdown')
  page = await sample.visit()
  await page.waitForFunction(() => window.edit !== undefined)
})
afterAll(() => sample?.[Symbol.asyncDispose]())

const rewritten = (markdown: string) =>
  page.evaluate(text => window.markdown.serializeEditorMarkdown(window.edit(text).editor), markdown)

test.each([
  '---\ntitle: A\ntags: [x]\nlist:\n  - b\n\n---\n\n# Head',
  '---\n\nINT. DEN\n\n---\n\nMara: Hello',
  'INT. HOUSE\nAnn: Hello\nBob: Hi',
  'one  \ntwo',
  'R&D, 3 < 4, snake_case, 2 * 3 and [a note]',
  '\\*not bold\\*',
  'A <beat>, <Mara whispers>, and a List<T> <!-- why --> with <kbd>Ctrl</kbd> and <span style="color:red">red</span>',
  '<!-- a comment\n\nof two parts -->',
  '<rules>\n\nBe *short*.\n\n</rules>',
  '<details>\n<summary>More</summary>\n\nInside\n\n</details>',
  '<video src="a.mp4" controls></video>',
  '<div><pre>a\n\nb</pre></div>',
  'Said so[^1].\n\n[^1]: note',
  '[ref]: https://example.com "Title"',
  '**bold** *slanted* ~~gone~~ `a < b` [`code`](../b.md) https://example.com ![图](图片/一.png)',
  `[a link whose name is ${'very '.repeat(30)}long](../b.md)`,
  '- one\n  - inner\n- two\n\n3. three\n4. four',
  '- [x] done\n- [ ] open',
  '> quoted\n> on two lines',
  '```js\nconst a = "<b>"\n\nend()\n```',
  '```js title="a.js"\nrun()\n```',
  '| a      | b        |\n| ------ | -------- |\n| x \\| y | 1<br>2_3 |',
  '<p style="text-align: center;">middle</p>',
  '<p>so <u>under</u> and H<sub>2</sub>O</p>',
])('comes out of the editor as it went in: %j', async markdown => {
  expect(await rewritten(markdown)).toBe(markdown)
})

test.each([
  ['a style that a pattern could split in endless ways', `<p style="${'width:a '.repeat(50)}!">x</p>`],
  ['tags that never end', `<p ${'<a '.repeat(50_000)}`],
  ['marks that are never closed', `${'*a '.repeat(40_000)}b`],
])('a stranger’s file opens at once, and stays as it was: %s', async (_, markdown) => {
  expect(await rewritten(markdown)).toBe(markdown)
})

test.each([
  ['a bar in a cell', '| a | b |\n|---|--:|\n| x \\| y | 1<br>2 |', 'td', 'x | y'],
  ['a paragraph that looks like a list', '\\- no list', 'p', '- no list'],
  ['a number that begins a paragraph', '1\\. no list', 'p', '1. no list'],
  ['a fence in a code block', '````\n```\nx\n```\n````', 'pre', '```\nx\n```'],
  [
    'a merged cell',
    '<table><tr><th colspan="2">both</th></tr><tr><td>a</td><td>b</td></tr></table>',
    '[colspan="2"]',
    'both',
  ],
  ['tasks among other items', '1. plain\n2. [x] task\n3. third', 'ol[start="3"]', 'third'],
])('keeps its meaning: %s', async (_, markdown, selector, text) => {
  const once = await rewritten(markdown)
  expect(await rewritten(once)).toBe(once)
  expect(await page.$eval(`.textNodeMarkdown ${selector}`, ({ textContent }) => textContent)).toBe(text)
})

test('typing writes plain text, and pastes are read as what they are', async () => {
  await page.evaluate(() => window.edit('| a |\n|---|\n| b |').focus())
  expect(await page.evaluate(() => window.written)).toBeUndefined()
  await page.evaluate(() => window.edit('').focus())
  await page.keyboard.type('a_b & c ')
  const paste = (type: string, text: string) =>
    page.evaluate(
      (type, text) => {
        const clipboardData = new DataTransfer()
        clipboardData.setData(type, text)
        document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
        return window.written
      },
      type,
      text,
    )
  expect(await paste('text/plain', 'more')).toBe('a_b & c more')
  await page.evaluate(() => window.edit('').focus())
  expect(await paste('text/plain', '## Head\n\n- item')).toBe('## Head\n\n- item')
  await page.evaluate(() => window.edit('').focus())
  expect(await paste('text/html', '<div>\n\n      <p>so <b>bold</b></p>\n</div>')).toBe('so **bold**')
  await page.evaluate(() => window.edit('').focus())
  const fromProcessor =
    '<b style="font-weight:normal"><p>so <span style="font-weight:700">bold</span> and <span style="font-style:italic">quick</span></p></b>'
  expect(await paste('text/html', fromProcessor)).toBe('so **bold** and *quick*')
  await page.evaluate(() => window.edit('').focus())
  const fromSpreadsheet =
    '<table><col width="64"><tbody><tr><td>Shot</td><td>s</td></tr><tr><td><p>A</p><p>fox</p></td><td style="text-align:right">2</td></tr></tbody></table>'
  expect(await paste('text/html', fromSpreadsheet)).toContain(
    '| Shot     | s   |\n| -------- | --- |\n| A<br>fox | 2   |',
  )
  await page.evaluate(() => window.edit('').focus())
  const items = ['1 ·', '2 o', '1 ·', '1 3.', '1 1.2'].map(
    item =>
      `<p class=MsoListParagraph style='mso-list:l0 level${item[0]} lfo1'><!--[if !supportLists]--><span><span style='mso-list:Ignore'>${item.slice(2)}<span>&nbsp;&nbsp; </span></span></span><!--[endif]-->A <b>prop</b></p>`,
  )
  expect(await paste('text/html', items.join('\n'))).toBe(
    '- A **prop**\n  - A **prop**\n- A **prop**\n\n3. A **prop**\n\n1.2\u00a0\u00a0 A **prop**',
  )
  await page.evaluate(() => window.edit('').focus())
  const fromBrowser = '<pre style="white-space: pre-wrap">INT. DEN\n\n          MARA\n     No.\n\n- one</pre>'
  expect(await paste('text/html', fromBrowser)).toBe('INT. DEN\n\nMARA\nNo.\n\n- one')
  await page.evaluate(() => window.edit('').focus())
  expect(await paste('text/plain', 'INT. DEN\n\n          MARA\n     Not tonight.')).toBe(
    'INT. DEN\n\nMARA\nNot tonight.',
  )
})

test('Enter in a cell is a line break, as are those of a paste, and what is copied is markdown', async () => {
  await page.evaluate(() => {
    const text = window.edit('| a |\n|---|\n| b |')
    text.focus()
    text.editor.commands.setTextSelection(12) // behind the b
  })
  await page.keyboard.press('Enter')
  await page.keyboard.type('c')
  const table = '| a      |\n| ------ |\n| b<br>c |'
  expect(await page.evaluate(() => window.written)).toBe(table)
  await page.evaluate(() => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/html', '<p>d</p><p>- e</p>')
    clipboardData.setData('text/plain', 'd\n\n- e')
    document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
  })
  expect(await page.evaluate(() => window.written)).toContain('| b<br>cd<br>- e |')
  const copied = () =>
    page.evaluate(() => {
      const clipboardData = new DataTransfer()
      document.activeElement!.dispatchEvent(
        new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }),
      )
      return clipboardData.getData('text/plain')
    })
  await page.evaluate(() => window.edit('<p>so <u>un</u>der</p>\n\n| a |\n|---|\n| b |').focus())
  await pressKeys(page, 'Control', 'KeyA')
  expect(await copied()).toBe('so under\n\n| a   |\n| --- |\n| b   |')
})

test('the first key replaces no front matter, and before it there is nothing to undo', async () => {
  expect(await page.evaluate(() => window.edit('| a |\n|---|\n| b |').editor.can().undo())).toBe(false)
  await page.evaluate(() => window.edit('---\ntitle: A\n---\n\nText').editor.view.focus())
  await page.keyboard.type('A ')
  expect(await page.evaluate(() => window.written)).toBe('---\ntitle: A\n---\n\nA Text')
})

test('a preview runs nothing, and keeps no style but the alignment', async () => {
  const html = await page.evaluate(
    text => window.markdown.markdownDom(text).innerHTML,
    `<script>alert(1)</script><style>*{}</style><form action="/x"></form><svg onload="alert(1)"></svg>

<p style="color:red;text-align:center" onclick="alert(1)">a</p>

[x](javascript:alert(1)) [web](https://example.com) <img src=x onerror=alert(1)>`,
  )
  expect(html).not.toMatch(/script|alert|<style|<form|<svg|color/)
  expect(html).toContain('<p style="text-align: center;">a</p>')
  expect(html).toContain('<a href="https://example.com" rel="noopener noreferrer" target="_blank">')
})
