/*
 * Builds first, then drives one window by mouse and keyboard from top to bottom and saves three
 * screenshots under docs. Each step relies on what the earlier ones left on the page: the nodes
 * made first are wired or mentioned by name later, and the chat plans from the same canvas.
 * Waiting for selectors and short pauses keep the input in step with the page, so the order can't
 * be changed freely.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, statSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { openTestDesk } from '#tests/support/app'
import { call, chatHands } from '#tests/support/chat-hands'
import { directorScripts } from '#tools/local-cloud/text/director'

// The README's pictures: a canvas in the real window, with pictures that were made there, the chat beside it, and a
// stage that the director's assistant has built.

execFileSync(process.execPath, ['tools/setup/run.mjs', 'build'], { stdio: 'inherit' })
// Disposed of when the module ends, also when a step throws.
await using desk = await openTestDesk()
const { page, signIn } = await desk.start({ settings: { page: '/?lang=en' } })
await page.setViewport({ width: 1440, height: 900 })
page.setDefaultTimeout(12_000)
await signIn()
// The wait is set up before the reload starts, so the navigation can't be missed. With void,
// evaluate has no result of the reload to wait for.
await Promise.all([page.waitForNavigation(), page.evaluate(() => void window.quorDesktop!.reload())])

const press = (name: string, role = 'button') =>
  page.locator(`::-p-aria([role="${role}"][name="${name}"])`).click()

/** Describes a picture in a new node, has it made, and names it. */
async function make(name: string, prompt: string) {
  // The menu must be open already: a double click on the canvas or the end of a drawn wire comes
  // before each call.
  await press('Image', 'menuitem')
  await page.waitForSelector('.promptInput [contenteditable=true]:focus')
  await wait(500) // what leads into the node is spoken of first
  await page.keyboard.press('PageDown')
  for (const words of prompt.split(/(@\w+)/)) {
    await page.keyboard.type(words)
    if (words.startsWith('@')) await page.locator('.textNodeMentions [role=option]').click()
  }
  await page.waitForSelector('.price:not([data-billing-source=unavailable])') // before that, a press only asks for it
  await page.locator('.composer-card .send:enabled:not([aria-disabled])').click()
  await page.waitForSelector('.selected .content-card img')
  // The name typed here is what inNode and later mentions look for.
  await page.locator('.selected .node-title').click({ count: 2 })
  await page.keyboard.type(`${name}\n`)
  await page.mouse.click(720, 800) // on the bare canvas
}

/** Something in the node of this name. */
const inNode = (name: string, part: string) =>
  page.locator(`::-p-xpath(//*[@data-id][.//span[normalize-space()="${name}"]]//*[${part}])`)

async function drawWire(source: string, x: number, y: number) {
  await inNode(source, 'contains(@class, " source ")').hover()
  await page.mouse.down()
  await page.mouse.move(x, y, { steps: 8 })
  await page.mouse.up()
}

await press('Close the announcement')
await page.locator('::-p-text(Start a fresh project)').click()
await page.waitForSelector('[data-canvas-ready]')
await page.keyboard.down('Control')
// The positions below are pixels of the window, so they suit only this zoom and the viewport set
// above.
for (let step = 0; step < 3; step++) await page.keyboard.press('Minus').then(() => wait(200)) // it glides
await page.keyboard.up('Control')

await page.mouse.click(110, 165, { count: 2 })
await make('Fox', 'A red fox in fresh snow')
await page.mouse.click(110, 450, { count: 2 })
await make('Forest', 'A pine forest at first light')
await drawWire('Fox', 620, 170)
await make('Winter', ' walks through @Forest at dusk')
await drawWire('Winter', 1080, 170)
await make('Night', ' by moonlight')
await drawWire('Winter', 1080, 440)
await make('Summer', ' in July')

await press('Fit to screen')
await wait(500)
await inNode('Winter', 'self::img').click()
await takePicture('docs/canvas.webp')

await page.mouse.click(720, 800)
const chat = chatHands(page)
await chat.open()
await press('Fit to screen')
const plan = [
  'Five pictures, and already a story: a fox crosses **one forest in three lights**.',
  '| Shot | From | Length |\n|-|-|-|\n| Opening | Forest | 4 s |\n| The walk | Winter | 6 s |\n| Nightfall | Night | 5 s |\n| Ending | Summer | 3 s |',
  'The shot list is in `shots.md`. Shall I make a first clip of the walk?',
].join('\n\n')
// The first text is the request, the others script the answer. Line breaks of the plan become a
// literal \n, which keeps it in one line of that script.
await chat.send(
  'Plan a short film from the pictures on this canvas',
  '!think What is there already?',
  call('getCanvas'),
  call('findCanvasNodes'),
  call('listWorkspaceFiles'),
  call('writeWorkspaceFile', { path: 'shots.md', content: '# Shots' }),
  `!say ${plan.replaceAll('\n', '\\n')}`,
)
await page.waitForSelector('.turnFiles')
await takePicture('docs/chat.webp')

await page.evaluate(() => (localStorage['quorvex.director3dTour'] = 'true'))
await press('Add node')
await press('Director stage', 'menuitem')
await page.locator('[data-id].selected .card').click()
await page.waitForSelector('.directorDialog[aria-busy=false]')
await page.locator('.chatFooter [contenteditable=true]').click()
/**
 * Drops each line that starts with !say or has lightingPreset anywhere; a closing !say of its own
 * follows below.
 */
const inDaylight = directorScripts.scene.filter(line => !/^!say|lightingPreset/.test(line))
for (const line of [
  'Two people talk at a bar',
  ...inDaylight,
  '!say They stand at the bar, seen over a shoulder.',
]) {
  await page.keyboard.sendCharacter(line)
  await chat.keys('Shift', 'Enter')
}
await press('Generate scene')
// Overrides the default limit of 12 seconds.
await page.waitForSelector('.run.is-succeeded', { timeout: 60_000 })
await takePicture('docs/stage.webp')

/**
 * Moves the pointer first, so that nothing it last touched is shown as hovered.
 */
async function takePicture(path: `${string}.webp`) {
  await page.mouse.move(720, 800)
  await wait(3000) // until notes of what has just been done are gone
  mkdirSync('docs', { recursive: true })
  await page.screenshot({ path, type: 'webp', quality: 85 })
  console.log(`${path}: ${Math.round(statSync(path).size / 1000)} KB`)
}
