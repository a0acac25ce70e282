/*
 * Drives the library of files beside the canvas in a real browser: upload, search, tags, moving,
 * renaming, deleting, dragging out, and characters made from pictures. The tests share one app and
 * page, and `begin` or `newProject` points the shared `project` at a fresh one, which `ask`,
 * `listed` and `stored` read at each call. `shown` and `nodes` tell what the page displays,
 * `stored` what the project really holds, and many checks compare the two sides. Several tests
 * hold back requests inside the page to catch it in the middle of its work.
 */
import { execFileSync } from 'node:child_process'
import { copyFileSync, existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { makeMedia } from '#media-core/testing/media'
import { expectAccessible } from '#tests/support/accessibility'
import { text } from '#tests/support/canvas-desk'
import { holdWrites } from '#tests/support/hold-writes'
import { libraryHands } from '#tests/support/library-hands'
import { openMediaDesk, type MediaDesk } from '#tests/support/media-desk'

let app: MediaDesk
let hands: ReturnType<typeof libraryHands>
/** Each test has one of its own, so that a second try begins as the first did. */
let project = ''
beforeAll(async () => {
  app = await openMediaDesk('?canvas&lang=en')
  hands = libraryHands(app.page)
  await app.signIn()
  await app.page.evaluate(() => {
    localStorage.clear() // of the canvas that was open before
    localStorage['quorvex.page-memory'] = Date.now() // or the main process's copy brings it back
  })
  await app.open()
  makeMedia(app.at('a.png'), 'testsrc2=s=320x240', ['-frames:v', '1'])
  // The three pictures have the same bytes, so only their names tell them apart.
  for (const copy of ['b.png', 'hero.png']) copyFileSync(app.at('a.png'), app.at(copy))
  // Without this pixel format the encoder may choose one that the browser can't play.
  makeMedia(app.at('film.mp4'), 'smptebars=s=320x180:d=1', ['-pix_fmt', 'yuv420p'])
  makeMedia(app.at('sound.mp3'), 'sine=d=1')
  writeFileSync(app.at('notes.txt'), 'A fox')
})
// The errors are looked at after closing, so those that come up while the app shuts down count as
// well.
afterAll(async () => {
  await app[Symbol.asyncDispose]()
  expect(app.errors).toEqual([])
})

/**
 * The path stands in quotes, so names with spaces and brackets such as `a (2).png` work too.
 */
const entry = (path: string) => `.asset-entry[data-path="${path}"]`
/**
 * Sorted by character code, whatever the order on screen: `a (2).png` comes before `a.png`, as a
 * space comes before a dot.
 */
const shown = () =>
  app.page.$$eval('.asset-entry', all => all.map(one => one.getAttribute('data-path')).sort())
/**
 * Nodes of a canvas that is inert don't count.
 */
const nodes = () => hands.count('.canvas:not([inert]) .vue-flow__node')
/**
 * Further parameters follow `project`, so `query` has to begin with `&`.
 */
const ask = <Reply>(method: string, query = '', body?: object) =>
  app.ask<Reply>(method, `files?project=${project}${query}`, body)
const listed = async () => (await ask<{ entries: { path: string; revision: string }[] }>('GET')).entries
const stored = async () => (await listed()).map(({ path }) => path)

async function newProject() {
  const made = await app.ask<{ project: { id: string } }>('POST', 'projects', { name: crypto.randomUUID() })
  project = made.project.id
}

/** A canvas with a text, and beside it the library with these files. */
async function begin(...names: string[]) {
  await newProject()
  // The second canvas gives the project another tab, which the test on moving files switches to.
  await ask('PUT', '&exclusive=1&path=other.json', { quorvexCanvas: true, nodes: [], edges: [] })
  await app.show('main.json', { nodes: [text('Notes', 900, 0, 'A fox')] }, project)
  await hands.press('Asset library', 'Create')
  await app.upload('Upload assets', ...names)
  // Waits for the last name only, so that one must not be given twice: its first copy would
  // already end the wait.
  await app.page.waitForSelector(entry(names.at(-1)!))
}

async function makeFolder(name: string) {
  await hands.press('Create')
  await hands.pick('New folder')
  await hands.enter(name)
  await app.page.waitForSelector(entry(name))
}

async function dragOut(path: string, to: [number, number]) {
  const before = await nodes()
  // The entry has to be drawn already, as there is no box to grab otherwise. The drag starts
  // inside the tile, 40 to the right and 55 down from its corner.
  const { x, y } = (await (await app.page.$(entry(path)))!.boundingBox())!
  await app.drag([x + 40, y + 55], to)
  await expect.poll(nodes, { message: path }).toBe(before + 1)
}

/**
 * Without items the menu is left open, which the test with the replaced film makes use of.
 */
async function menu(path: string, ...items: string[]) {
  await app.page.locator(entry(path)).click({ button: 'right' })
  await hands.pick(...items)
}

/**
 * Turns on multiple selection itself, so it is meant for a list where that is still off.
 */
async function tick(...names: string[]) {
  await hands.press('Select multiple')
  for (const name of names) await hands.named('checkbox', name).click()
}

test('files are uploaded, found, tagged, previewed and dragged onto the canvas', async () => {
  const { page } = app
  await begin('a.png', 'a.png', 'film.mp4', 'sound.mp3', 'notes.txt')
  expect(await shown()).toEqual(expect.arrayContaining(['a (2).png', 'a.png', 'film.mp4', 'sound.mp3']))
  // The open canvas is a file of the project as well, but the library must not offer it as an
  // asset.
  expect(await shown()).not.toContain('main.json')

  await hands.press('Search assets')
  // In capitals on purpose: the search has to find the lower-case endings.
  await page.keyboard.type('PNG')
  await expect.poll(shown).toEqual(['a (2).png', 'a.png'])
  await page.keyboard.press('Escape')

  // Undo has to take the tag off and redo to put it back, or the filter by Scene below would not
  // find the film.
  await hands.press('Tags · film.mp4', 'Scene')
  await hands.named('button', 'Undo', '.tag-panel').click()
  await hands.gone('.tag-panel__choices [aria-pressed=true]')
  await hands.named('button', 'Redo', '.tag-panel').click()
  await page.waitForSelector('.tag-panel__choices [aria-pressed=true]')
  await page.keyboard.press('Escape')
  await hands.press('Filter', 'Scene')
  await expect.poll(shown).toEqual(['film.mp4'])
  await hands.press('Reset')
  await page.keyboard.press('Escape')

  const previews = {
    'a.png': '.el-image-viewer__img',
    'film.mp4': '.media-viewer video',
    'sound.mp3': '.asset-sound audio',
  }
  for (const [path, player] of Object.entries(previews)) {
    await page.locator(entry(path)).click({ count: 2 })
    // `currentSrc` stays empty until the element has chosen a source, so this waits for more than
    // the bare player.
    await page.waitForFunction(
      player => document.querySelector<HTMLMediaElement & HTMLImageElement>(`${player}`)?.currentSrc,
      {},
      player,
    )
    // Leaves the sound's player open and ends the loop, so the sound has to stay last in
    // `previews`.
    if (path === 'sound.mp3') break
    await page.keyboard.press('Escape')
    await hands.gone(player)
  }
  await expectAccessible(page, '.canvas-sidebar')

  // Two to a row, so that no drop hits the one before: the four land at 480/380, 880/380, 480/610
  // and 880/610.
  for (const [index, path] of ['a.png', 'film.mp4', 'sound.mp3', 'notes.txt'].entries())
    await dragOut(path, [480 + 400 * (index % 2), 380 + 230 * (index >> 1)])
})

test('files are sorted singly and together, and what is in use or has changed stays', async () => {
  const { page } = app
  await begin('a.png', 'a.png', 'film.mp4', 'sound.mp3')
  await makeFolder('Shots')
  await menu('a (2).png', 'Rename')
  await hands.enter('A')
  // Only `A` was typed, so the ending is kept. The entry's path stays `a (2).png`, and the steps
  // below go on using it.
  await hands.named('button', 'A.png', '.asset-list').wait()
  await menu('sound.mp3', 'Move to', 'Shots')
  await page.waitForSelector(entry('Shots/sound.mp3'))

  await hands.press('Select multiple')
  for (const path of ['a.png', 'a (2).png']) await page.locator(`${entry(path)} input`).click()
  await hands.press('Download')
  const archive = join(app.desk.downloads, 'Assets.zip')
  await expect.poll(() => existsSync(archive)).toBe(true)
  // Compared in lower case: the two names have to differ even then, or one file would replace the
  // other when unpacked on a disk that ignores case.
  expect(execFileSync('unzip', ['-Z1', archive], { encoding: 'utf8' }).toLowerCase()).toBe(
    'a.png\na (2).png\n',
  )
  // The selection has to outlast the download, since nothing is ticked again here.
  await hands.press('Add to')
  await hands.pick('Shots')
  await hands.gone('.asset-batch-bar')
  expect((await stored()).filter(path => /^Shots\/.*png/.test(path))).toHaveLength(2)

  // Ticking the folder takes in what lies in it: the sound and both pictures go, while the
  // folder's own entry stays.
  await tick('Shots')
  await hands.press('Delete')
  await hands.named('button', 'Delete', '.fx-confirm').click()
  await hands.gone('.asset-batch-bar')
  expect((await stored()).filter(path => path.startsWith('Shots'))).toEqual(['Shots'])

  // The menu is opened first and the film then replaced behind the page's back. The page so asks
  // to move a revision that is gone, which has to end in an error and leave the new file where it
  // is.
  await menu('film.mp4')
  await hands.named('menuitem', 'Move to').wait()
  const { revision } = (await listed()).find(({ path }) => path === 'film.mp4')!
  await ask('POST', '', { operation: 'remove', path: 'film.mp4', revision })
  await ask('PUT', '&exclusive=1&path=film.mp4', { another: 'film' })
  await hands.pick('Move to', 'Shots')
  await page.waitForSelector('.el-message--error')
  expect(await stored()).toContain('film.mp4')
})

test('files that are moved while another canvas opens all arrive', async () => {
  const { page } = app
  await begin('a.png', 'film.mp4', 'sound.mp3')
  await makeFolder('Shots')
  await hands.press('Select multiple')
  for (const path of ['a.png', 'film.mp4', 'sound.mp3']) await page.locator(`${entry(path)} input`).click()

  // the first stays under way until the user has pressed the other canvas
  await page.evaluate(() => {
    const { fetch } = window
    const pressed = Promise.withResolvers<void>()
    // Puts the release on `window`, where a later `evaluate` can reach it.
    Object.assign(window, { goOn: pressed.resolve })
    window.fetch = async (address, init) => {
      // Wrapping the body in a `Response` reads it as text whatever its kind, and a missing one as
      // empty. Only the request that names `Shots/a.png` is held, the others pass straight
      // through.
      if ((await new Response(init?.body).text()).includes('Shots/a.png')) await pressed.promise
      return fetch(address, init)
    }
  })
  await hands.press('Move to')
  await hands.pick('Shots')
  await hands.named('tab', 'other').click()
  await page.evaluate(() => (window as unknown as { goOn(): void }).goOn())
  await page.waitForSelector('[role=tab][aria-selected=true]::-p-text(other)')
  await expect.poll(async () => (await stored()).filter(path => path.startsWith('Shots/'))).toHaveLength(3)
})

test('files that wait until a canvas is copied can be stopped, and stay', async () => {
  const { page } = app
  await begin('a.png', 'film.mp4')
  await makeFolder('Shots')
  // Holds the copying of the canvas under way, so that the move asked for below has to wait behind
  // it.
  const goOn = await holdWrites(page)
  await hands.named('tab', 'main').click({ button: 'right' })
  await hands.pick('Duplicate canvas')
  await tick('a.png', 'film.mp4')
  await hands.press('Move to')
  await hands.pick('Shots')
  await hands.named('button', 'Stop', '.file-work').click()
  await hands.gone('.file-work')
  // Let go only after the stop: a move that was still queued would now run, and the files would be
  // missing from their old place below.
  await goOn.evaluate(goOn => goOn())
  await page.waitForSelector('[role=tab][aria-selected=true]::-p-text(main copy)')
  expect(await stored()).toEqual(expect.arrayContaining(['a.png', 'film.mp4']))
})

test('a folder is renamed around an open canvas, whose undo keeps its files in place', async () => {
  const { page } = app
  const image = { dataType: 'IMAGE', value: { url: 'a.png', mimeType: 'image/png' } }
  const picture = {
    id: 'p',
    type: 'remote-imageNode',
    position: { x: 700, y: 0 },
    data: { outputs: { image } },
  }
  await begin('a.png')
  await makeFolder('Shots')
  // This canvas lies in the folder and uses `a.png` from outside it, so both renaming the folder
  // and moving the picture concern it.
  await app.show('Shots/inner.json', { nodes: [picture, text('kept', 700, 700)] }, project)
  await hands.press('Asset library')
  await menu('Shots', 'Delete')
  await hands.named('button', 'Delete', '.fx-confirm').click()
  await page.waitForSelector('.el-message--error') // it only looks empty

  await page.click('[data-id=p] .content-card')
  // From here on only the undo history refers to `a.png`.
  await page.keyboard.press('Backspace')
  await expect.poll(nodes).toBe(1)
  await menu('Shots', 'Rename')
  await hands.enter('Scenes')
  await page.waitForSelector(entry('Scenes'))
  const saved = async () => (await ask<{ nodes: unknown[] }>('GET', '&path=Scenes/inner.json')).nodes
  // Asked once, without polling: the removal of the node has to be in the file by the time the
  // folder has its new name.
  expect(await saved()).toHaveLength(1)

  await menu('a.png', 'Move to', 'Scenes')
  await hands.says('A canvas or its undo history still uses this file')
  // A click on the canvas takes the focus from the library, so that the undo reaches the canvas.
  await page.mouse.click(1200, 700)
  await app.press('Control', 'z')
  // The undo brings the picture back, 1 + 1 = 2 nodes, and has to be saved under the new folder
  // name without the old path coming back to life.
  await expect.poll(saved).toHaveLength(2)
  expect(await stored()).not.toContain('Shots/inner.json')
})

test('one file in use keeps no others from going, and is named', async () => {
  const { page } = app
  await begin('a.png', 'b.png', 'film.mp4')
  // A text that shows `b.png`. It is deleted along with the picture, so this use must not keep the
  // picture back.
  await ask('POST', '', {
    operation: 'write',
    path: 'shots.md',
    content: '![](b.png)',
    encoding: 'text',
    mime: 'text/markdown',
    revision: null,
  })
  const image = { dataType: 'IMAGE', value: { url: 'a.png', mimeType: 'image/png' } }
  const node = { type: 'remote-imageNode', position: { x: 700, y: 0 }, data: { outputs: { image } } }
  // Here a canvas uses `a.png` and isn't among the files to be deleted, so this one has to stay.
  await app.show('second.json', { nodes: [{ id: 'p', ...node }] }, project)
  await hands.press('Asset library')
  await page.waitForSelector(entry('b.png'))
  await tick('a.png', 'b.png', 'film.mp4', 'shots.md') // the text shows one of them
  await hands.press('Delete')
  await hands.named('button', 'Delete', '.fx-confirm').click()
  await hands.says('Unchanged: a.png. A canvas or its undo history still uses this file')
  await hands.gone(entry('film.mp4'))
  // What couldn't go stays ticked.
  await hands.named('button', '1 selected').wait()
  expect(await stored()).toEqual(expect.not.arrayContaining(['b.png', 'film.mp4']))
  await page.click('.el-message__closeBtn')
})

test('a new file shows at once behind the others of its folder, and nothing moves under the user’s hand', async () => {
  const { page } = app
  await begin('a.png')
  // Reads the total from the heading, since the list doesn't draw all its entries at once.
  const count = () => page.evaluate(() => Number(/Assets · (\d+)/.exec(document.body.innerText)?.[1]))
  async function arrive(...paths: string[]) {
    // The goal is fixed before the files are written: if the heading says 1, fifty new files make
    // it wait for 51.
    const total = (await count()) + paths.length
    for (const path of paths) await ask('PUT', `&exclusive=1&path=${path}`, {})
    // the page may still be on its way to where it hears of them
    await expect.poll(() => (app.tellOfFiles(project), count()), { interval: 500 }).toBe(total)
  }
  // The names run from 10 to 59, all with two digits, so sorting them as text or as numbers gives
  // the same order.
  await arrive(...Array.from({ length: 50 }, (_, at) => `shots/${at + 10}.txt`))
  await page.$eval('.asset-list', list => (list.scrollTop = 500))
  await page.waitForSelector(entry('shots/25.txt'))
  await page.hover(entry('shots/25.txt'))
  // Rounded, so that fractions of a pixel don't count as movement.
  const place = () =>
    page.$eval(entry('shots/25.txt'), tile => {
      const { x, y } = tile.getBoundingClientRect()
      return [x, y].map(Math.round)
    })
  const before = await place()
  // a row above it, and one that would come first in its folder
  await arrive('b.txt', 'c.txt', 'd.txt', 'e.txt', 'shots/1.txt')
  expect(await place()).toEqual(before)
  // Here the place is polled, as the tile may be off for a moment while the list draws its new
  // part.
  await arrive(...Array.from({ length: 40 }, (_, at) => `f${at}.txt`)) // more than the list draws at a time
  await expect.poll(place).toEqual(before)
  await page.$eval('.asset-list', list => (list.scrollTop = list.scrollHeight))
  await page.waitForSelector(entry('shots/1.txt'))
  // By name `1.txt` would stand before `10.txt`. It comes last because it arrived after the others
  // were on show.
  expect((await hands.texts('.is-tile')).at(-1)).toBe('1.txt')
})

test('the files of a slow upload come one by one, and the page doesn’t go before they are there', async () => {
  const { page } = app
  await begin('a.png')
  // Turns a refusal into its message, as a rejected promise would make `evaluate` throw.
  const save = () =>
    page.evaluate(() =>
      window.quorDesktop!.flushSave().then(
        () => 'saved',
        (error: Error) => error.message,
      ),
    )
  // A function can't be copied out of the page, so a handle to `resolve` is kept and called later.
  const line = await page.evaluateHandle(() => {
    const { send } = XMLHttpRequest.prototype
    const { promise, resolve } = Promise.withResolvers<void>()
    let sent = 0
    XMLHttpRequest.prototype.send = function (body) {
      // `sent` is 0 for the first upload, which goes out at once, and the later ones wait for the
      // promise. The outer function can't be an arrow, since `send` needs the request as `this`.
      if (sent++) void promise.then(() => send.call(this, body))
      else send.call(this, body)
    }
    return resolve
  })
  await hands.press('Create')
  await app.upload('Upload assets', 'notes.txt', 'film.mp4', 'b.png')
  await page.waitForSelector(entry('notes.txt'))
  // `film.mp4` and `b.png` are still held back, and the message has to give their number.
  expect(await save()).toContain('2')
  expect(await stored()).not.toContain('b.png')
  // Takes the name while the upload of `b.png` is waiting. The upload then has to turn to `b
  // (2).png` and leave this content alone.
  await ask('PUT', '&exclusive=1&path=b.png', { another: 'writer' })
  await line.evaluate(goOn => goOn())
  await page.waitForSelector(entry('b (2).png'))
  expect(await ask('GET', '&path=b.png')).toEqual({ another: 'writer' })
  expect(await save()).toBe('saved')
})

test("a node's picture and text are saved while the sidebar is closed, never over another file", async () => {
  const { page } = app
  await begin('a.png', 'film.mp4')
  await makeFolder('Scenes')
  await dragOut('a.png', [480, 380])
  await dragOut('film.mp4', [880, 380])
  await hands.press('Asset library')
  await hands.gone('.canvas-sidebar')
  await page.click('[data-id=Notes] .node-head', { button: 'right' })
  await hands.pick('Save to library')
  await hands.named('button', 'Scenes').click()
  await expectAccessible(page, '.save-asset')
  await hands.press('Save')
  await hands.gone('.save-asset')
  expect(await stored()).toContainEqual(expect.stringMatching(/^Scenes\/Notes\.(md|txt)$/))

  await page.mouse.click(1300, 780)
  await page.locator('.vue-flow__node-remote-imageNode .content-card').click()
  await hands.press('Save to library')
  // The name is taken. The error has to leave the dialog open, since the next name is typed into
  // the same one.
  await hands.enter('a.png')
  await page.waitForSelector('.el-message--error')
  await hands.enter('hero.png')
  await hands.gone('.save-asset')
  expect(await stored()).toContain('hero.png')

  await page.mouse.click(1300, 700)
  await hands.press('Asset library', 'Search assets')
  await page.keyboard.type('.mp4')
  // The name of the file under `assets/` isn't known beforehand, so it is looked up. Its entry has
  // to lead back to the video node.
  await menu(
    (await stored()).find(path => /^assets\/.*\.mp4$/.test(path))!,
    'Show its node',
  )
  await page.waitForSelector('.vue-flow__node-remote-videoNode.selected')
})

test('a character made in one project is used in another, one undo step each time', async () => {
  const { page } = app
  await begin('a.png', 'b.png', 'hero.png')
  // `newProject` overwrites `project`, so the first one is kept for the last check: deleting the
  // character must not have taken `hero.png` from where it came.
  const home = project
  await hands.press('My characters', 'Choose from library')
  for (const name of ['a.png', 'b.png', 'hero.png'])
    await hands.named('button', name, '.character-import').click()
  await hands.named('button', 'Save as character', '[aria-label="Choose from library"]').click()
  await hands.enter('Mia')
  await hands.says('3 images')
  await hands.gone('.character-import')
  await expectAccessible(page, '[aria-label="My characters"]')

  await newProject()
  const maker = { id: 'maker', type: 'remote-imageGenerationNode', position: { x: 1400, y: -100 }, data: {} }
  await app.show('other.json', { nodes: [maker] }, project)
  await hands.press('My characters', 'Add to canvas')
  await expect.poll(app.labels).toEqual(expect.arrayContaining(['Mia 1.png', 'Mia 2.png', 'Mia 3.png']))
  await app.settled(stored)
  await app.press('Control', 'z')
  // One undo takes back all three pictures and leaves only `maker`.
  await expect.poll(nodes).toBe(1)

  await page.click('[data-id=maker] .node-head')
  await hands.press('Characters')
  await page.waitForSelector('.character-choices button')
  await page.keyboard.press('Escape')
  // The character has three pictures: 3, then 6, and the third time only two of them still fit,
  // which makes 8 and not 9.
  for (const wires of [3, 6, 8]) {
    // the model takes eight
    await hands.press('Characters')
    await page.locator('.character-choices button').click()
    await hands.gone('.character-choices')
    await expect.poll(() => hands.count('.vue-flow__edge')).toBe(wires)
  }
  await app.settled(stored)
  await page.mouse.click(1300, 850)
  await app.press('Control', 'z')
  // `maker` and the pictures of the first two rounds, 1 + 3 + 3 = 7. One undo has removed the
  // whole last round.
  await expect.poll(nodes).toBe(7)

  const board = { id: 'board', type: 'remote-storyboardNode', position: { x: 0, y: 0 }, data: {} }
  await app.show('board.json', { nodes: [board] }, project)
  await page.click('[data-id=board] .node-head')
  await hands.press('Assets', 'Characters')
  await page.locator('.character-choices button').click()
  await page.waitForSelector('.tiles [title^=Mia][aria-selected=true]')

  await hands.press('My characters', 'Delete')
  const characters = () => hands.count('.character-cards > li')
  // Counted while the question is still open, before anything is deleted.
  const before = await characters()
  await hands.named('button', 'Delete', '.fx-confirm').click()
  await expect.poll(characters).toBe(before - 1)

  // who names one and leaves at once has saved it
  await page.$eval('.vue-flow__node-remote-imageNode', node =>
    node.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true })),
  )
  await hands.pick('Save as character')
  // Delays each request by 300 ms, so the character is still being saved when the reload is asked
  // for. The original is kept first, or the replacement would call itself.
  await page.evaluate(() => {
    const send = fetch
    window.fetch = async (address, init) => {
      await new Promise(resolve => setTimeout(resolve, 300))
      return send(address, init)
    }
  })
  await hands.enter('Tom')
  // The wait for the navigation starts before the reload, which could otherwise be over unnoticed.
  // `void` keeps `evaluate` from waiting for a promise that goes away with the page.
  await Promise.all([page.waitForNavigation(), page.evaluate(() => void window.quorDesktop!.reload())])
  // An array of one matches only a list of one, so Mia must not be in it any more.
  expect(await ask('GET', '&path=assets/characters.json')).toMatchObject({ items: [{ name: 'Tom' }] })
  project = home
  expect(await stored()).toContain('hero.png')
})

