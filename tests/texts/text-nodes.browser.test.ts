/*
 * Drives the canvas app in a real page to check that a text node keeps its words in a markdown
 * file of its own, and that editing, outside changes, failed writes, model output and undo leave
 * the file and the view in agreement. One desk, opened while the module loads, serves all the
 * tests, and each test begins by showing a fresh canvas on it. Small helpers turn a short id into
 * that of the current try and then into a file path, a selector or a call. Tests act by keyboard,
 * mouse or call, then mostly poll the file, because what is typed reaches it some time later.
 */
import type { KeyInput } from 'puppeteer-core'
import { afterAll, beforeEach, expect, test } from 'vitest'
import { expectAccessible } from '#tests/support/accessibility'
import * as sample from '#tests/support/canvas-desk'
import { control } from '#tests/support/control'
import { failEditor } from '#tests/support/failing-editor'
import { holdWrites } from '#tests/support/hold-writes'
import { drawPicture, openPictureDesk, pictureNode } from '#tests/support/picture-desk'

const desk = await openPictureDesk()
afterAll(() => desk[Symbol.asyncDispose]())
const { nodes, press } = desk
const read = async (path: string) => String(await desk.read(path))
// The picture has to be on disk before the first canvas is shown, since every test puts a node on
// its canvas that points to it.
await desk.put('fox.png', drawPicture('testsrc2=s=320x320'))
const picture = pictureNode('fox', -420, 0, 'fox.png')

/**
 * Raised before each test and each retry, so ids have to be built inside a test. In the first try
 * of the first test, 'a' becomes 'a1'.
 */
let tries = 0
beforeEach(() => void tries++)
/** The files of texts outlast a failed try, so the next one has nodes of its own. Ids of the app's making stay. */
const own = (id: string) => (id !== 'fox' && /^[a-z]+$/.test(id) ? id + tries : id)
/**
 * An id may safely pass through own twice: 'a' becomes 'a1', and the digit then keeps it from
 * matching the letters-only pattern. So ids already made by own, and generated ones with other
 * characters in them, can go to all these helpers.
 */
const text = (id: string, x: number, y: number, value?: string) => sample.text(own(id), x, y, value)
const wire = (source: string, target: string) => sample.wire(own(source), own(target))
const call = (id: string, name: string, args?: object) => desk.call(own(id), name, args)
const focus = (id: string) => desk.focus(own(id))
const pathOf = (id: string) => `assets/${own(id)}/content.md`
/**
 * A failed read gives undefined instead of throwing, so a poll can wait for a file that isn't
 * there yet. An empty file gives '', which is a different answer.
 */
const fileOf = (id: string) => read(pathOf(id)).catch(() => undefined)
/**
 * A canvas that is inert is left out, so the selector can't match a node on one that takes no
 * input.
 */
const body = (id: string) => `.canvas:not([inert]) [data-id="${own(id)}"] .text-body`
/**
 * This is the text as rendered, without markdown signs: bold words come without their asterisks.
 * Use fileOf to compare the source.
 */
const shown = (id: string) => desk.page.$eval(body(id), element => (element as HTMLElement).innerText.trim())
const status = async (id: string) => (await call(id, 'getGenerationStatus')).status

/**
 * Presses a chord, not a sequence: all keys go down in the given order and come up in reverse, so
 * Control is still held when KeyZ is struck. Reversing in place is harmless, as the rest array
 * belongs to this call alone.
 */
async function keys(...names: KeyInput[]) {
  for (const name of names) await desk.page.keyboard.down(name)
  for (const name of names.reverse()) await desk.page.keyboard.up(name)
}
/**
 * Opens the editor by a double click near the top left corner of the text, and returns only once
 * the editor has focus. Without that wait, the first keys of a test could go to the canvas.
 */
async function edit(id: string) {
  await desk.page.locator(body(id)).click({ count: 2, offset: { x: 8, y: 8 } })
  await desk.page.waitForSelector('.textNodeMarkdown:focus')
}

