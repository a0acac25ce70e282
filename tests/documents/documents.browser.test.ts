import { readFile } from 'node:fs/promises'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { expectAccessible } from '#tests/support/accessibility'
import { takeCanvasChannel } from '#tests/support/canvas-channel'
import { openCanvasDesk } from '#tests/support/canvas-desk'
import { control } from '#tests/support/control'
import { failEditor } from '#tests/support/failing-editor'
import { holdWrites } from '#tests/support/hold-writes'
import { requestAsPage } from '#tests/support/page-requests'

let app: Awaited<ReturnType<typeof openCanvasDesk>>
let channel: Awaited<ReturnType<typeof takeCanvasChannel>>
let project: string

const address = (path: string) => `/api/imagine/workspace/files?path=${encodeURIComponent(path)}`
const bytesOf = async (path: string) =>
  Buffer.from(
    await app.page.evaluate(
      async url => [...(await (await fetch(url, { cache: 'no-store' })).bytes())],
      address(path),
    ),
  )
const stored = async (path: string) => String(await bytesOf(path))

/** As a second writer. */
async function write(path: string, content: string | Buffer) {
  const url = address(path)
  const etag = await app.page.evaluate(async url => {
    const before = await fetch(url, { cache: 'no-store' })
    return before.ok && before.headers.get('etag')
  }, url)
  const guard = etag ? `&revision=${etag.replaceAll('"', '')}` : '&exclusive=1'
  await requestAsPage(app.page, 'PUT', url + guard, { bytes: content })
}

const VIEW = '.ext-view[data-active]'
/** A plain text, or the source of one in markdown. */
const PLAIN = '.text-field [role=textbox]'
const click = (selector: string) => app.page.locator(selector).click()
const button = (name: string, within = '') => control(app.page, name, 'button', within).click()
const choose = (name: string) => click(`[role=menu] ::-p-text(${name})`)
const texts = (selector: string) =>
  app.page.$$eval(selector, all => all.map(found => (found as HTMLElement).innerText.trim()))
/** A tip leaves its attribute once it has been shown. */
const tipped = (tip: string) => `:is([title="${tip}"], [data-tip="${tip}"])`
const row = (path: string) => `[role=treeitem]${tipped(path)}`
const tab = (path: string) => `.editor-tab${tipped(path)}`
const open = (path: string) => app.page.locator(row(path)).click({ count: 2 })
const menuOf = (selector: string) => app.page.locator(selector).click({ button: 'right' })
const groups = () =>
  app.page.$$eval('.dv-groupview', all =>
    all.map(group =>
      [...group.querySelectorAll('.editor-tab')].map(
        tab => tab.getAttribute('title') ?? tab.getAttribute('data-tip'),
      ),
    ),
  )
const showPanel = (panel: 'canvas' | 'document') =>
  click(
    `:is(:not([hidden]) > .canvas-strip, .document-panel:not([inert])) .panel-switcher > button:${panel === 'canvas' ? 'first' : 'last'}-of-type`,
  )

async function answer(text: string) {
  await app.page.waitForSelector('.rename-dialog input:focus')
  await app.page.keyboard.type(text)
  await app.press('Enter')
}
async function append(text: string, field = '.textNodeMarkdown[contenteditable=true]') {
  await click(`${VIEW} ${field}`)
  await app.press('Control', 'End')
  await app.page.keyboard.type(text)
}
const leaveField = () => app.page.evaluate(() => (document.activeElement as HTMLElement).blur())
/** This once, so that the next file of its kind asks again. */
async function openWith(viewer: string) {
  await click(`[role=radiogroup] [value=${viewer}]`)
  await click('[role=dialog] [type=checkbox]')
  await button('打开')
}
async function install(source: string) {
  await app.ask('POST', '../../ext/install', { source })
  await app.page.evaluate(() => dispatchEvent(new Event('quorvex:ext-updated')))
}

