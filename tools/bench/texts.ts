/*
 * Measures how long work on texts and storyboards takes: each row sets a smaller or simpler piece
 * of work, `bare`, beside the full one, `ours`. The editor's times are taken inside a browser
 * page, the import's in this process, and the storyboard's from here across to the page, up to the
 * next frame. Pages and desks are held with `await using`, so they close when a function returns
 * or throws. Runs are awaited one after another, because two at once would slow each other down.
 */
import { importStoryboardText } from '#creative-core/storyboard/storyboard-import'
import { openPictureDesk, drawPicture, pictureNode } from '#tests/support/picture-desk'
import { openTestPage } from '#tests/support/test-page'
import { fastest, type Comparison } from './comparison.ts'

/** A key in a long document, until its markdown is there: by our way, and by the editor's own export to HTML. */
export async function compareTextKeystroke(): Promise<Comparison> {
  await using sample = await openTestPage('markdown')
  const page = await sample.visit()
  await page.waitForFunction(() => window.edit !== undefined)
  const keys = (bare: boolean) =>
    page.evaluate(bare => {
      const part =
        '## A scene\n\nThe fox **crosses** the road at dusk, and looks back twice.\n\n- one\n- two\n\n'
      // `repeat` drops the fraction: `part` has 86 characters and 50,000 / 86 is 581.4, so the
      // text is 581 parts or 49,966 characters long.
      const { editor } = window.edit(part.repeat(50_000 / part.length))
      // `off` without a listener takes away all that listen to updates, so the export to HTML
      // replaces the editor's usual work on a key and isn't added to it.
      if (bare) editor.off('update').on('update', () => editor.getHTML())
      const type = () => editor.view.dispatch(editor.state.tr.insertText('a', 30))
      // One key goes ahead of the clock, so that work done only on a first change stays out of the
      // 100.
      type()
      const start = performance.now()
      for (let key = 0; key < 100; key++) type()
      return performance.now() - start
    }, bare)
  const name = '100 keystrokes in 50,000 characters'
  return { name, unit: 'ms', bare: await keys(true), ours: await keys(false), goal: 'at most 2' }
}

/** A long script: opened in the editor, or only shown. Texts of signs beside one of words. */
export async function compareLongTexts(): Promise<Comparison[]> {
  await using sample = await openTestPage('markdown')
  const page = await sample.visit()
  await page.waitForFunction(() => window.edit !== undefined)
  const open = (part: string, length: number, bare = false) =>
    page.evaluate(
      (text, bare) => {
        window.edit('')
        const start = performance.now()
        const shown = document.createElement('div')
        if (bare) document.body.appendChild(shown).append(...window.markdown.markdownDom(text).childNodes)
        else window.edit(text)
        // Asking for a box makes the browser lay out the page now; otherwise that work would come
        // after the clock is read.
        document.body.getBoundingClientRect()
        const time = performance.now() - start
        shown.remove()
        return time
      },
      part.repeat(length / part.length),
      bare,
    )
  const scene =
    '## INT. HOUSE\n\nThe fox **crosses** the road at dusk.\n\nANNA\nNot tonight.\n\n- one\n- two\n\n'
  // The result is thrown away: this run takes the cost of first use, which would otherwise fall on
  // `words`.
  await open(scene, 10_000)
  const words = await open('The fox runs. ', 400_000)
  const signs = (name: string, ours: number) => ({ name, unit: 'ms', bare: words, ours, goal: 'at most 2' })
  return [
    {
      name: 'A script of 800,000 characters is opened, or shown',
      unit: 'ms',
      bare: await open(scene, 800_000, true),
      ours: await open(scene, 800_000),
      goal: 'at most 2',
    },
    signs('400,000 exclamation marks, or as many letters', await open('!', 400_000)),
    signs('400,000 letters of snake_case, or of words', await open('snake_case_', 400_000)),
    signs('400,000 letters with escapes, or without', await open('\\* a ', 400_000)),
  ]
}

/** What film people write becomes shots: lists, what chat models answer, and sheets. */
export async function compareStoryboardImport(): Promise<Comparison[]> {
  // One sentence has 72 characters, so 14 make 1,008: about 1 KB a shot, and 200 KB for 200 shots.
  const words = 'The fox runs along the river, and 3 hares look after it for 10 seconds. '.repeat(14)
  const shots = {
    'A shot list': (number: number) => `${number}. ${words}(4s)\n`,
    'An answer with shots': (number: number) => `**Shot ${number}** (4s)\n- Visual: ${words}\n\n`,
    'A shot table': (number: number) => `${number}\t${words}\t4s\n`,
  }
  const read = (write: (number: number) => string, count: number) => {
    const text = Array.from({ length: count }, (_, at) => write(at + 1)).join('')
    return fastest(() => importStoryboardText(text, 5), 50)
  }
  const rows: Comparison[] = []
  for (const [kind, write] of Object.entries(shots)) {
    const name = `${kind} of 200 KB is read, or of 20`
    // Ten times the text takes about ten times as long if time grows with length, and a hundred
    // times if it grows with the square; a goal of 12 tells the two apart.
    const [bare, ours] = [await read(write, 20), await read(write, 200)]
    rows.push({ name, unit: 'ms', bare, ours, goal: 'at most 12' })
  }
  return rows
}

/** What is done to a storyboard, until the next frame is drawn. */
export async function compareStoryboardGrowth(): Promise<Comparison[]> {
  await using desk = await openPictureDesk()
  desk.page.setDefaultTimeout(120_000)
  await desk.put('fox.png', drawPicture('testsrc2=s=64x64'))
  async function drawn(name: string, args: object) {
    await desk.call('board', name, args)
    // The timer set within the frame's callback runs after that frame, so its drawing is part of
    // the time.
    await desk.page.evaluate(() => new Promise(done => requestAnimationFrame(() => setTimeout(done))))
  }

  async function withShots(count: number) {
    const shots = Array.from({ length: count }, (_, at) => ({
      id: `s${at}`,
      description: 'A fox',
      assets: 'fox',
    }))
    const board = {
      id: 'board',
      type: 'remote-storyboardNode',
      position: { x: 0, y: 0 },
      data: { storyboard: { shots } },
    }
    await desk.show([pictureNode('fox', -420, 0, 'fox.png'), board])
    const start = performance.now()
    await drawn('materializeShots', { kind: 'image' })
    const create = performance.now() - start
    // Each run writes a new description, as the same one again might leave nothing to draw. `s3`
    // is there with 20 shots as well as with 200.
    const edit = await fastest(() =>
      drawn('updateShots', {
        operations: [{ op: 'update', id: 's3', changes: { description: crypto.randomUUID() } }],
      }),
    )
    return { create, edit }
  }

  const [few, many] = [await withShots(20), await withShots(200)]
  const goal = 'at most 12'
  return [
    { name: 'A cell is edited among 200 shots, or 20', unit: 'ms', bare: few.edit, ours: many.edit, goal },
    { name: 'Nodes are made for 200 shots, or 20', unit: 'ms', bare: few.create, ours: many.create, goal },
  ]
}
