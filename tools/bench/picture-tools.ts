/*
 * Times two operations on large pictures in the app's page: dragging a shape over existing marks
 * and cutting a picture into a grid. Both use the same desk and the same node id, so they run one
 * after the other, each showing its own picture first. The marks are compared with the app itself
 * under a light load, the split with plain canvas code in the same page.
 */
import { drawPicture, openPictureDesk, pictureNode, type PictureDesk } from '#tests/support/picture-desk'
import { fastest, median, type Comparison } from './comparison.ts'

/** Marking and splitting large pictures, in the app. */
export async function comparePictureTools(): Promise<Comparison[]> {
  await using desk = await openPictureDesk()
  return [await compareMarks(desk), await compareSplit(desk)]
}

/**
 * Hands back the PNG bytes so that the split can give its bare side exactly the picture the app
 * shows.
 */
async function showPicture(desk: PictureDesk, side: number) {
  const [path, png] = [`assets/in/${side}.png`, drawPicture(`testsrc2=s=${side}x${side}`)]
  await desk.put(path, png)
  await desk.show([pictureNode('large', 0, 0, path)])
  await desk.focus('large')
  return png
}

async function compareMarks(desk: PictureDesk): Promise<Comparison> {
  await showPicture(desk, 6000)
  async function frameAfter(count: number) {
    // Each stroke is a zigzag across the picture. The last point lies at x 49 × 120 = 5880, and
    // the lowest of row 199 at 199 × 28 + 200 = 5772, both inside 6000.
    const strokes = Array.from({ length: count }, (_, row) => ({
      tool: 'brush',
      size: 60,
      points: Array.from({ length: 50 }, (_, step) => ({ x: step * 120, y: row * 28 + (step % 2) * 200 })),
    }))
    // Strokes are sent in two lots, since splice takes up to 100 off the front each time. With 200
    // strokes both lots are full; with 2 the second is empty.
    for (const action of ['set', 'append'])
      await desk.call('large', 'editImageMarks', { mode: 'mark', action, strokes: strokes.splice(0, 100) })
    await desk.press('Rectangle')
    const { x, y } = (await (await desk.page.waitForSelector('.marks-editor'))!.boundingBox())!
    const { mouse } = desk.page
    await mouse.move(x + 20, y + 20)
    // The button stays down during the loop, so the moves drag one rectangle instead of merely
    // hovering.
    await mouse.down()
    const times = []
    for (let step = 1; step <= 60; step++) {
      const start = performance.now()
      await mouse.move(x + 20 + step * 4, y + 20 + step * 4)
      // Waits for the page's next animation frame, so a sample covers the move and the work that
      // delays that frame. The factor 1000 below turns milliseconds into microseconds.
      await desk.page.evaluate(() => new Promise(requestAnimationFrame))
      times.push((performance.now() - start) * 1000)
    }
    await mouse.up()
    return median(times)
  }
  const [bare, ours] = [await frameAfter(2), await frameAfter(200)]
  return {
    name: 'Marks on 6000 × 6000: a frame after 200 strokes',
    unit: 'µs',
    ours,
    bare,
    goal: 'at most 1.5',
  }
}

async function compareSplit(desk: PictureDesk): Promise<Comparison> {
  const png = await showPicture(desk, 4096)
  // The bytes cross into the page as text, once and before the clock starts. The handle keeps the
  // blob there for all rounds.
  const file = await desk.page.evaluateHandle(
    text => new Blob([Uint8Array.from(atob(text), byte => byte.charCodeAt(0))]),
    png.toString('base64'),
  )
  const bare = await fastest(() =>
    file.evaluate(async file => {
      const image = await createImageBitmap(file)
      // 4096 / 5 rounds down to 819. Tile 7 is column 2, row 1, so the picture is drawn at -1638,
      // -819 and the canvas keeps just that part.
      for (let tile = 0; tile < 25; tile++) {
        const canvas = Object.assign(document.createElement('canvas'), { width: 819, height: 819 })
        canvas.getContext('2d')!.drawImage(image, (tile % 5) * -819, Math.floor(tile / 5) * -819)
        // Encoding belongs to the work, so each tile is awaited before the next is drawn.
        await new Promise(resolve => canvas.toBlob(resolve))
      }
    }),
  )
  const ours = await fastest(() => desk.call('large', 'splitImageGrid', { rows: 5, columns: 5 }))
  return { name: '4096 × 4096 split 5 × 5', unit: 'ms', ours, bare, goal: 'at most 2' }
}
