import { expect, test } from 'vitest'
import { fitSidebar, readSidebarPlace, resizeSidebar } from './sidebar-place.ts'

const room = { width: 1280, height: 800, start: 92, top: 64, bottom: 64 }

test('what was stored is kept within reason', () => {
  expect(readSidebarPlace(null)).toEqual({
    tab: 'canvas',
    view: 'grid',
    docked: false,
    width: 320,
    height: 640,
    x: 16,
    y: 64,
  })
  expect(readSidebarPlace('{"width":1000,"height":100,"docked":1,"view":"list","x":"1"}')).toMatchObject({
    width: 480,
    height: 320,
    docked: false,
    view: 'list',
    x: 16,
  })
})

test('it stays clear of the rail, the canvas list and the controls, also in a small window', () => {
  const place = { x: 16, y: 9999, width: 320, height: 640 }
  expect(fitSidebar(place, room)).toEqual({ x: 92, y: 96, width: 320, height: 640 })
  expect(fitSidebar(place, { ...room, width: 300, height: 400 })).toEqual({
    x: 92,
    y: 64,
    width: 240,
    height: 272,
  })
})

test('it can be dragged to a size between its least and what there is room for', () => {
  const from = { x: 80, y: 64, width: 320, height: 400 }
  expect(resizeSidebar(from, { width: 820, height: 1300 }, room)).toEqual({ width: 480, height: 672 })
  expect(resizeSidebar(from, { width: -180, height: -500 }, room)).toEqual({ width: 240, height: 320 })
})
