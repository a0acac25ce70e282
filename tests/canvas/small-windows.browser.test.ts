/*
 * Puts one canvas page into small windows with large type and looks for controls that are covered,
 * cut off or can't be pressed. Both tests work on the same page, and the second opens no canvas
 * itself but goes on with what the first has left. Faults are collected as lists, so a failure
 * tells what is wrong and not only that something is.
 */
import { afterAll, expect, test } from 'vitest'
import { outOfReach } from '#tests/support/out-of-reach'
import { drawPicture, openPictureDesk, pictureNode } from '#tests/support/picture-desk'

const desk = await openPictureDesk()
afterAll(() => desk[Symbol.asyncDispose]())

const composed = (id: string, type: string, x: number) => ({
  id,
  type,
  position: { x, y: 0 },
  data: { label: id, prompt: 'A red fox in fresh snow, early light, long shadows' },
})

test('in small windows a node’s panel stays beside the bar and the chat, and all in it can be read and pressed', async () => {
  await desk.put('shore.png', drawPicture('testsrc2=s=64x48'))
  await desk.show([
    pictureNode('made', 0, 0, 'shore.png', 'remote-imageGenerationNode'),
    composed('film', 'remote-videoGenerationNode', 1000),
    composed('text', 'remote-textNode', 2000),
  ])
  const { page } = desk

  /** What is wrong with the selected node's panel. */
  const faults = async () => [
    ...(await outOfReach(page, '.selected .node-panel button')),
    ...(await page.$$eval('.selected .node-panel', panels => {
      // The panel counts as covered as soon as its left edge lies left of the right edge of the
      // bar.
      const { left } = panels[0]!.getBoundingClientRect()
      const rail = document.querySelector('.canvas-rail')!.getBoundingClientRect()
      // A one-line text is cut when its content is wider than its box.
      const cut = [...panels[0]!.querySelectorAll('.one-line')].filter(
        ({ scrollWidth, clientWidth }) => scrollWidth > clientWidth,
      )
      return [...(left < rail.right ? ['under the bar'] : []), ...cut.map(text => `cut: ${text.textContent}`)]
    })),
  ]

  await desk.focus('film')
  await page.waitForSelector('.selected .settings-button')
  // Opens the chat before the first measurement, so that it takes up room in every case.
  await page.locator('.agent-button__round').click()
  // The order matters: the chat is measured floating first, then docked by one press and left so.
  // With two type sizes, two widths and three nodes that makes 24 cases.
  for (const place of ['floating', 'docked']) {
    if (place === 'docked') await page.locator('.floatingAgent__dock').click()
    for (const fontSize of ['100%', '125%'])
      for (const width of [900, 1024]) {
        await page.setViewport({ width, height: 600 })
        await page.evaluate(size => (document.documentElement.style.fontSize = size), fontSize)
        for (const node of ['made', 'film', 'text']) {
          await desk.focus(node)
          // The layout needs a moment after each change, so the faults are asked for until there
          // are none. The message names the case that failed.
          await expect.poll(faults, { message: `${node}, ${place}, ${width}, ${fontSize}` }).toEqual([])
        }
      }
  }
})

test('the tools at the edge of a low window can all be pressed, also in a language with long names', async () => {
  const { page } = desk
  // Sizes given in rem follow the root font size, so the tools need more height in the same
  // window.
  await page.evaluate(() => (document.documentElement.style.fontSize = '125%'))
  // The names are written straight into the spans of the bar, so the page's language setting stays
  // as it is.
  for (const name of ['', 'Приложения Agent', 'குறுக்குவழி விசைகள்']) {
    if (name)
      await page.$$eval(
        '.canvas-rail span',
        (all, name) => all.forEach(one => (one.textContent = name)),
        name,
      )
    for (const height of [600, 700, 800]) {
      await page.setViewport({ width: 900, height })
      expect(await outOfReach(page, '.canvas-rail button'), `${name} ${height}`).toEqual([])
    }
  }
})
