/*
 * Checks the zoom factor for turns of the wheel with different keys held, with the platform fixed
 * as not a Mac so that the result is the same everywhere.
 */
import { expect, test } from 'vitest'
import { wheelZoomFactor } from './wheel-zoom.ts'

/**
 * Turns that zoom are sized to give an exponent of exactly 1 or -1: 50 × 0.02, 500 × 0.002, 20
 * lines × 0.05.
 */
const cases = [
  ['a plain turn moves the view', { ctrlKey: false }, { zooms: false, ctrl: false }, undefined],
  ['a pinch zooms, with no key held', { ctrlKey: true, deltaY: -50 }, { zooms: false, ctrl: false }, 2],
  ['the zoom key zooms', { ctrlKey: true, deltaY: -500 }, { zooms: true, ctrl: true }, 2],
  [
    'and any other key that is bound to it',
    { ctrlKey: false, deltaY: 500 },
    { zooms: true, ctrl: false },
    0.5,
  ],
  ['a wheel that counts lines', { deltaMode: 1, deltaY: -20 }, { zooms: true, ctrl: false }, 2],
  ['Ctrl does nothing once another key zooms', { ctrlKey: true }, { zooms: false, ctrl: true }, 1],
] as const

test.each(cases)('%s', (_name, turn, keys, factor) => {
  expect(wheelZoomFactor({ deltaY: -100, deltaMode: 0, ctrlKey: false, ...turn }, keys, false)).toBe(factor)
})
