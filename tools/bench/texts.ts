import { openPictureDesk, drawPicture, pictureNode } from '#tests/support/picture-desk'
import { openTestPage } from '#tests/support/test-page'
import { fastest, type Comparison } from './comparison.ts'

/** A key in a long document, until its markdown is there: by our way, and by the editor's own export. */
export async function compareTextKeystroke(): Promise<Comparison> {
  await using sample = await openTestPage('markdown')
  const page = await sample.visit()
  await page.waitForFunction(() => window.edit !== undefined)
  const keys = (bare: boolean) =>
    page.evaluate(bare => {
      const part =
        '## A scene\n\nThe fox **crosses** the road at dusk, and looks back twice.\n\n- one\n- two\n\n'
      const { editor } = window.edit(part.repeat(50_000 / part.length))
      if (bare) editor.off('update').on('update', () => editor.getMarkdown())
      const type = () => editor.view.dispatch(editor.state.tr.insertText('a', 30))
      type()
      const start = performance.now()
      for (let key = 0; key < 100; key++) type()
      return performance.now() - start
    }, bare)
  const name = '100 keystrokes in 50,000 characters'
  return { name, unit: 'ms', bare: await keys(true), ours: await keys(false), goal: 'at most 2' }
}

/** What is done to a storyboard, until the next frame is drawn. */
export async function compareStoryboardGrowth(): Promise<Comparison[]> {
  await using desk = await openPictureDesk()
  desk.page.setDefaultTimeout(120_000)
  await desk.put('fox.png', drawPicture('testsrc2=s=64x64'))
  async function drawn(name: string, args: object) {
    await desk.call('board', name, args)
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