test('what is written in a node is in its file, with all that the editor only keeps', async () => {
  // Front matter, an HTML comment, a footnote and a bare <T> are things a rich text editor could
  // easily drop or escape. The file has to hold them unchanged, before and after an edit elsewhere
  // in the text.
  const kept =
    '---\ntitle: Fox\n---\n\n<!-- draft -->\n\nINT. DEN[^1]\nA List<T> of foxes\n\n[^1]: at dusk\n\nEnd'
  const canvas = await desk.show([picture, text('a', 0, 0, kept), text('new', 420, 0, '')])
  await expect.poll(() => fileOf('a')).toBe(kept)
  await edit('a')
  await desk.page.keyboard.type('ss')
  await keys('Backspace')
  // An input method is imitated through the DevTools protocol: 'huli' is only a provisional
  // composition, which the inserted characters replace. With 'ss' less one Backspace before it,
  // the file gains exactly 's狐狸', and no trace of 'huli'.
  const ime = await desk.page.createCDPSession()
  await ime.send('Input.imeSetComposition', { text: 'huli', selectionStart: 4, selectionEnd: 4 })
  await ime.send('Input.insertText', { text: '狐狸' })
  await expect.poll(() => fileOf('a')).toBe(`${kept}s狐狸`)
  await press('Body text')
  await desk.page.locator('[role=menu] ::-p-text(Subheading)').click()
  await expect.poll(() => fileOf('a')).toMatch(/\n## Ends狐狸$/)
  // Choosing from the menu must hand focus back to the editor, or the Control+Z that follows would
  // be the canvas's and not the text's.
  await desk.page.waitForSelector('.textNodeMarkdown:focus')
  await keys('Control', 'KeyZ')
  await expect.poll(() => fileOf('a')).not.toContain('##')
  // All three nodes are still there, so that undo took back the heading and no step of the canvas.
  expect(await nodes()).toHaveLength(3)

  await press('Expand editor')
  await desk.page.waitForSelector('[role=dialog] .textNodeMarkdown:focus')
  await expectAccessible(desk.page)
  await press('Source')
  await desk.page.waitForSelector('.sourceEditor [role=textbox]:focus')
  await keys('Control', 'KeyA')
  // The text goes in as one piece, without key presses. The picture's path is relative to the
  // text's file: from assets/<id>/content.md, two levels up is the folder that holds fox.png.
  await desk.page.keyboard.sendCharacter('# Fox\n\n![a fox](../../fox.png)')
  await press('Collapse editor')
  // naturalWidth is 0 until the picture has loaded, so this waits for a path that really resolves,
  // not just for an img element.
  await desk.page.waitForFunction(
    () => document.querySelector<HTMLImageElement>('.textNodeMarkdown img')?.naturalWidth,
  )

  await press('Write it yourself')
  await desk.page.waitForSelector('.textNodeMarkdown:focus')
  await desk.page.keyboard.type('typed and killed')
  // The words must have reached the file before the crash, as only what was stored can be expected
  // back after it.
  await expect.poll(() => fileOf('new')).toBe('typed and killed')
  await desk.crash()
  await expect.poll(() => shown('new')).toBe('typed and killed')
  // The canvas file must hold none of the words of either text. The pattern minds case, so the
  // picture's 'fox.png' doesn't count as 'Fox'.
  await expect.poll(async () => JSON.stringify(JSON.parse(await read(canvas)))).not.toMatch(/DEN|Fox|killed/)
})

test('texts that have no body move into files too, and come along in every copy', async () => {
  // The group is collapsed, so its members aren't drawn. Their texts have to get into files
  // without any editor or body on the page.
  const group = {
    id: 'g',
    type: 'canvasGroup',
    position: { x: 0, y: 0 },
    style: { width: '900px', height: '300px' },
    data: { label: 'g', collapsed: true },
  }
  // The old form of a text: the words sit in the node itself, with the path they came from. Links
  // in them are relative to note.md, so 'fox.png' has to become '../../fox.png' once the words
  // move to assets/<id>/content.md.
  const imported = {
    ...text('c', 450, 50),
    data: { label: 'c', textSnapshot: '![](fox.png)', textSnapshotPath: 'note.md' },
  }
  // One text links to the other, which will show whether a copy points to the copied neighbour or
  // still to the first one.
  const members = [text('b', 50, 50, `see [c](../${own('c')}/content.md)`), imported].map(node => ({
    ...node,
    parentNode: 'g',
  }))
  const canvas = await desk.show([picture, group, ...members])
  await expect.poll(() => fileOf('c')).toBe('![](../../fox.png)')
  await expect.poll(() => read(canvas)).not.toMatch(/textSnapshot|see /)
  await desk.reload()

  const duplicate = '::-p-aria([role="menuitem"][name="Duplicate canvas"])'
  // Polled as a whole: if the menu has closed again, the next round makes another right click. It
  // gives null while the entry isn't there.
  async function openTabMenu() {
    await desk.page.locator('[role=tab][aria-selected=true]').click({ button: 'right' })
    return desk.page.$(duplicate)
  }
  await expect.poll(openTabMenu).toBeTruthy() // the tabs may still be scrolling, which closes it
  await desk.page.locator(duplicate).click()
  // Reads the canvas file named by the selected tab, and so follows the app to the duplicate. Ids
  // of this test are a letter and a number, so the length check leaves only generated ids. While
  // the first canvas is still selected the list is empty, and the poll goes on.
  const copies = async () => {
    const name = await desk.page.$eval('[role=tab][aria-selected=true]', tab => tab.textContent.trim())
    const { nodes } = JSON.parse(await read(`${name}.json`)) as {
      nodes: { id: string; data: { textPath?: string } }[]
    }
    return nodes.filter(({ id, data }) => data.textPath && id.length > 9).map(({ id }) => id)
  }
  await expect.poll(copies).toHaveLength(2)
  const [b, c] = (await copies()) as [string, string]
  // The link in the copy of b now names the copy of c. The picture's path is the same, because the
  // new file lies just as deep as the old one.
  expect([await fileOf(b), await fileOf(c)]).toEqual([`see [c](../${c}/content.md)`, '![](../../fox.png)'])
})

test('a second writer is told of, and reading again heals; a text without its file can be deleted', async () => {
  // The node names a file that was never written, so its body shows an alert instead of text. It
  // must still be possible to remove it.
  const lost = { ...text('lost', 420, 0), data: { label: 'lost', textPath: pathOf('lost') } }
  await desk.show([picture, text('d', 0, 0, 'mine'), lost])
  await desk.page.waitForSelector(`${body('lost')} [role=alert]`)
  await focus('lost')
  await press('Remove node')
  await expect.poll(nodes).toHaveLength(2)

  await focus('d')
  // expectedText is a condition: the call is refused, with a message that the document's content
  // has changed, unless the node holds exactly that text. Here it holds 'mine', not 'other'.
  await expect(call('d', 'setText', { text: 'x', expectedText: 'other' })).rejects.toThrow('文档内容已变化')
  await desk.overwrite(pathOf('d'), 'theirs')
  await edit('d')
  // The node still works from 'mine' while the file says 'theirs', so saving this key press would
  // overwrite another's words. The alert appears instead, a model may not write either, and the
  // file stays as it is.
  await desk.page.keyboard.type('!')
  await desk.page.waitForSelector(`${body('d')} [role=alert]`)
  await expect(call('d', 'generateText')).rejects.toThrow()
  expect(await fileOf('d')).toBe('theirs')
  // Reading from disk gives up what was typed here, and takes a second press on 'Reload' to go
  // through.
  await press('Reload from disk')
  await press('Reload')
  await expect.poll(() => shown('d')).toBe('theirs')
  await call('d', 'setText', { text: 'ours', expectedText: 'theirs' })
  expect(await fileOf('d')).toBe('ours')
  // Reading goes in pieces: 3 of the 4 characters of 'ours' come back, and nextOffset is where the
  // next piece would begin.
  expect(await call('d', 'getText', { limit: 3 })).toMatchObject({
    text: 'our',
    nextOffset: 3,
    totalLength: 4,
  })
  await desk.overwrite(pathOf('d'), 'again')
  // The condition is checked against what the node held, 'ours', while the answer brings what the
  // file holds by now, 'again'.
  expect(await call('d', 'reloadText', { expectedText: 'ours' })).toEqual({ text: 'again' })
  expect(await call('d', 'setTextStyle', { background: '#22c55e' })).toEqual({ background: '#22c55e' })
  expect(await call('d', 'setTextEditor', { open: true })).toMatchObject({ open: true, readOnly: false })
  await desk.page.waitForSelector('[role=dialog] .textNodeMarkdown')
})

test('a write that fails ends no typing, and is repeated; what others have written does, and takes the keys', async () => {
  await desk.show([picture, text('f', 0, 0, 'one')])
  await expect.poll(() => fileOf('f')).toBe('one')
  await edit('f')
  // Within the page, only requests whose Blob body mentions content.md are answered with a 500;
  // the rest go through. The handle holds a function that puts the real fetch back, to be called
  // once the failure has lasted long enough.
  const heal = await desk.page.evaluateHandle(() => {
    const send = window.fetch
    window.fetch = async (address, init) => {
      const isWrite = init?.body instanceof Blob && (await init.body.text()).includes('content.md')
      return isWrite ? new Response('{}', { status: 500 }) : send(address, init)
    }
    return () => void (window.fetch = send)
  })
  await desk.page.keyboard.type(' t')
  await desk.page.waitForSelector(`${body('f')} [role=alert]`)
  // Typing goes on under the alert. ' t', then 'wox' less its last letter, makes 'one two', and
  // the repeated write must bring all of it, not just what was there when the first write failed.
  await desk.page.keyboard.type('wox')
  await keys('Backspace')
  await heal.evaluate(end => end())
  await expect.poll(() => fileOf('f')).toBe('one two')
  await expect.poll(() => desk.page.$(`${body('f')} [role=alert]`)).toBeNull()

  // The other writer put down the very text that this key press leads to. Both sides then say 'one
  // two!', so there is no conflict, and ' three' can still be saved after it.
  await desk.overwrite(pathOf('f'), 'one two!')
  await desk.page.keyboard.type('!')
  await expect.poll(() => fileOf('f')).toBe('one two!')
  await desk.page.keyboard.type(' three')
  await expect.poll(() => fileOf('f')).toBe('one two! three')

  await desk.overwrite(pathOf('f'), 'theirs')
  await desk.page.keyboard.type('?')
  await desk.page.waitForSelector(`${body('f')} [role=alert]`)
  // In a real conflict the keys must change nothing, and must not fall through to the canvas
  // either, where Delete could remove the node and Control+Z undo a step. Hence the count of nodes
  // and the unchanged text below.
  await keys('Backspace')
  await keys('Delete')
  await keys('Control', 'KeyZ')
  expect(await nodes()).toHaveLength(2)
  expect(await shown('f')).toContain('one two! three?')
  expect(await fileOf('f')).toBe('theirs')
  await press('Reload from disk')
  await press('Reload')
  await expect.poll(() => shown('f')).toBe('theirs')
})

test('what the editor can’t write as markdown isn’t called saved, and stays until it can', async () => {
  await desk.show([picture, text('m', 0, 0, 'one')])
  await expect.poll(() => fileOf('m')).toBe('one')
  await edit('m')
  const heal = await failEditor(desk.page)
  await desk.page.keyboard.type(' **two** three')
  await desk.page.waitForSelector(`${body('m')} [role=alert] ::-p-text(Not saved)`)
  // Leaving the editor must not lose words that couldn't be saved: the node goes on showing them
  // while the file still says 'one'.
  await keys('Escape')
  await expect.poll(() => shown('m')).toMatch(/one two three/)
  expect(await fileOf('m')).toBe('one')
  await heal.evaluate(end => end())
  // No key is pressed after the editor is mended, so the save has to be tried again by itself.
  await expect.poll(() => fileOf('m')).toBe('one **two** three')
  await expect.poll(() => desk.page.$(`${body('m')} [role=alert]`)).toBeNull()
})

/**
 * Finds a new text by its place as the last body on the page, for when its id isn't known.
 */
const written = () => desk.page.$$eval('.text-body', all => (all.at(-1) as HTMLElement).innerText.trim())

test('what is typed while a new text opens becomes what it would later', async () => {
  // Each case is what is typed before the file exists, what is typed after, and the markdown both
  // should make. The cuts fall at awkward places: '-' is no list until the space after it arrives,
  // and '1. two' with Enter must already have begun item 2 when 'three' comes. '\r' is the Enter
  // key.
  const cases = [
    ['one ', 'two', 'one two'],
    ['one\r', 'two', 'one\n\ntwo'],
    ['-', ' one\rtwo', '- one\n- two'],
    ['# one\r1. two\r', 'three', '# one\n\n1. two\n2. three'],
  ] as const
  for (const [early, late, text] of cases) {
    await desk.show([picture])
    // With writes held back, the new node can't get its file yet, so the keys up to the release
    // land in whatever stands in for the editor.
    const begin = await holdWrites(desk.page)
    await press('Add node')
    await desk.page.locator('[role=menu] ::-p-text(Text)').click()
    await desk.page.waitForSelector('.selected .text-body')
    await keys('Tab') // leads into the text, and to no button
    // Undo, paste and Backspace have to work before the editor is there. 'oops' is undone, and one
    // Backspace removes the whole fox, though it is two code units long, so the early text starts
    // from nothing.
    await desk.page.keyboard.type('oops')
    await keys('Control', 'KeyZ')
    await desk.page.evaluate(() => {
      const clipboardData = new DataTransfer()
      clipboardData.setData('text/plain', '🦊')
      document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
    })
    await keys('Backspace')
    await desk.page.keyboard.type(early)
    await begin.evaluate(end => end())
    // The late part may be typed only once the real editor has taken over the focus, or it would
    // just be more early text.
    await desk.page.waitForSelector('.text-body .ProseMirror-focused')
    await desk.page.keyboard.type(late)
    const stored = async () => fileOf((await nodes()).at(-1).id)
    await expect.poll(stored).toBe(text)
    await keys('Escape')
    await press('Undo') // one step, as all that is typed in a row
    // The file is empty, not gone: undo took the words and left the node.
    await expect.poll(stored).toBe('')
  }
})

test('from the name of a node, Tab leads to what is written in it, or else to its tools', async () => {
  // This id doesn't go through own, as the node has no text file that could outlast a try.
  const image = { id: 'image', type: 'remote-imageGenerationNode', position: { x: 420, y: 0 }, data: {} }
  await desk.show([picture, text('named', 0, 0, ''), image])
  async function name(id: string) {
    await desk.page.locator(`[data-id="${id}"] .node-title`).click({ count: 2 })
    await desk.page.waitForSelector('.node-head input:focus')
    await desk.page.keyboard.type('Den')
    await keys('Tab')
  }
  for (const id of [own('named'), 'image']) {
    await name(id)
    await desk.page.keyboard.type('A fox wakes')
  }
  await expect.poll(() => fileOf('named')).toBe('A fox wakes')
  await name('fox')
  await keys('Tab')
  await desk.page.waitForSelector('.node-toolbar button:focus')
  const den = { label: 'Den' }
  // The words typed after Tab went into the picture maker's prompt, while the text node got them
  // in its file.
  await expect.poll(nodes).toMatchObject([den, den, { ...den, prompt: 'A fox wakes' }])
})

test('a picture comes to where it was pasted, also when the text has been left, and moves when it is dragged', async () => {
  await desk.show([picture, text('p', 0, 0, 'Rain and snow')])
  await edit('p')
  await keys('End')
  // The pasted picture can't be stored until the writes are let go, which gives time to leave the
  // text before it arrives.
  const begin = await holdWrites(desk.page)
  await desk.page.evaluate(() => {
    const clipboardData = new DataTransfer()
    const square =
      '<svg xmlns="http://www.w3.org/2000/svg" width="60" height="60"><rect width="60" height="60"/></svg>'
    clipboardData.items.add(new File([square], 'shot.svg', { type: 'image/svg+xml' }))
    document.activeElement!.dispatchEvent(
      new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }),
    )
  })
  await keys('Escape')
  await desk.page.waitForSelector('.textNodeMarkdown:focus', { hidden: true })
  await begin.evaluate(end => end())
  // The picture stands right after 'snow', where the caret was at the paste, although the editor
  // had lost focus by then.
  await expect.poll(() => fileOf('p')).toMatch(/^Rain and snow!\[\]\(\S+\.svg\)$/)
  await press('Undo')
  await expect.poll(() => fileOf('p')).toBe('Rain and snow')
  await press('Redo')
  await expect.poll(() => fileOf('p')).toContain('.svg')

  // Takes the picture 9 pixels inside its corner and moves it by 3 pixels first, so that a drag
  // has begun before the longer way to the target.
  const drag = async (x: number, y: number) => {
    const image = await desk.page.waitForSelector(`${body('p')} img`)
    const box = (await image!.boundingBox())!
    await desk.page.mouse.move(box.x + 9, box.y + 9)
    await desk.page.mouse.down()
    await desk.page.mouse.move(box.x + 12, box.y + 12, { steps: 2 })
    await desk.page.mouse.move(x, y, { steps: 4 })
    await desk.page.mouse.up()
  }
  await edit('p')
  // A point just inside the left edge of the first line, so the drop falls before 'Rain'.
  const start = await desk.page.$eval(`${body('p')} p`, line => {
    const { left, top } = line.getBoundingClientRect()
    return [left + 1, top + 6] as const
  })
  await drag(...start)
  await expect.poll(() => fileOf('p')).toMatch(/^!\[\]\(\S+\.svg\)Rain and snow$/)
  expect(await nodes()).toHaveLength(2)
})

