/*
 * Checks where toolbar and panel land around a card, in pixels of the view. The first two tests
 * fix both sizes and compare tops, moving the card through the branches of placeNodeTools. The
 * last one goes through toolRoom first and gives the toolbar the full width it allows, so that its
 * left edge shows where the lane begins.
 */
import { expect, test } from 'vitest'
import { USUAL_BARS } from '#renderer/canvas/core/graph/canvas-bars'
import { placeNodeTools, toolRoom } from './place-tools.ts'

// Tops are toolbar first, then panel. In the first row the toolbar is at 200 - 36 (title) - 40 =
// 124 and the panel at 200 + 200 + 16 = 416. With the card at 60 and a canvas list 800 wide, the
// toolbar's start at 775 falls under the list, so it can't go higher than 64. As 64 + 40 passes
// the card's top, it moves below to 268, and the panel to 268 + 40 + 8 = 316.
test.each([
  ['with room on all sides', 200, 200, 1400, [124, 416]],
  ['near the top, the toolbar lies on the title and not on the picture', 60, 200, 1400, [12, 276]],
  ['unless many canvases are listed there', 60, 200, 1400, [268, 316], 800],
  ['over a node that has gone out at the top, both stay in the view, apart', -190, 200, 1400, [64, 112], 800],
  ['nearer still, it goes between card and panel', 20, 200, 1400, [228, 276]],
  ['a node that fills the view has both over it', -50, 900, 1400, [12, 588]],
  ['near the bottom, both stand above it', 700, 200, 1400, [624, 408]],
  ['also where the panel would hide most of the node', 560, 200, 1400, [484, 268]],
  ['in a narrow view they stand at its edges', 200, 200, 700, [64, 536]],
])('%s', (_name, y, height, width, tops, canvases = 400) => {
  const scene = {
    card: { x: 700, y, width: 350, height },
    zoom: 1,
    view: { width, height: 800 },
    rtl: false,
    bars: { ...USUAL_BARS, canvases: { width: canvases, height: 64 } },
    toolbar: { width: 200, height: 40 },
    panel: { width: 660, height: 200 },
  }
  const places = placeNodeTools(scene)
  expect([places.toolbar.top, places.panel.top]).toEqual(tops)
})

// The title counts as 36 * 0.85 = 30.6 at this zoom, so the toolbar would start at 119.4. Standing
// both above would put the panel at 119.4 - 16 - 270, outside the view, which leaves the card as
// the place for it.
test('a panel that fits neither below nor above covers the card, and not the toolbar', () => {
  const toolbar = { width: 200, height: 40 }
  const panel = { width: 660, height: 270 }
  const card = { x: 700, y: 190, width: 110, height: 60 }
  const view = { width: 1400, height: 500 }
  const places = placeNodeTools({ card, zoom: 0.2, view, rtl: false, bars: USUAL_BARS, toolbar, panel })
  expect(places.panel.top).toBeGreaterThanOrEqual(places.toolbar.top + toolbar.height)
})

// Expected are left edge and width. A lane from 12 to 512 is cut by the rail at 92, which leaves
// 420. One of 188 is below the least width of 240, so the whole 900 - 92 - 12 = 796 is used.
test.each([
  ['beside a panel at the side where reading begins', false, { left: 424, width: 464 }, [424, 464]],
  ['between the rail and the chat', false, { left: 12, width: 500 }, [92, 420]],
  ['the same in a language that is read from the right', true, { left: 388, width: 500 }, [388, 420]],
  ['over what leaves too little room', false, { left: 700, width: 188 }, [92, 796]],
  ['beside the rail also where the chat has taken half of the window', false, undefined, [92, 396], 500],
])('a wide toolbar stands %s', (_name, rtl, lane, place, across = 900) => {
  const scene = { card: { x: 300, y: 200, width: 350, height: 200 }, zoom: 1, bars: USUAL_BARS, rtl, lane }
  const view = { width: across, height: 600 }
  const { width } = toolRoom({ ...scene, view })
  const { toolbar } = placeNodeTools({ ...scene, view, toolbar: { width, height: 40 } })
  expect([toolbar.left, width]).toEqual(place)
})