test('of several files the good ones arrive, and what is added to the canvas lands free, in view and selected', async () => {
  const { page } = app
  writeFileSync(app.at('plan.pdf'), '%PDF-1.4')
  await begin('a.png')
  await hands.press('Create')
  // The file that is refused comes first, so this also shows that it doesn't stop the one after
  // it.
  await app.upload('Upload assets', 'plan.pdf', 'b.png')
  await hands.says("Couldn't upload plan.pdf. This file type isn't supported")
  await page.waitForSelector(entry('b.png'))

  for (const name of ['a.png', 'b.png', 'a.png']) {
    const before = await nodes()
    await menu(name, 'Add to canvas')
    await expect.poll(nodes).toBe(before + 1)
    // Waits until the new node is the only one selected, which means the earlier selection is
    // gone, and lies wholly within the window.
    await page.waitForFunction(
      name => {
        const selected = document.querySelectorAll('.vue-flow__node.selected')
        const box = selected[0]?.getBoundingClientRect()
        const isSeen =
          box && box.left > 0 && box.top > 0 && box.right < innerWidth && box.bottom < innerHeight
        return selected.length === 1 && selected[0]!.textContent.includes(name) && isSeen
      },
      {},
      name,
    )
  }
  const overlaps = await page.$$eval('.vue-flow__node', all => {
    const boxes = all.map(node => node.getBoundingClientRect())
    // Compares each node only with those after it, so each pair once: four nodes make 3 + 2 + 1 =
    // 6 pairs. Edges that merely touch, such as a right of 100 and a left of 100, don't count as
    // an overlap.
    return boxes.filter((a, index) =>
      boxes
        .slice(index + 1)
        .some(b => a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom),
    ).length
  })
  expect(overlaps).toBe(0)
})