test('undo takes back a stretch of typing before it takes anything else', async () => {
  await desk.show([picture, text('g', 0, 0, 'a long script')])
  await expect.poll(() => fileOf('g')).toBe('a long script')
  await edit('g')
  await keys('Control', 'KeyA')
  await desk.page.keyboard.type('oops')
  // Going to another node ends the stretch of typing, so replacing the whole text by 'oops' is a
  // single step for the canvas's undo.
  await focus('fox')
  await expect.poll(() => fileOf('g')).toBe('oops')
  await press('Undo')
  await expect.poll(() => fileOf('g')).toBe('a long script')
  await press('Redo')
  await expect.poll(() => fileOf('g')).toBe('oops')
  expect(await nodes()).toHaveLength(2)

  // in the node, it goes on where the editor was left, in either view of it; an agent's words stay
  await edit('g')
  await keys('Control', 'KeyZ')
  await expect.poll(() => fileOf('g')).toBe('a long script')
  await keys('Control', 'End')
  await desk.page.keyboard.type('!')
  await press('Expand editor')
  await press('Source')
  await desk.page.waitForSelector('.sourceEditor [role=textbox]:focus')
  await keys('Control', 'End')
  await desk.page.keyboard.type('?')
  await press('Rich text')
  // '!' was typed in the rich text and '?' in the source, yet one history serves both: the first
  // undo takes '?', the second '!'.
  for (const before of ['a long script!', 'a long script']) {
    await keys('Control', 'KeyZ')
    await expect.poll(() => fileOf('g')).toBe(before)
  }
  await press('Collapse editor')
  // After the agent's write, Control+Z in the editor has nothing of its own to take back. The '!'
  // therefore lands on 'theirs', not on an older text.
  await call('g', 'setText', { text: 'theirs' })
  await edit('g')
  await keys('Control', 'KeyZ')
  await desk.page.keyboard.type('!')
  await expect.poll(() => fileOf('g')).toBe('theirs!')
  await keys('Escape')

  // so it is with what was written before the new text had a file
  const begin = await holdWrites(desk.page)
  await press('Add node')
  await desk.page.locator('[role=menu] ::-p-text(Text)').click()
  await desk.page.waitForSelector('.selected .text-body')
  await desk.page.keyboard.type('earlx')
  await desk.page.keyboard.press('Backspace')
  await desk.page.keyboard.type('y\rbird')
  await keys('Escape')
  await begin.evaluate(end => end())
  await expect.poll(written).toMatch(/^early\s*bird/)
  await press('Undo')
  await expect.poll(written).not.toContain('early')
  // Picture, first text and new text are all there, so undo took the early words and not the node
  // they were typed in.
  expect(await nodes()).toHaveLength(3)

  // the editor doesn't take it for typed again when it opens later
  const { id } = (await nodes()).at(-1)
  await call(id, 'setText', { text: 'An\n\nearly\n\nbird' })
  await edit(id)
  await desk.page.keyboard.type('!')
  await expect.poll(() => fileOf(id)).toBe('An\n\nearly\n\nbird!')
})

