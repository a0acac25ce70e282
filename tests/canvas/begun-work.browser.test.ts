import { execFileSync } from 'node:child_process'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { drawPicture, openPictureDesk, pictureNode, type PictureDesk } from '#tests/support/picture-desk'

let desk: PictureDesk
beforeAll(async () => {
  desk = await openPictureDesk()
  await desk.put('scene.png', drawPicture('testsrc2=s=640x480'))
  const tone = ['-v', 'error', '-f', 'lavfi', '-i', 'sine=duration=8', '-f', 'wav', '-']
  await desk.put('tone.wav', execFileSync('ffmpeg', tone), 'audio/wav')
})
afterAll(() => desk?.[Symbol.asyncDispose]())

let tries = 0
beforeEach(() => void tries++)
/** What is begun in a node outlasts a failed try, so the next one has nodes of its own. */
const own = (id: string) => id + tries

const sound = {
  ...{ id: 'sound', type: 'remote-audioNode', position: { x: 0, y: 600 } },
  data: { outputs: { audio: { dataType: 'AUDIO', value: { url: 'tone.wav', mimeType: 'audio/wav' } } } },
}
const board = { id: 'board', type: 'remote-storyboardNode', position: { x: 0, y: 1200 }, data: {} }
const generator = {
  ...{ id: 'next', type: 'remote-imageGenerationNode', position: { x: 900, y: 0 } },
  data: { prompt: 'A fox', promptModel: [] },
}
const show = () =>
  desk.show(
    [pictureNode('scene', 0, 0, 'scene.png'), sound, board, generator].map(node => ({
      ...node,
      id: own(node.id),
    })),
  )

const WORDS = 'Snow falls on the pier'
/** Where something is written, and how it opens. */
const fields: Record<string, [node: string, field: string, open: () => Promise<unknown>]> = {
  'Edit element': ['scene', '.imageIntentPanel textarea', () => desk.press('Edit element')],
  Repaint: ['scene', '.node-panel [contenteditable=true]', () => desk.choose('More', 'Repaint')],
  'Paste a storyboard': ['board', '.sheet-panel textarea', () => desk.press('Paste a storyboard')],
  'a preset': [
    'next',
    '.fx-dialog textarea',
    async () => {
      await desk.press('Prompt presets')
      await desk.page.locator('::-p-text(My prompts)').click()
      await desk.press('Create prompt preset')
    },
  ],
}
const written = Object.entries(fields).map(([name, [node, field, open]]) => ({
  ...{ name, node, open },
  async begin() {
    await desk.page.locator(field).click()
    await desk.page.keyboard.down('Control')
    await desk.page.keyboard.press('a')
    await desk.page.keyboard.up('Control')
    await desk.page.keyboard.type(WORDS)
  },
  look: () =>
    desk.page.$eval(field, field => (field as HTMLTextAreaElement).value ?? (field as HTMLElement).innerText),
  begun: WORDS,
}))

test.each([
  ...written,
  {
    ...{
      name: 'Annotate',
      node: 'scene',
      open: () => desk.press('Annotate').then(() => desk.page.waitForSelector('.marks-editor')),
    },
    begin: () => desk.drag('.marks-editor', [0.2, 0.2], [0.8, 0.8]),
    look: async () =>
      (await desk.call(own('scene'), 'editImageMarks', { mode: 'mark', action: 'append' })).strokeCount,
    begun: 1,
  },
  {
    ...{ name: 'Cut', node: 'sound', open: () => desk.press('Cut') },
    async begin() {
      await desk.drag('[aria-label="Playhead"]', [0.5, 0.5], [0.5, 0.5])
      await desk.press('Split')
    },
    look: () => desk.page.$$eval('.audio-clip-editor [role=group] button', clips => clips.length),
    begun: 2,
  },
])('what was begun in “$name” is there again', async ({ node, open, begin, look, begun }) => {
  await show()
  const { page } = desk
  const closings = [
    () => page.keyboard.press('Escape'),
    () => page.mouse.click(1300, 880),
    () => desk.reload(),
  ]
  const openAgain = async () => {
    await page.keyboard.press('Escape') // of two dialogs the outer one
    await desk.focus(own(node))
    await open()
  }
  await openAgain()
  await begin()
  for (const close of closings) {
    await expect.poll(look).toBe(begun)
    await close()
    await openAgain()
  }
  await expect.poll(look).toBe(begun)
})

test('cuts at silences are gone once they were cancelled', async () => {
  await show()
  const kept = () => desk.page.evaluate(() => localStorage['quorvex.kept'] as string)
  await desk.call(own('sound'), 'analyzeSilence')
  expect(await kept()).toContain(`${own('sound')} silence`)
  await desk.press('Cancel')
  await expect.poll(kept).not.toContain(`${own('sound')} silence`)
})
