import { rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { KeyInput } from 'puppeteer-core'
import { afterAll, expect, test } from 'vitest'
import { expectAccessible } from '#tests/support/accessibility'
import { takeCanvasChannel } from '#tests/support/canvas-channel'
import { text, wire } from '#tests/support/canvas-desk'
import { drawPicture, openPictureDesk, pictureNode } from '#tests/support/picture-desk'
import { pressKeys } from '#tests/support/press-keys'

/* eslint-disable @typescript-eslint/no-explicit-any -- a test reads just what it expects */

const desk = await openPictureDesk()
afterAll(() => desk[Symbol.asyncDispose]())
const { call, nodes, press } = desk
await desk.put('fox.png', drawPicture('testsrc2=s=320x320'))
const picture = pictureNode('fox', -420, 0, 'fox.png')

const TABLE = `## Scene 1 Den
| seconds | segment | shot size | description | dialogue |
|--|--|--|--|--|
| 2 | A | Wide | A fox wakes | |
| 3.5 | A | Wide | It stretches | Fox: What a long, long night this has been, my friends |
| 4 | | Close-up | It leaves | |`

let board = ''
const read = () => call(board, 'getStoryboard')
const descriptions = async () => (await read()).shots.map((shot: any) => shot.description)
const bound = async () => (await nodes()).filter(node => node.storyboardBinding)
const prompts = async () => (await bound()).map(({ prompt }) => prompt.split('\n')[0])
const cell = (row: number, label: string) =>
  `.shot-row:nth-child(${row} of .shot-row) [aria-label="${label}"]`
const issue = () => desk.page.$eval('.storyboard [role=alert]', ({ textContent }) => textContent.trim())

async function onCanvas(...names: KeyInput[]) {
  await desk.page.evaluate(() => (document.activeElement as HTMLElement).blur())
  for (const name of names) await desk.page.keyboard.down(name)
  for (const name of names.reverse()) await desk.page.keyboard.up(name)
}
const undo = () => onCanvas('Control', 'KeyZ')

async function typeInto(selector: string, words: string) {
  await desk.page.locator(selector).click({ count: 3 })
  await desk.page.keyboard.type(words)
}

const fromFox = [{ ...wire('fox', 'script'), sourceHandle: 'image' }]
/** A canvas and a board for one journey, so that a second try finds nothing of the first. */
async function openBoard(edges: object[] = []) {
  await desk.show([picture, text('script', 0, 0, TABLE)], { edges })
  await desk.page.waitForSelector('[data-id=script] .text-body')
  board = (await call('script', 'createStoryboard')).storyboardNodeId
  await desk.page.waitForSelector('.shot-row')
  await desk.focus(board)
}

test('a table in a text becomes a storyboard, which is edited in place', async () => {
  await desk.show([picture, text('script', 0, 0, TABLE)], { edges: fromFox })
  await desk.focus('script')
  await press('Generate storyboard')
  await desk.page.waitForSelector('.shot-row')
  board = (await nodes()).at(-1).id
  expect(await read()).toMatchObject({
    references: [{ nodeId: 'fox' }],
    videoUnits: [{ duration: 5.5 }, { duration: 4 }],
  })
  await desk.focus(board)
  await expectAccessible(desk.page)

  await typeInto(cell(1, 'Description'), 'A fox | "wakes"')
  await desk.page.mouse.click(700, 850) // the pane
  await expect.poll(descriptions).toEqual(['A fox | "wakes"', 'It stretches', 'It leaves'])
  await typeInto(cell(1, 'Duration'), '700\n')
  await expect.poll(issue).toContain('600 seconds')
  expect(await desk.page.$eval(cell(1, 'Duration'), field => (field as HTMLInputElement).value)).toBe('2')
  await typeInto(cell(3, 'Description'), 'It runs')
  await desk.reload()
  await expect.poll(descriptions).toContain('It runs')

  await desk.focus(board)
  for (const row of await desk.page.$$('.shot-row')) {
    await row.hover()
    const isHit = await row.$eval('.grip', grip => {
      const { x, y, width, height } = grip.getBoundingClientRect()
      return grip.contains(document.elementFromPoint(x + width / 2, y + height / 2))
    })
    expect(isHit, 'also beside a port, a press on the handle is for the shot').toBe(true)
  }
  await desk.page.evaluate(() => {
    const [first, , last] = document.querySelectorAll('.shot-row')
    const init = {
      bubbles: true,
      dataTransfer: new DataTransfer(),
      clientY: first!.getBoundingClientRect().top,
    }
    last!.querySelector('.grip')!.dispatchEvent(new DragEvent('dragstart', init))
    first!.dispatchEvent(new DragEvent('drop', init))
  })
  await expect.poll(descriptions).toEqual(['It runs', 'A fox | "wakes"', 'It stretches'])
  await undo()
  await expect.poll(descriptions).toEqual(['A fox | "wakes"', 'It stretches', 'It runs'])

  await press('Columns')
  await desk.page.locator('[aria-label="New column name"]').fill('Notes')
  await press('Add column')
  await desk.page.keyboard.press('Escape')
  await typeInto(cell(2, 'Notes'), 'two\nlines')
  await press('Settings')
  await desk.page.keyboard.press('Escape')
  await expect.poll(async () => Object.values((await read()).shots[1].custom)).toEqual(['two\nlines'])

  const file = join(tmpdir(), `${crypto.randomUUID()}.csv`)
  async function importFile(content: string) {
    writeFileSync(file, content)
    const [chooser] = await Promise.all([
      desk.page.waitForFileChooser(),
      desk.choose('Import', 'Import storyboard file'),
    ])
    await chooser.accept([file])
  }
  const { revision } = await read()
  await importFile('scene,sound\n"open')
  await expect.poll(issue).toContain('format')
  await importFile('x'.repeat(11 << 20))
  await expect.poll(issue).toContain('10 MB')
  await expect(call(board, 'importStoryboard', { text: '- a\n'.repeat(198) })).rejects.toThrow('最多 200 镜')
  await importFile((await call(board, 'exportStoryboard', { format: 'csv' })).text)
  await expect.poll(descriptions).toHaveLength(6)
  rmSync(file)
  await expect(call(board, 'setShots', { shots: [], revision })).rejects.toThrow('分镜已变化')
  await undo()
  await expect.poll(descriptions).toHaveLength(3)
})

test('a cell is kept while it is being typed in, and shows what is typed; one undo takes all of it back, and nothing of an agent’s', async () => {
  using channel = await takeCanvasChannel(desk.page)
  await openBoard()
  const agent = channel.conversation()
  await typeInto(cell(1, 'Description'), 'A wolf ')
  await expect.poll(descriptions).toContain('A wolf ')
  const [, { id }] = (await read()).shots
  const args = { operations: [{ op: 'update', id, changes: { description: 'It yawns' } }] }
  await agent('nodeTools', { nodeId: board, name: 'node:updateShots', args })
  await desk.page.keyboard.type('howls')
  await desk.page.locator(`[data-id="${board}"] .node-title`).click()
  await expect.poll(descriptions).toEqual(['A wolf howls', 'It yawns', 'It leaves'])
  await undo()
  await expect.poll(descriptions).toEqual(['A fox wakes', 'It yawns', 'It leaves'])
})

test('whoever undoes in a cell stays there, and goes back through all that was done before', async () => {
  await openBoard()
  const pressed = (...names: KeyInput[]) => pressKeys(desk.page, ...names)
  await typeInto(cell(1, 'Description'), 'A wolf howls')
  await pressed('Home')
  await desk.page.keyboard.type('So: ')
  await desk.page.locator(cell(2, 'Dialogue')).click()
  await pressed('Control', 'KeyA')
  await pressed('Backspace')
  const first = async () => (await descriptions())[0]
  await pressed('Control', 'KeyZ')
  for (const earlier of ['A wolf howls', 'A fox wakes']) {
    await pressed('Control', 'KeyZ')
    await expect.poll(first).toBe(earlier)
  }
  for (const later of ['A wolf howls', 'So: A wolf howls']) {
    await pressed('Control', 'Shift', 'KeyZ')
    await expect.poll(first).toBe(later)
  }
  await desk.page.waitForSelector(`${cell(2, 'Dialogue')}:focus`)

  const columns = [{ id: 'mood', label: 'Mood', type: 'option', options: ['Dark'] }]
  await call(board, 'setStoryboardColumns', { columns })
  const mood = async () => (await read()).shots[0].custom.mood
  await desk.page.focus(cell(1, 'Mood'))
  await desk.page.select(cell(1, 'Mood'), 'Dark')
  await expect.poll(mood).toBe('Dark')
  await pressed('Control', 'KeyZ')
  await expect.poll(mood).toBe(undefined)
})

test('undo in a name takes nothing out of the cell in which the user has typed before', async () => {
  await openBoard()
  await typeInto(cell(2, 'Dialogue'), 'It yawns')
  await desk.page.locator(`[data-id="${board}"] .node-title`).click({ count: 2 })
  await desk.page.waitForSelector('.node-head input:focus')
  await pressKeys(desk.page, 'Control', 'KeyZ')
  await pressKeys(desk.page, 'Enter')
  expect((await read()).shots[1].dialogue).toBe('It yawns')
})

test('the focus goes into panels and back, to a new shot and to the one after those that were deleted', async () => {
  await openBoard()
  const focused = () =>
    desk.page.evaluate(() => {
      const { ariaLabel, className, parentElement } = document.activeElement as HTMLElement
      const row = parentElement?.closest('.shot-row')?.querySelector('b')?.textContent
      return [row, ariaLabel ?? className]
    })
  await desk.page.focus('.shot-row .frame button')
  await desk.page.keyboard.press('Enter')
  await expect.poll(focused).toEqual([null, 'Shot 01'])
  await desk.page.keyboard.press('Escape')
  await expect.poll(focused).toEqual(['01', 'Edit shot'])
  await desk.press('Script') // with the mouse, the focus stays at the button
  await desk.page.waitForSelector('.sheet-panel')
  await desk.page.keyboard.press('Escape')
  await desk.page.waitForSelector('.sheet-panel', { hidden: true })

  await desk.page.focus('.storyboard footer button')
  await desk.page.keyboard.press('Enter')
  await expect.poll(focused).toEqual(['04', 'Description'])
  await desk.page.keyboard.type('It sleeps')
  await desk.page.focus('.shot-row [type=checkbox]')
  await desk.page.keyboard.press('Space')
  await desk.page.focus('.storyboard footer .danger')
  await desk.page.keyboard.press('Enter')
  await expect.poll(focused).toEqual(['01', 'Edit shot'])
  expect(await descriptions()).toEqual(['It stretches', 'It leaves', 'It sleeps'])

  await desk.page.keyboard.press('Enter')
  const tab = async (times: number) => {
    for (let left = times; left; left--) await desk.page.keyboard.press('Tab')
  }
  await expect.poll(focused).toEqual([null, 'Shot 01'])
  await tab(1) // on "Next shot"
  await desk.page.keyboard.press('Enter')
  await desk.page.waitForSelector('.sheet-panel[aria-label="Shot 02"]')
  await desk.page.focus('.sheet-panel footer button')
  await desk.page.keyboard.press('Enter')
  await expect.poll(descriptions).toEqual(['It stretches', 'It sleeps'])
  await desk.page.waitForSelector('.sheet-panel[aria-label="Shot 02"]')
  await pressKeys(desk.page, 'Control', 'KeyZ')
  await expect.poll(descriptions).toHaveLength(3)
  await desk.page.keyboard.press('Escape')
  await expect.poll(focused).toEqual(['03', 'Edit shot'])

  await call(board, 'setShots', { shots: [{}] })
  await desk.page.focus('.shot-row .frame button')
  await desk.page.keyboard.press('Enter')
  await expect.poll(focused).toEqual([null, 'Shot 01'])
  await desk.page.focus('.sheet-panel footer button')
  await desk.page.keyboard.press('Enter')
  await desk.page.waitForSelector('.storyboard footer button:focus')
  await desk.page.keyboard.press('Delete')
  expect(await descriptions()).toEqual([])
})

test('whoever goes from a shot’s panel to its node has chosen that', async () => {
  await openBoard()
  const chosen = () =>
    desk.page.$$eval('.vue-flow__node.selected .node-title', titles => titles.map(title => title.textContent))
  for (const shot of [1, 2, 3]) {
    await desk.focus(board)
    await desk.page.locator(`.shot-row:nth-child(${shot} of .shot-row) .frame button`).click()
    await desk.page.locator('.sheet-panel footer ::-p-text(Image)').click()
    await expect.poll(chosen).toEqual([`Shot ${shot} · Image`])
  }
})

test('its nodes follow the shots, unless their prompt was edited, and go back with undo', async () => {
  await openBoard(fromFox)
  await desk.choose('Create nodes', 'Image node')
  await expect.poll(prompts).toEqual(['Wide: A fox wakes.', 'Wide: It stretches.', 'Close-up: It leaves.'])
  const [first, second, third] = (await bound()).map(({ id }) => id)
  const ids = (await read()).shots.map((shot: any) => shot.id)
  const describe = (description: string) =>
    call(board, 'updateShots', {
      operations: ids.slice(0, 2).map((id: string) => ({ op: 'update', id, changes: { description } })),
    })

  await desk.focus(board) // the new nodes are in view
  await desk.page.locator('.shot-row .frame button').click()
  await desk.page.waitForSelector(`[data-id="${first}"].selected .richInput .imageReference`)
  await call(second, 'setPrompt', { prompt: 'my own' })
  const { shots, instruction } = await describe('Snow')
  expect(shots.map((shot: any) => shot.finalImagePrompt.edited)).toEqual([false, true, false])
  expect(instruction).toContain('镜头 2 的')
  expect(await prompts()).toEqual(['Wide: Snow.', 'my own', 'Close-up: It leaves.'])
  await undo()
  await expect.poll(prompts).toEqual(['Wide: A fox wakes.', 'my own', 'Close-up: It leaves.'])

  await desk.focus(board)
  await desk.page.locator('.shot-row:nth-child(2 of .shot-row) .states').click()
  await desk.page.waitForSelector('.final-prompt')
  await expectAccessible(desk.page)
  await press('Overwrite from storyboard')
  await expect.poll(prompts).toContain('Wide: It stretches.')
  await undo()
  await expect.poll(prompts).toContain('my own')
  await onCanvas('Control', 'Shift', 'KeyZ')
  await expect.poll(prompts).toContain('Wide: It stretches.')
  await press('Add assets')
  await press('Match by asset tags') // the shots have none
  await desk.page.waitForSelector('::-p-text(No matching assets)')
  await desk.page.locator('[role=option][title=fox]').click()
  await press('Use in all shots')
  await expect.poll(async () => (await bound())[0].prompt).toContain('{{ref 1}} fox')

  await desk.focus(first)
  await call(first, 'getConfig')
  await call(first, 'generateImage')
  const chips = () =>
    desk.page.$$eval('.shot-row .chip:first-child', all => all.map(chip => chip.textContent.trim()))
  await expect.poll(chips).toContain('Generating')
  await desk.reload()
  await expect.poll(chips).toEqual(['Done', 'Not generated', 'Not generated'])

  await desk.focus(third)
  await press('Remove node')
  await expect.poll(chips).toEqual(['Done', 'Not generated', 'Not created'])
  await desk.focus(board)
  await press('Remove node')
  await expect.poll(bound).toEqual([])
  expect((await call(first, 'getReferences')).references).toEqual([])
  await undo()
  await expect.poll(bound).toHaveLength(2)
  await undo()
  await expect.poll(chips).toEqual(['Done', 'Not generated', 'Not generated'])

  await desk.focus(board)
  await onCanvas('Control', 'KeyD')
  await expect
    .poll(() => call(board, 'listStoryboards'))
    .toMatchObject([{ imagesReady: 1 }, { imagesReady: 0, shots: 3 }])
  await onCanvas('Control', 'KeyA')
  await onCanvas('Control', 'KeyD')
  await expect
    .poll(async () => (await call(board, 'listStoryboards')).map((each: any) => each.imagesReady))
    .toEqual([1, 0, 1, 0])
})

test('a group of pictures becomes shots, and a screenplay the script of an empty board', async () => {
  const group = {
    id: 'g',
    type: 'canvasGroup',
    position: { x: 0, y: 0 },
    style: { width: '500px', height: '900px' },
    data: { label: 'g', assetKind: 'storyboard' },
  }
  const frame = (prompt: string, y: number) => ({
    id: prompt,
    type: 'remote-imageGenerationNode',
    parentNode: 'g',
    position: { x: 40, y },
    data: { prompt },
  })
  await desk.show([
    picture,
    group,
    frame('late', 480),
    frame('early', 40),
    text('play', -420, 420, 'INT. DEN\nFox: Hello'),
  ])
  await desk.page.locator('[data-id=g]').click({ offset: { x: 470, y: 200 } })
  await press('Turn into storyboard')
  await expect.poll(bound).toHaveLength(2)
  board = (await nodes()).at(-1).id
  await expect.poll(descriptions).toEqual(['early', 'late'])
  await call(board, 'setStoryboardColumns', {
    columns: [{ id: 'c', label: 'Cost', type: 'number', options: [] }],
  })
  await call(board, 'updateShots', { operations: [{ op: 'insert', shot: { assets: 'fox CHR-1, owl' } }] })
  expect((await call(board, 'matchStoryboardAssets')).shots[2]).toMatchObject({
    references: [{ nodeId: 'fox', role: 'character' }],
    missingAssets: ['owl'],
  })
  await expect(
    call(board, 'bindStoryboardReferences', { references: [{ nodeId: 'gone', role: 'prop' }] }),
  ).rejects.toThrow('素材已变化')
  await expect(call(board, 'sendStoryboardToClipEdit')).rejects.toThrow('请先完成分镜视频')
  expect(await call(board, 'copyStoryboardToNextEpisode')).toMatchObject({ episode: 2 })

  board = (await call('play', 'createStoryboard')).storyboardNodeId
  await expect.poll(read).toMatchObject({ screenplay: 'INT. DEN\nFox: Hello', shots: [] })
  await desk.focus(board)
  await desk.page.waitForSelector('.sheet-panel [aria-label=Script]')
  await desk.choose('Import', 'Paste a storyboard')
  await desk.page.locator('[aria-label="Storyboard content"]').fill('Dawn\nDusk')
  await press('Turn into shots')
  await expect.poll(descriptions).toEqual(['Dawn', 'Dusk'])

  await desk.page.locator(`[data-id="${board}"] .shot-row:nth-child(2 of .shot-row) .states`).click()
  await typeInto('.sheet-panel [aria-label=Description]', 'for the second alone')
  await call(board, 'updateShots', { operations: [{ op: 'delete', id: (await read()).shots[1].id }] })
  await expect.poll(issue).toContain('has changed')
  expect(await descriptions()).toEqual(['Dawn'])
})

test('videos are made by clip or from first frames, and those that are done go to the clip editor', async () => {
  const shots = [
    { description: 'Dawn', segment: 'A', durationSeconds: 2 },
    { description: 'Noon', segment: 'A', durationSeconds: 2.5 },
    { description: 'Dusk' },
  ]
  await openBoard()
  await call(board, 'setShots', { shots })
  await call(board, 'updateStoryboardSettings', { settings: { ratio: '9:16' } })
  await desk.choose('Create nodes', 'Video node')
  const own = async () => (await bound()).filter(node => node.storyboardBinding.owner === board)
  await expect
    .poll(own)
    .toMatchObject([
      { label: 'Shot 1–2 · Video', prompt: '0–2s Dawn.\n2–4.5s Noon.', duration: 5 },
      { label: 'Shot 3 · Video' },
    ])
  const [{ id }, last] = await own()
  const describe = () => call(last.id, 'setPrompt', { prompt: 'my own' })
  await expect.poll(() => describe().then(() => true)).toBe(true) // once its body is there
  const third = (await read()).shots[2].id
  const operations = [
    { op: 'update', id: third, changes: { durationSeconds: 8 } },
    { op: 'insert', before: third, shot: {} },
  ]
  await call(board, 'updateShots', { operations })
  expect((await own())[1]).toMatchObject({ label: 'Shot 4 · Video', prompt: 'my own', duration: 10 })
  await undo()
  await expect.poll(async () => (await own())[1]).toMatchObject({ label: 'Shot 3 · Video', duration: 5 })
  await desk.focus(id)
  await call(id, 'getConfig')
  await call(id, 'generateVideo')
  await call(board, 'updateShots', {
    operations: [{ op: 'update', id: (await read()).shots[0].id, changes: { sound: 'wind' } }],
  })
  expect((await own())[0].prompt).toContain('wind') // for its next order
  await expect
    .poll(async () => (await read()).videoUnits.map((unit: any) => unit.state), { timeout: 90_000 })
    .toEqual(['done', 'idle'])
  // a result may show a moment before its job has ended
  await expect.poll(async () => (await read()).videoUnits[0]).toMatchObject({ state: 'done', changed: true })
  const sent = await call(board, 'sendStoryboardToClipEdit')
  expect(sent).toMatchObject({ clips: 1, missingShots: [3] })
  await desk.page.waitForSelector(`[data-id="${sent.nodeId}"].selected`)
  const right = (id: string) =>
    desk.page.$eval(`[data-id="${id}"]`, node => node.getBoundingClientRect().right)
  expect(await right(sent.nodeId)).toBeGreaterThan(await right(id))
  expect(await call(board, 'sendStoryboardToClipEdit')).toEqual(sent)
  const path = (await desk.nodes()).find(node => node.id === id).outputs.video.value.url
  await call(last.id, 'setVideo', { path })
  expect(await call(board, 'sendStoryboardToClipEdit')).toEqual({ ...sent, clips: 2, missingShots: [] })
  const clips = [{ source: id }, { source: last.id }]
  expect(await call(sent.nodeId, 'getClip')).toMatchObject({ clips, ratio: '9:16' })

  // from first frames, each shot has a video of its own; those of several are there again when one goes back
  const states = async () => (await read()).videoUnits.map((unit: any) => unit.state)
  for (const [route, wanted] of [
    ['keyframe', ['waiting', 'waiting', 'done']],
    ['direct', ['done', 'done']],
    ['keyframe', ['waiting', 'waiting', 'done']],
  ] as const) {
    await call(board, 'updateStoryboardSettings', { settings: { route } })
    expect(await states()).toEqual(wanted)
  }
  const { nodeIds } = await call(board, 'materializeShots')
  expect(nodeIds).toEqual([...Array.from({ length: 4 }, () => expect.any(String)), last.id])
  await desk.focus(nodeIds[2])
  const mode = async () => (await own()).find(node => node.id === nodeIds[2]).mode
  await expect.poll(mode).toBe('"singleImage"')
  expect((await call(nodeIds[2], 'getReferences')).references).toMatchObject([{ source: nodeIds[0] }])
  expect((await read()).videoUnits[0]).toMatchObject({
    state: 'waiting',
    issues: ['Needs first frame'],
    finalPrompt: { edited: false },
  })

  // pictures that are there aren't left out unasked
  await call(nodeIds[0], 'setImage', { path: 'fox.png' })
  await call(board, 'updateStoryboardSettings', { settings: { route: 'direct' } })
  await desk.focus(board)
  await desk.choose('Create nodes', 'Video node that begins with the image')
  await expect.poll(async () => (await read()).settings.route).toBe('keyframe')
  expect(await states()).toEqual(['idle', 'waiting', 'done'])
})

test('whoever orders a shot hears that its picture has changed names since, and that its video is shorter', async () => {
  const shot = {
    id: 's',
    description: 'It sleeps',
    assets: 'fox',
    durationSeconds: 14,
    custom: { cost: 2.5 },
  }
  const columns = [{ id: 'cost', label: 'Cost', type: 'number', options: [] }]
  const data = { storyboard: { shots: [shot], columns } }
  const owner = { id: 'board', type: 'remote-storyboardNode', position: { x: 0, y: 0 }, data }
  await desk.show([picture, { ...pictureNode('owl', -420, 420, 'fox.png') }, owner])
  await desk.page.waitForSelector('.shot-row')
  const [id] = (await call('board', 'materializeShots', { kind: 'video' })).nodeIds
  const notice = () => desk.page.$eval('.composer-card .notice', ({ textContent }) => textContent.trim())
  await expect.poll(() => desk.focus(id).then(() => true)).toBe(true) // once its body is there
  await expect.poll(notice).toBe('The video is 10s long, the shot 14s')

  await (
    await desk.graph()
  ).evaluate(({ findNode }: any) => {
    for (const [id, label] of Object.entries({ fox: 'owl', owl: 'fox' })) findNode(id).data.label = label
  })
  await expect.poll(notice).toContain('picture of fox')
  await call(id, 'setConfig', { modelId: 'seedance-2.5' })
  await expect.poll(async () => (await nodes()).find(node => node.id === id).duration).toBe(15)

  await desk.focus('board')
  await desk.page.locator('.shot-row .states').click()
  const cost = await desk.page.waitForSelector('.sheet-panel [aria-label=Cost]')
  expect(await cost!.evaluate(field => (field as HTMLInputElement).value)).toBe('2.5')
})
