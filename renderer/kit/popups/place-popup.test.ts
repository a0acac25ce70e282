/*
 * Runs the rules of each kind of popup through the real `computePosition`, with a made-up platform
 * in place of a page. The rules write width and greatest height into a plain style object, the
 * platform measures the popup from that same object, and the test compares the resulting place and
 * style as one string.
 */
import { computePosition, type Platform } from '@floating-ui/vue'
import { expect, test } from 'vitest'
import { anchorBox, popupPlacement, popupRules, type PopupAnchor, type PopupRules } from './place-popup.ts'

const { list, menu, contextMenu, submenu, suggestions, panel } = popupRules
const box = (left: number, top: number, width = 100) => ({
  rect: { left, top, right: left + width, bottom: top + 30 },
})

/** Where a popup of 200 by 300 comes to lie in a window of 1000 by 600. */
async function place(rules: PopupRules, anchor: PopupAnchor, rtl: boolean, textSize = 1) {
  const style = { width: '200px', maxHeight: '' }
  // Read anew at each call, so a size that the `size` step has written counts in the next round.
  // An empty `maxHeight` parses to NaN and leaves the full 300.
  const getDimensions = () => ({
    width: parseFloat(style.width),
    height: Math.min(300, parseFloat(style.maxHeight) || 300),
  })
  const platform = {
    getDimensions,
    // The anchor comes in only here; the elements given to `computePosition` are never measured
    // themselves.
    getElementRects: () => ({ reference: anchorBox(anchor), floating: { x: 0, y: 0, ...getDimensions() } }),
    getClippingRect: () => ({ x: 0, y: 0, width: 1000, height: 600 }),
    isRTL: () => rtl,
    getDocumentElement: () => undefined,
    getOffsetParent: () => undefined,
    getScale: () => undefined,
    isElement: () => true,
    convertOffsetParentRelativeRectToViewportRelativeRect: ({ rect }: { rect: object }) => rect,
  } as unknown as Platform
  // Stands for both the anchor and the popup, since only its `style` is ever touched.
  const popup = { style } as HTMLElement
  const { x, y } = await computePosition(popup, popup, {
    ...popupPlacement(rules, { rtl, textSize, titleBar: 48 * textSize }),
    platform,
  })
  // Kinds without a `maxHeight` leave it empty, and `trim` drops the space that would end their
  // string.
  return [x, y, style.width, style.maxHeight].join(' ').trim()
}

// The list at 312 has 600 - 12 - 342 - 6 = 240 below, which is not less than 240, so it stays
// there. The suggestions at 290 have 262 below and 272 above, too little for 300 either way, so
// they open below and are pushed up to 588 - 300 = 288. The panel has 266 above and 220 below; cut
// to 266, it starts at 330 - 8 - 266 = 56.
test.each([
  ['the list of a short button', list(280), box(40, 100), false, '40 136 280px 360px'],
  ['a list near the right edge', list(200), box(950, 100, 40), false, '788 136 200px 360px'],
  ['a list near the bottom', list(280), box(40, 500), false, '40 194 280px 360px'],
  ['a list with just enough room below', list(280), box(40, 312), false, '40 348 280px 240px'],
  ['a menu below its button', menu, box(600, 100), false, '500 136 200px'],
  ['a menu above a low button', menu, box(600, 400), false, '500 94 200px'],
  ['a menu pushed up at a point', contextMenu, { x: 300, y: 500 }, false, '300 288 200px'],
  ['a menu clear of the rail', contextMenu, { x: 10, y: 10 }, false, '64 56 200px'],
  ['a menu clear of the rail on the right', contextMenu, { x: 990, y: 100 }, true, '736 100 200px'],
  ['a submenu after its menu', submenu, box(300, 100, 300), false, '608 100 200px'],
  ['a submenu before its menu', submenu, box(600, 100, 300), false, '392 100 200px'],
  ['a submenu on a page from right to left', submenu, box(600, 100, 300), true, '392 100 200px'],
  ['suggestions above a low line', suggestions, box(40, 500, 0), false, '40 194 200px'],
  ['suggestions with room on neither side', suggestions, box(40, 290, 0), false, '40 288 200px'],
  ['a panel on the roomier side', panel(342), box(40, 330), false, '40 56 342px 266px'],
])('%s', async (_name, rules, anchor, rtl, expected) =>
  expect(await place(rules, anchor, rtl)).toBe(expected),
)

test('with larger text, it is wider and stays below the higher title bar', async () => {
  // The width is 280 * 1.25 = 350. The height limit of 360 * 1.25 = 450 still fits in the 452
  // below the button.
  expect(await place(list(280), box(40, 100), false, 1.25)).toBe('40 136 350px 450px')
  // The title bar reaches down to 60, and 8 more are kept clear below it.
  expect(await place(contextMenu, { x: 300, y: 10 }, false, 1.25)).toBe('300 68 200px')
})