/** Goes to the documents with the node's text open there, or back to the canvas. */
async function showPanel(panel: 'canvas' | 'document') {
  const bar = ':is(:not([hidden]) > .canvas-strip, .document-panel:not([inert]))'
  const place = panel === 'canvas' ? 'first' : 'last'
  await desk.page.locator(`${bar} .panel-switcher > button:${place}-of-type`).click()
}
const openText = '.ext-view[data-active] .textNodeMarkdown'

test('whoever writes, undo goes back one writer at a time, and redo returns it all', async () => {
  await desk.show([picture, text('w', 0, 0, 'begun')])
  await expect.poll(() => fileOf('w')).toBe('begun')
  const typeAtEnd = async (word: string) => {
    await keys('Control', 'End')
    await desk.page.keyboard.type(` ${word}`)
  }
  // Each writer adds a space and its word to the text as it stands, and leaves the editor it used,
  // so that the next writer and the canvas's undo start from the same place.
  const writers = {
    async typed(word: string) {
      await edit('w')
      await typeAtEnd(word)
      await keys('Escape')
    },
    async documents(word: string) {
      await showPanel('document')
      await desk.page.locator(`${openText}[contenteditable=true]`).click()
      await typeAtEnd(word)
      await showPanel('canvas')
    },
    agent: async (word: string) => call('w', 'setText', { text: `${await fileOf('w')} ${word}` }),
    async model(word: string) {
      await call('w', 'setConfig', { prompt: `!say ${await fileOf('w')} ${word}` })
      await call('w', 'generateText')
      await expect.poll(() => status('w')).toBe('succeeded')
    },
  }
  // Opens the node's text among the documents once, by searching for its id. It stays open there,
  // so the documents writer only has to switch panels.
  await showPanel('document')
  await desk.page.waitForSelector('.editor-empty')
  await keys('Control', 'KeyP')
  await desk.page.keyboard.type(own('w'))
  await desk.page.waitForSelector('[role=option]')
  await keys('Enter')
  await desk.page.waitForSelector(openText)
  await showPanel('canvas')

  // Over the thirteen turns, each of the four writers follows each of the others exactly once,
  // which is all twelve ordered pairs. No writer comes twice in a row, so every turn has to be an
  // undo step of its own.
  const order = 'typed documents agent typed agent model documents model typed model agent documents typed'
  const states = ['begun']
  // The number keeps the words apart, and the states grow as 'begun', 'begun typed0', 'begun
  // typed0 documents1'. Waiting for the file each time keeps a writer from starting on an older
  // text.
  for (const [index, writer] of order.split(' ').entries()) {
    await writers[writer as keyof typeof writers](writer + index)
    states.push(`${states.at(-1)} ${writer}${index}`)
    await expect.poll(() => fileOf('w')).toBe(states.at(-1))
  }
  // The last state is the present one, so undo starts at the one before it. Redo likewise skips
  // the first.
  for (const state of states.slice(0, -1).reverse()) {
    await press('Undo')
    await expect.poll(() => fileOf('w')).toBe(state)
  }
  for (const state of states.slice(1)) {
    await press('Redo')
    await expect.poll(() => fileOf('w')).toBe(state)
  }
  await showPanel('document')
  await expect.poll(() => desk.page.$eval(openText, ({ textContent }) => textContent)).toBe(states.at(-1))
})