beforeAll(async () => {
  app = await openCanvasDesk('?canvas&lang=zh-CN')
  channel = await takeCanvasChannel(app.page)
})
/** Each try has a project of its own. */
beforeEach(async () => {
  const created = await app.ask<{ project: { id: string } }>('POST', 'projects', {
    name: crypto.randomUUID(),
  })
  project = created.project.id
  const outputs = { text: { dataType: 'STRING', value: 'Once' } }
  const nodes = [
    { id: 'story', type: 'remote-textNode', position: { x: 200, y: 200 }, data: { label: 'Story', outputs } },
  ]
  await app.show('board.json', { nodes }, project)
  await write('notes/a.md', '---\ntitle: x\n---\n\n<!-- kept -->\n\n# Plan\n\nfox one')
  await write('notes/b.txt', 'first\r\nsecond fox\r\n')
  await write('mark.log', '\ufeffa,b')
  await write('gbk.log', Buffer.from([0xd6, 0xd0, 0xce, 0xc4]))
  await write('list.csv', 'pear\napple')
})
afterAll(async () => {
  channel[Symbol.dispose]()
  await app.desk[Symbol.asyncDispose]()
})

test('a new file saves itself, and overwrites nobody', async () => {
  expect(
    await app.page.evaluate(
      () => performance.getEntries().filter(({ name }) => name.includes('document-workspace')).length,
    ),
  ).toBe(0)
  await showPanel('document')
  await button('新建文件', '.editor-empty')
  await answer('笔记')
  await app.page.waitForSelector('.textNodeMarkdown:focus')
  await app.page.keyboard.type('hello')
  await expect.poll(() => stored('笔记.md')).toBe('hello')
  await expectAccessible(app.page, '.documentTopbar, .file-tree, .ext-view')

  await write('笔记.md', 'theirs')
  await append(' mine')
  await button('另存副本')
  await answer('copy.md')
  await expect.poll(() => stored('copy.md')).toBe('hello mine')
  expect(await stored('笔记.md')).toBe('theirs')
  await button('载入磁盘版本')
  await button('载入')
  await expect.poll(() => texts(`${VIEW} .textNodeMarkdown`)).toEqual(['theirs'])

  await click(`${VIEW} .textNodeMarkdown`)
  await app.page.evaluate(() => {
    const clipboardData = new DataTransfer()
    clipboardData.items.add(
      new File(['<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>'], 'shot.SVG'),
    )
    document.activeElement!.dispatchEvent(
      new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }),
    )
  })
  await expect
    .poll(() => stored('笔记.md'))
    .toMatch(/^theirs!\[\]\(assets\/documentAttachments\/[\w-]+\.svg\)$/)
  await expect.poll(() => app.page.$eval(`${VIEW} img`, image => image.naturalWidth)).toBe(9)

  await open('mark.log')
  await append(',c', PLAIN)
  await expect.poll(() => stored('mark.log')).toBe('\ufeffa,b,c')
  await open('gbk.log')
  await app.page.waitForSelector(`${VIEW} ${PLAIN}[aria-readonly=true]`)
  const shown = await texts(`${VIEW} .cm-line`)
  await click(`${VIEW} ${PLAIN}`)
  for (const key of ['Enter', 'Backspace', 'x'] as const) await app.press(key)
  expect(await texts(`${VIEW} .cm-line`)).toEqual(shown)
})

test('what is typed from the naming of a new file on is its text, unless the user goes elsewhere', async () => {
  async function create(name: string) {
    await button('新建', '.file-tree')
    await choose('新建文件')
    await answer(name)
  }
  await showPanel('document')
  for (const [name, text] of Object.entries({
    'new.md': '- one\n- two three',
    'new.txt': '- one\ntwo three',
  })) {
    const begin = await holdWrites(app.page)
    await create(name)
    await app.press('Tab') // leads into the text, and to no button
    await app.page.keyboard.type('- one\rtwx')
    await app.press('Backspace')
    await app.page.keyboard.type('o ')
    await begin.evaluate(end => end())
    await app.page.waitForSelector(`${VIEW} [role=textbox]:focus`)
    await app.page.keyboard.type('three')
    await expect.poll(() => stored(name)).toBe(text)
  }

  const begin = await holdWrites(app.page)
  await create('other.md')
  await app.page.keyboard.type('early')
  await append(' four', PLAIN)
  await begin.evaluate(end => end())
  await expect.poll(() => stored('other.md')).toBe('early')
  await app.page.keyboard.type(' five')
  await expect.poll(() => stored('new.txt')).toMatch(/three four five$/)

  await create('new.md') // there is one
  await app.page.waitForSelector('.el-message--error')
  await app.page.keyboard.type(' stray')
  await app.page.locator(`${VIEW} ${PLAIN}`).click()
  await app.page.keyboard.type('.')
  await expect.poll(() => stored('new.txt')).toContain('.')
  expect((await stored('new.txt')) + (await stored('new.md'))).not.toContain('stray')
})