test('a model writes from references, and what it has written stays when it stops, until it is undone; presets feed other nodes', async () => {
  const maker = {
    id: own('maker'),
    type: 'remote-imageGenerationNode',
    position: { x: 1000, y: 0 },
    data: {},
  }
  const edges = [wire('idea', 'e'), { ...wire('fox', 'e'), sourceHandle: 'image' }]
  await desk.show([picture, text('idea', -420, 420, 'a fox'), text('e', 0, 0, ''), maker], { edges })
  await press('Let AI write it')
  await desk.page.waitForSelector('.richInput:focus')
  await desk.page.keyboard.type('!say Once upon a time')
  await press('Generate')
  await expect.poll(() => fileOf('e')).toBe('Once upon a time')
  await expect.poll(() => status('e')).toBe('succeeded')

  await press('Save as prompt preset')
  await focus('maker')
  await press('Prompt presets')
  await expectAccessible(desk.page)
  await control(desk.page, 'My prompts', 'tab').click()
  await press('Add to canvas')
  await expect
    .poll(async () => (await call('maker', 'getReferences')).references)
    .toMatchObject([{ available: true }])
  await expect.poll(async () => fileOf((await nodes()).at(-1).id)).toBe('Once upon a time')

  // the picture comes by a merge of the canvas, whose file has no texts
  await call('maker', 'generateImage')
  // Typing begins while the picture is being made and goes on after it has come. Both ' at' and '
  // dusk' must survive the change to the canvas.
  await focus('idea')
  await edit('idea')
  await desk.page.keyboard.type(' at')
  await expect.poll(() => status('maker')).toBe('succeeded')
  await desk.page.keyboard.type(' dusk')
  await expect.poll(() => fileOf('idea')).toBe('a fox at dusk')
  await keys('Escape') // else undo would begin with these words

  const write = async (prompt: string) => {
    await call('e', 'setConfig', { prompt })
    await call('e', 'generateText')
  }
  await write('!fail 422')
  await expect.poll(() => status('e')).toBe('failed')
  // An attempt that fails before it writes anything leaves the former text alone.
  expect(await fileOf('e')).toBe('Once upon a time')
  await write('!say The end')
  await expect.poll(() => status('e')).toBe('succeeded')
  // One undo leads from 'The end' straight to the text before it, so the failed attempt left no
  // step behind.
  await press('Undo')
  await expect.poll(() => fileOf('e')).toBe('Once upon a time')
  await press('Redo')
  await expect.poll(() => fileOf('e')).toBe('The end')
  await write('!cut\n!long 60')
  await expect.poll(() => status('e')).toBe('failed')
  // This model stopped after it had begun to write. What arrived stays, and the file and the node
  // must agree on it.
  expect(await fileOf('e')).toBe((await call('e', 'getText', { limit: 16_000 })).text)
  expect((await fileOf('e'))!.match(/word1\b/g)).toHaveLength(1) // of four attempts, the last

  await write('!slow 60\n!say never')
  await call('e', 'cancelGeneration')
  await expect.poll(() => call('e', 'getGenerationStatus')).toMatchObject({ cancelled: true })
  await focus('e')
  await press('Remove node')
  await press('Undo')
  await expect.poll(() => shown('e')).toContain('word1')
  await focus('e')
  await edit('e')
  // The node has been removed and brought back, and its text still has its history: undo in the
  // editor goes back through what the model wrote earlier.
  for (const former of ['The end', 'Once upon a time']) {
    await keys('Control', 'KeyZ')
    await expect.poll(() => fileOf('e')).toBe(former)
  }
  await keys('Escape')

  // a connection that breaks while the page stays costs nothing that has arrived
  await desk.page.evaluate(() => {
    const ask = window.fetch
    // Lets requests through until the first ndjson reply, then puts the real fetch back, so just
    // one stream is broken. That reply keeps its status and headers, but its body fails after a
    // second, as a lost connection would.
    window.fetch = async (...request) => {
      const reply = await ask(...request)
      if (!reply.headers.get('content-type')?.includes('ndjson')) return reply
      window.fetch = ask
      const cut = new TransformStream({
        start: control => void setTimeout(() => control.error(new TypeError('network error')), 1000),
      })
      return new Response(reply.body!.pipeThrough(cut), reply)
    }
  })
  await write('!long 5000')
  await expect.poll(() => status('e')).toBe('failed')
  expect(await fileOf('e')).toContain('word3')
  await write('!say Once upon a time')
  await expect.poll(() => fileOf('e')).toBe('Once upon a time')

  // nobody can undo what a text became in the middle, once the page has gone
  await write('!long 5000')
  await expect.poll(() => shown('e')).toContain('word3')
  await desk.page.emulateCPUThrottling(16) // a slow page still hears that its streams have broken
  await desk.reload()
  await desk.page.emulateCPUThrottling(1)
  // The reload came in the middle of the writing, so the half-written text gives way to the last
  // whole one, in the view and in the file.
  await expect.poll(() => shown('e')).toBe('Once upon a time')
  expect(await fileOf('e')).toBe('Once upon a time')
  await write('!long 5000')
  await expect.poll(() => shown('e')).toContain('word3')
  await focus('e')
  await press('Remove node')
  await expect.poll(async () => (await nodes()).map(({ id }) => id)).not.toContain(own('e'))
  await press('Undo')
  // Removing the node while the model is still writing counts as the page's leaving did: undo
  // brings back the text from before that attempt, without the part that had arrived.
  await expect.poll(() => shown('e')).toBe('Once upon a time')
})