test('what the editor can’t write as markdown isn’t called saved, and its tab stays until it can', async () => {
  await showPanel('document')
  await click(row('notes'))
  await open('notes/a.md')
  await append(' two')
  await expect.poll(() => stored('notes/a.md')).toMatch(/fox one two$/)
  const heal = await failEditor(app.page)
  await app.page.keyboard.type(' **three** four')
  await app.page.waitForSelector(`${VIEW} .failed[title*="尚未保存"]`)
  await app.page.locator(tab('notes/a.md')).click({ button: 'middle' })
  await button('原文')
  expect(await texts(`${VIEW} ${PLAIN}`)).toEqual([expect.stringMatching(/two three four$/)])
  expect(await stored('notes/a.md')).toMatch(/fox one two$/)
  await heal.evaluate(end => end())
  await expect.poll(() => stored('notes/a.md')).toMatch(/one two \*\*three\*\* four$/)
})

test('each plain text undoes its own words and no others, and its lines end as they did', async () => {
  await write('notes/win.md', '# Plan\r\n\r\nfox\r\n')
  await showPanel('document')
  await click(row('notes'))
  const before = {
    'notes/b.txt': 'first\r\nsecond fox\r\n',
    'mark.log': '\ufeffa,b',
    'notes/win.md': '# Plan\r\n\r\nfox\r\n',
  }
  for (const [path, text] of Object.entries(before)) {
    await open(path)
    if (path.endsWith('.md')) await button('原文', VIEW)
    await append('mine\r', PLAIN)
    await expect.poll(() => stored(path)).toBe(`${text}mine${text.endsWith('\r\n') ? '\r\n' : '\n'}`)
  }
  // what was written last is in another field, which the browser's own undo would reach
  await app.page.type('.file-tree input', 'b')
  for (let press = 0; press < 3; press++) await app.press('Control', 'z')
  await app.page.waitForSelector('.file-tree input:focus:placeholder-shown')
  await app.page.locator(tab('notes/b.txt')).click({ button: 'middle' })
  await app.page.waitForSelector(tab('notes/b.txt'), { hidden: true })
  for (const [path, text] of Object.entries(before)) {
    await open(path)
    await click(`${VIEW} ${PLAIN}`)
    expect(await stored(path)).toContain('mine')
    for (let press = 0; press < 3; press++) await app.press('Control', 'z')
    await expect.poll(() => stored(path)).toBe(text)
  }

  // a picture lands where it was dropped, though the user writes on elsewhere, and is one step as well
  const dropPictures = (selector: string, count: number) =>
    app.page.$eval(
      `${VIEW} ${selector}`,
      (line, count) => {
        const dataTransfer = new DataTransfer()
        for (let number = 0; number < count; number++)
          dataTransfer.items.add(new File(['<svg xmlns="http://www.w3.org/2000/svg"/>'], `${number}.svg`))
        const { x, y } = line.getBoundingClientRect()
        const place = { clientX: x + 600, clientY: y + 9, bubbles: true, cancelable: true }
        line.dispatchEvent(new DragEvent('drop', { dataTransfer, ...place }))
      },
      count,
    )
  await append('typed', PLAIN)
  await dropPictures('.cm-line', 2)
  await app.page.keyboard.type(' on')
  const withPictures = /^# Plan(!\[\]\(\S+?\.svg\)){2}\r\n\r\nfox\r\ntyped on$/
  await expect.poll(() => stored('notes/win.md')).toMatch(withPictures)
  await app.press('Control', 'z')
  await expect.poll(() => stored('notes/win.md')).toBe('# Plan\r\n\r\nfox\r\ntyped on')

  // undo is for the text where something was dropped, whatever had the focus
  await button('富文本', VIEW)
  await dropPictures('.textNodeMarkdown h1', 1)
  await expect.poll(() => stored('notes/win.md')).toMatch(/^# Plan!\[\]\(\S+\.svg\)\r\n/)
  await app.press('Control', 'z')
  await expect.poll(() => stored('notes/win.md')).toBe('# Plan\r\n\r\nfox\r\ntyped on')
})

test('a text below its front matter is edited from its top, and a refused new name takes no undo from it', async () => {
  await write('notes/taken.md', 'theirs')
  await showPanel('document')
  await click(row('notes'))
  await open('notes/a.md')
  await append('.')
  await app.press('Control', 'Home')
  await app.page.keyboard.type('The ')
  await expect.poll(() => stored('notes/a.md')).toMatch(/# The Plan\n\nfox one\.$/)
  await menuOf(row('notes/a.md'))
  await choose('重命名')
  await answer('taken')
  await app.page.waitForSelector('.el-message--error')
  await click(`${VIEW} .textNodeMarkdown`)
  await app.press('Control', 'z')
  await expect.poll(() => stored('notes/a.md')).toMatch(/# Plan\n\nfox one\.$/)
})

test.each(['notes/b.txt', 'notes/a.md'])(
  'in both halves that show %s, undo takes back the same',
  async path => {
    await showPanel('document')
    await click(row('notes'))
    await open(path)
    await append(' one more', '[role=textbox]')
    await expect.poll(() => stored(path)).toMatch(/more$/)
    const before = await stored(path)
    await menuOf(tab(path))
    await choose('在右侧分屏')
    const fields = `.ext-view[data-path="${path}"] [role=textbox]`
    await expect.poll(() => app.page.$$(fields)).toHaveLength(2)
    const [left, right] = await app.page.$$(fields)
    await left!.click()
    await app.press('Control', 'End')
    await app.page.keyboard.type('two')
    await expect.poll(() => stored(path)).not.toBe(before)
    await right!.click()
    await app.press('Control', 'z')
    await expect.poll(() => stored(path)).toBe(before)
    await left!.click()
    await app.press('Control', 'z')
    await expect.poll(() => stored(path)).not.toMatch(/more|two/)
  },
)

test('the middle mouse button closes a tab, and writes what was selected last into no other', async () => {
  await showPanel('document')
  await click(row('notes'))
  await open('notes/b.txt')
  await app.page.waitForSelector(`${VIEW} ${PLAIN}`)
  await open('notes/a.md')
  await append(' two')
  await app.press('Shift', 'Home')
  await app.press('End')
  await app.page.locator(tab('notes/b.txt')).click({ button: 'middle' })
  await expect.poll(() => texts('.editor-tab')).toEqual([expect.stringContaining('a.md')])
  await app.page.keyboard.type('!')
  await expect.poll(() => stored('notes/a.md')).toMatch(/!$/)
  expect(await stored('notes/a.md')).toMatch(/# Plan\n\nfox one two!$/)
})

test('tabs keep their splits through a rename and a reload', async () => {
  await showPanel('document')
  await click(row('notes'))
  await open('notes/b.txt')
  await app.page.waitForSelector(`${VIEW} ${PLAIN}`)
  await open('notes/a.md')
  await append(' more')
  await menuOf(tab('notes/b.txt'))
  await choose('在右侧分屏')
  await menuOf(row('notes'))
  await choose('重命名')
  await answer('drafts')
  const split = [['drafts/b.txt', 'drafts/a.md'], ['drafts/b.txt']]
  await expect.poll(groups).toEqual(split)
  expect(await stored('drafts/a.md')).toBe('---\ntitle: x\n---\n\n<!-- kept -->\n\n# Plan\n\nfox one more')

  await expect
    .poll(() => app.page.evaluate(async () => (await fetch('/api/imagine/app-settings')).text()))
    .toContain('drafts/a.md')
  await app.open(project)
  await showPanel('document')
  await expect.poll(groups).toEqual(split)

  // a tab that is closed by its key keeps what was typed a moment ago
  await click(tab('drafts/a.md'))
  await append(' last')
  await app.page.focus('.dv-active-group .dv-active-tab')
  await app.press('Delete')
  await expect.poll(groups).toEqual([['drafts/b.txt'], ['drafts/b.txt']])
  expect(await stored('drafts/a.md')).toContain('more last')
  await app.page.waitForSelector('.dv-active-tab:focus')
  await expectAccessible(app.page, '.document-workspace')
})

/** The tabs of last time come back, the second only once `goOn` is called. */
async function returnSlowly() {
  await showPanel('document')
  await click(row('notes'))
  for (const path of ['notes/a.md', 'notes/b.txt', 'mark.log']) {
    await open(path)
    await app.page.waitForSelector(tab(path))
  }
  const settings = () => app.page.evaluate(async () => (await fetch('/api/imagine/app-settings')).text())
  await expect.poll(settings).toContain('mark.log')
  await app.open(project)
  const read = await app.page.evaluateHandle(() => {
    const send = window.fetch
    const wanted = Promise.withResolvers<void>()
    window.fetch = async (address, init) => {
      if (String(address).includes('b.txt')) await wanted.promise
      return send(address, init)
    }
    return () => (wanted.resolve(), void (window.fetch = send))
  })
  await showPanel('document')
  return () => read.evaluate(goOn => goOn())
}

test('whoever writes while the tabs of last time come back goes on there', async () => {
  const goOn = await returnSlowly()
  await append(' and')
  await goOn()
  await expect.poll(groups).toEqual([['notes/a.md', 'notes/b.txt', 'mark.log']])
  await app.page.keyboard.type(' two')
  await expect.poll(() => stored('notes/a.md')).toMatch(/fox one and two$/)
})

test('a new document opens also while the tabs of last time come back', async () => {
  const goOn = await returnSlowly()
  await button('新建', '.file-tree')
  await choose('新建文件')
  await answer('new.md')
  await app.page.waitForSelector(row('new.md'))
  await app.page.keyboard.type('early')
  await goOn()
  await expect.poll(() => texts('.editor-tab')).toHaveLength(4)
  await app.page.waitForSelector(`${VIEW} [role=textbox]:focus`)
  await app.page.keyboard.type(' bird')
  await expect.poll(() => stored('new.md')).toBe('early bird')
})

test('what was edited and closed can be renamed, copied and moved at once, but not over another’s words', async () => {
  await showPanel('document')
  await click(row('notes'))
  async function edit(path: string, words: string) {
    await open(path)
    await append(words)
    await expect.poll(() => stored(path)).toMatch(new RegExp(`${words}$`))
    await app.page.locator(tab(path)).click({ button: 'middle' })
    await expect.poll(() => texts('.editor-tab')).toEqual([])
  }
  await edit('notes/a.md', ' two')
  await menuOf(row('notes/a.md'))
  await choose('重命名')
  await answer('Mr.Fox') // over all but its ending
  await edit('notes/Mr.Fox.md', ' three')
  await menuOf(row('notes/Mr.Fox.md'))
  await choose('复制')
  await write('Mr.Fox.md', 'theirs') // the tree doesn't know of it
  await button('粘贴到根目录')
  await expect.poll(() => stored('Mr.Fox 副本.md')).toMatch(/one two three$/)
  expect(await stored('Mr.Fox.md')).toBe('theirs')
  await edit('notes/Mr.Fox.md', ' four')
  await menuOf(row('notes'))
  await choose('重命名')
  await answer('drafts')
  await expect.poll(() => stored('drafts/Mr.Fox.md')).toMatch(/three four$/)

  await edit('drafts/Mr.Fox.md', ' five')
  await write('drafts/Mr.Fox.md', 'theirs')
  async function remove() {
    await menuOf(row('drafts'))
    await choose('删除')
    await button('删除', '.fx-confirm')
  }
  await remove()
  await app.page.waitForSelector('.el-message--error')
  expect(await stored('drafts/Mr.Fox.md')).toBe('theirs')
  await remove() // now they know
  await app.page.waitForSelector(row('drafts'), { hidden: true })
  await app.page.waitForSelector('[role=treeitem]:focus')
})

test('a text that came with a name of its own is shown under its new one, and so are its copies', async () => {
  await write('uploaded.md', 'Once')
  const seen = await app.page.evaluate(async url => {
    const { headers } = await fetch(url, { method: 'HEAD' })
    return {
      revision: headers.get('x-workspace-revision'),
      nameRevision: headers.get('x-quor-name-revision'),
    }
  }, address('uploaded.md'))
  const named = JSON.stringify({ path: 'uploaded.md', displayName: 'story.md', ...seen })
  const type = 'application/json'
  await requestAsPage(app.page, 'POST', '/api/imagine/workspace/asset-name', { bytes: named, type })
  await showPanel('document')
  await expect.poll(() => texts(row('uploaded.md'))).toEqual(['story.md'])
  await menuOf(row('uploaded.md'))
  await choose('重命名')
  await answer('Part two')
  await expect.poll(() => texts(row('Part two.md'))).toEqual(['Part two.md'])
  await app.page.waitForSelector(`${row('Part two.md')}:focus`) // one goes on from there
  await menuOf(row('Part two.md'))
  await choose('复制')
  await button('粘贴到根目录')
  const rows = () => texts('[role=treeitem]').then(all => all.filter(name => name.startsWith('Part two')))
  await expect.poll(async () => new Set(await rows()).size).toBe(2)
})

test('new files show at once, and what the user is looking at stays', async () => {
  for (let at = 10; at < 50; at++) await write(`doc ${at}.md`, '')
  await showPanel('document')
  await app.page.waitForSelector(row('doc 10.md'))
  const scrolled = () => app.page.$eval('.tree-list', list => list.scrollTop)
  await app.page.$eval('.tree-list', list => (list.scrollTop = 600))
  await menuOf(row('doc 35.md'))
  const place = () => app.page.$eval(row('doc 35.md'), item => item.getBoundingClientRect().top)
  const before = await place()
  await write('another.md', '')
  channel.tellOfFiles(project)
  await expect.poll(scrolled).toBe(630)
  expect(await place()).toBe(before)
  await choose('重命名')
  await answer('again')
  await expect.poll(() => stored('again.md')).toBe('')
})

test('search jumps to a match, and replaces only what is still as it was found', async () => {
  await showPanel('document')
  await app.page.waitForSelector('.editor-empty')
  await app.press('Control', 'Shift', 'F')
  await app.page.waitForSelector('[role=dialog] input:focus')
  await app.page.keyboard.type('FOX\n')
  await expect.poll(() => texts('.match mark')).toEqual(['fox', 'fox'])
  await write('notes/a.md', 'fox, edited')
  await app.page.type('[aria-label="替换文本"]', '$&')
  await button('预览替换')
  await button('确认替换勾选文件')
  await expect.poll(() => texts('[role=dialog] [role=alert]')).toEqual(['磁盘内容已变化，请重新搜索'])
  await expect.poll(() => stored('notes/b.txt')).toBe('first\r\nsecond $&\r\n')
  expect(await stored('notes/a.md')).toBe('fox, edited')
  await button('撤销')
  await expect.poll(() => stored('notes/b.txt')).toBe('first\r\nsecond fox\r\n')

  // however many are shown, all are replaced once
  await write('notes/many.txt', 'Anna '.repeat(700))
  await write('notes/next.txt', 'Anna')
  await app.page.locator('[aria-label="查找文本"]').fill('anna')
  await button('搜索')
  await expect.poll(() => texts('.results header small')).toEqual(['700 处', '1 处'])
  await app.page.locator('[aria-label="替换文本"]').fill('Joanna')
  await button('预览替换')
  await button('确认替换勾选文件')
  await expect.poll(() => stored('notes/next.txt')).toBe('Joanna')
  expect(await stored('notes/many.txt')).toBe('Joanna '.repeat(700))

  // files keep their names, and links lead to them; the app's own data is no text
  const picture = '<svg xmlns="http://www.w3.org/2000/svg"/>'
  await write('notes/Mia.svg', picture)
  await write('assets/characters.json', '{"items":[{"name":"Mia"}]}')
  const text = (name: string) =>
    `${name} ![${name}](Mia.svg) [${name}][1] <img alt="${name}" src="Mia.svg"><video src="Mia.svg"></video>\n\n[1]: <Mia.svg> "${name}"\n\n[x](${name}.svg "gone")`
  await write('notes/links.md', text('Mia').replace('(Mia.svg "gone")', '(../Mia.svg "gone")'))
  await app.page.locator('[aria-label="查找文本"]').fill('Mia')
  await button('搜索')
  await expect.poll(() => texts('.results header small')).toEqual(['10 处'])
  await app.page.locator('[aria-label="替换文本"]').fill('Lea')
  await button('预览替换')
  await expect.poll(() => texts('.results header small')).toEqual(['6 处'])
  await button('确认替换勾选文件')
  const replaced = text('Lea').replace('(Lea.svg "gone")', '(../Lea.svg "gone")')
  await expect.poll(() => stored('notes/links.md')).toBe(replaced)
  await button('撤销')
  await expect.poll(() => stored('notes/links.md')).toMatch(/^Mia/)
  expect(await texts('[role=treeitem]')).not.toContainEqual(expect.stringContaining('characters'))

  await app.page.locator('[aria-label="查找文本"]').fill('second')
  await button('搜索')
  await click('button.match')
  const selected = () => app.page.evaluate(() => getSelection()!.toString())
  await expect.poll(selected).toBe('second')
  // also while its tab is behind another one
  await open('mark.log')
  await app.page.waitForSelector('.ext-view[data-path="mark.log"][data-active]')
  await click(`${VIEW} ${PLAIN}`)
  await app.press('Control', 'Shift', 'F')
  await click('button.match')
  await expect.poll(selected).toBe('second')
  await app.page.waitForSelector(`${VIEW}[data-path="notes/b.txt"] ${PLAIN}:focus`)
})

test('in a plain text, the marked word is replaced, and End is behind the last letter of any line', async () => {
  await write('cast.log', 'fox\nfox\nالمشهد 12')
  await showPanel('document')
  await open('cast.log')
  await click(`${VIEW} .cm-line:last-child`)
  for (const key of ['Home', 'End'] as const) await app.press(key)
  await app.page.keyboard.type('!')
  await expect.poll(() => stored('cast.log')).toBe('fox\nfox\nالمشهد 12!')
  await app.page.locator(`${VIEW} .cm-line:nth-child(2)`).click({ count: 2, offset: { x: 24, y: 9 } })
  await app.press('Control', 'h')
  await click('[aria-label="替换为"]')
  await app.page.keyboard.type('owl\n')
  await expect.poll(() => stored('cast.log')).toMatch(/^fox\nowl\n/)
})

test.each(['cast.md', 'cast.log'])(
  'in %s, search begins at the caret, and a word replaces the last one',
  async path => {
    await write(path, 'owl fox\n\nowl\n\nfox')
    await showPanel('document')
    await open(path)
    await click(`${VIEW} [role=textbox]`)
    await app.press('Control', 'Home')
    for (const [word, found] of Object.entries({ fox: '1 / 2', owl: '2 / 2' })) {
      await app.press('Control', 'f')
      await app.page.waitForSelector(`${VIEW} input:focus`)
      await app.page.keyboard.type(`${word}\n`)
      await expect.poll(() => texts(`${VIEW} [role=status]`)).toContain(found)
    }
  },
)

test('the text of a node is edited in both panels, and its tab goes with it', async () => {
  await showPanel('document')
  await app.page.waitForSelector('.editor-empty')
  await app.press('Control', 'p')
  await app.page.keyboard.type('story')
  await expect.poll(() => texts('[role=option] span')).toEqual(['Story'])
  await app.press('Enter')
  await append(' upon')
  await showPanel('canvas')
  await expect.poll(() => texts('.canvas .textNodeMarkdown')).toEqual(['Once upon'])

  // its file is known as the node, wherever one comes across it
  const call = channel.conversation('board.json')
  await expect.poll(() => stored('assets/story/content.md')).toBe('Once upon')
  await showPanel('document')
  await click('[role=treeitem]') // the tree is there
  expect(await texts('.file-tree [role=treeitem]')).not.toContain(expect.stringContaining('content'))
  await app.press('Control', 'Shift', 'F')
  await app.page.waitForSelector('[role=dialog] input:focus')
  await app.page.keyboard.type('upon\n')
  await expect.poll(() => texts('.results header .one-line')).toEqual(['Story', 'board.json'])
  await click('button.match')
  await call('openDocument', { path: 'assets/story/content.md' })
  expect(await texts('.editor-tab')).toEqual(['Story'])
  await button('富文本')
  await showPanel('canvas')

  await call('nodeTools', { nodeId: 'story', name: 'node:setText', args: { text: 'Twice' } })
  await showPanel('document')
  await expect.poll(() => texts(`${VIEW} .textNodeMarkdown`)).toEqual(['Twice'])
  await append('!')
  await call('getDocument') // whoever writes hasn't left because of that
  await expect(call('undoCanvas')).rejects.toThrow('手动操作')
  await expect(call('deleteNodes', { nodeIds: ['story'] })).rejects.toThrow('手动操作')
  await leaveField()
  await call('deleteNodes', { nodeIds: ['story'] })
  await expect.poll(() => texts('.editor-tab')).toEqual([])
  await showPanel('canvas')
  await app.press('Control', 'z')
  await expect.poll(() => texts('.canvas .textNodeMarkdown')).toEqual(['Twice!'])
})

test('agents open, write, move and close documents, but not over newer typing', async () => {
  const call = channel.conversation('board.json')
  await expect(call('openDocument', { path: 'gone.md' })).rejects.toThrow('gone.md')
  await write('copy.md', 'hello')
  expect(await call('closeDocument', { path: 'copy.md' })).toMatchObject({ closedViews: 0 })
  await app.page.waitForSelector('.document-panel[inert]') // the user stays on the canvas
  const { documentId, text } = await call('openDocument', { path: 'copy.md' })
  await showPanel('canvas')
  await write('copy.md', 'hello again')
  await showPanel('document')
  await expect.poll(() => texts(`${VIEW} .textNodeMarkdown`)).toEqual(['hello again'])
  await open('mark.log')
  await write('copy.md', 'hello')
  await click(tab('copy.md'))
  await expect.poll(() => texts(`${VIEW} .textNodeMarkdown`)).toEqual(['hello'])
  await append('?')
  await expect(call('writeDocument', { documentId, text: 'x', expectedText: text })).rejects.toThrow(
    '文档内容已变化',
  )
  expect(await call('getDocument')).toMatchObject({ documentId, text: `${text}?` })
  await call('writeDocument', { documentId, text: 'by the agent', expectedText: `${text}?` })
  await expect(call('moveDocument', { target: 'ext/copy.md' })).rejects.toThrow('受保护')
  await expect(call('moveDocument', { target: 'drafts/c.md' })).rejects.toThrow('手动操作')
  await expect(call('openDocument', { path: 'mark.log' })).rejects.toThrow('手动操作')
  await leaveField()
  const { document } = await call('moveDocument', { target: 'drafts/c.md' })
  expect(document.selection).toEqual({ filePath: 'drafts/c.md', label: 'c.md' })
  expect(await stored('drafts/c.md')).toBe('by the agent')
  expect(await call('closeDocument')).toMatchObject({ closedViews: 1, remainingViews: 0 })
})

test('a long document opens as its source, which is searched as well', async () => {
  await write('long.md', `${'a line\n'.repeat(1100)}Needle`)
  await showPanel('document')
  await channel.conversation('board.json')('openDocument', { path: 'long.md' })
  await click(`${VIEW} ${PLAIN}`)
  await app.press('Control', 'f')
  await app.page.waitForSelector(`${VIEW} search input:focus`)
  await app.page.keyboard.type('needle\n')
  await expect.poll(() => texts(`${VIEW} .text-field__selected`)).toEqual(['Needle'])
  await expectAccessible(app.page, VIEW)
})

test('a viewer borrows a node from the canvas, and gives it back', async () => {
  const viewer = {
    id: 'ext-node',
    displayName: 'Node',
    version: '1.0.0',
    resourceKind: 'canvasNode',
    extensions: [],
  }
  await install(`/*! quorvexExt:${JSON.stringify(viewer)} */
    quorvexExts['ext-node'] = { ...${JSON.stringify(viewer)}, load: () => ({ default: {
      props: ['context'],
      render: () => quorvexExtHost.framework.h('div'),
      async mounted() { this.unmount = await this.context.mountNode(this.$el) },
      beforeUnmount() { this.unmount() },
    } }) }`)
  await showPanel('document')
  await click(row('board.json'))
  await click('[role=treeitem][title^=Story]')
  await openWith('ext-node')
  await expect.poll(() => texts(`${VIEW} .documentNode .textNodeMarkdown`)).toEqual(['Once'])
  await menuOf(`${VIEW} .documentNode .textNodeMarkdown`)
  expect(await texts('[role=menu] > button > span')).toEqual([
    '保存到素材库',
    '复制节点',
    '创建副本',
    '删除',
    '复制到剪贴板',
  ])
  await choose('保存到素材库')
  await button('取消', '.save-asset')
  await click(tipped('关闭 Story'))
  await showPanel('canvas')
  await expect.poll(() => texts('.canvas .textNodeMarkdown')).toEqual(['Once'])
})

test('an installed viewer is offered, edits its file and keeps its settings', async () => {
  await write('asked.csv', 'fig')
  await install(await readFile('docs/sample-plugin/ext-lines.umd.js', 'utf8'))
  await showPanel('document')
  await click(row('list.csv'))
  await openWith('ext-lines')
  await button('Numbers')
  await button('Sort')
  await expect.poll(() => texts('.lines ol li')).toEqual(['apple', 'pear'])
  await expect.poll(() => stored('list.csv')).toBe('apple\npear')

  await write('other.csv', 'plum') // an agent can't wait for somebody to choose
  await click(row('asked.csv'))
  await app.page.waitForSelector('[role=dialog]')
  const call = channel.conversation('board.json')
  await call('openDocument', { path: 'other.csv' })
  expect(await texts('.editor-tab')).toContain('other.csv')
  await call('closeDocument', { path: 'other.csv' })
  await openWith('ext-lines')
  await expect.poll(() => texts('.lines ol li')).toContain('fig')
})
