/*
 * Pins down the rules of panel records: defaults, dismissal, faded colours, fitted text and the
 * limit on captures that run together. Apart from the last test, these are plain calls without a
 * scene or a renderer.
 */
import { expect, test } from 'vitest'
import { configureInfoPanelConcurrency, createInfoPanelDeployState } from './capture-gate.ts'
import { dismissTriggerOf, normalizeInfoPanelRecord, withOpacity } from './panel-record.ts'
import { resolvePanelTextStyle } from './text-style.ts'
import { completeContext } from '#renderer/scene-engine/complete/index'

test('a panel that says nothing is a red TEST on a white board below the middle', () => {
  expect(normalizeInfoPanelRecord({ objType: 'infoPanel' })).toMatchObject({
    ...{ name: 'infoPanel', text: 'TEST', color: '#E80000', backColor: '#FFFFFF', opacity: 0.85 },
    ...{ panelBoxType: 'box', panelWidth: 10, panelHeight: 10, panelDepth: 1 },
    panel: { position: { x: 0, y: -5, z: 0 }, scale: { x: 1 }, geometry: { width: 10 } },
  })
  // Case and spaces around the type don't matter. The width and the board's colour come from the
  // nested panel because the flat fields are missing.
  const record = { panelBoxType: ' Sprite', panel: { geometry: { width: 3 }, material: { color: 'red' } } }
  expect(normalizeInfoPanelRecord(record)).toMatchObject({
    panelBoxType: 'sprite',
    panelWidth: 3,
    backColor: 'red',
  })
  expect(normalizeInfoPanelRecord({ panelBoxType: 'cylinder', borderRadius: 9999 })).toMatchObject({
    panelBoxType: 'box',
    borderRadius: 512,
  })
})

// Only a literal `fix: false` lets a panel be dismissed, and then an unknown trigger, even 'none',
// means a double click.
test.each([
  [{ fix: true, dismissTrigger: 'click' }, 'none'],
  [{ dismissTrigger: 'click' }, 'none'],
  [{ fix: false }, 'dblclick'],
  [{ fix: false, dismissTrigger: ' Click' }, 'click'],
  [{ fix: false, dismissTrigger: 'keydown' }, 'keydown'],
  [{ fix: false, dismissTrigger: 'none' }, 'dblclick'],
])('%j goes by %s', (record, trigger) => {
  expect(dismissTriggerOf(record)).toBe(trigger)
})

test.each([
  ['#fff', 'rgba(255, 255, 255, 0.5)'],
  ['#102030', 'rgba(16, 32, 48, 0.5)'],
  ['rgb(1, 2, 3)', 'rgba(1, 2, 3, 0.5)'],
  ['rgba(1,2,3,0.5)', 'rgba(1, 2, 3, 0.25)'],
  ['tomato', 'tomato'],
  ['none', 'transparent'],
  [[[0.2, '#000']], [[0.2, 'rgba(0, 0, 0, 0.5)']]],
])('half of %j is %j', (color, faded) => {
  expect(withOpacity(color, 0.5)).toEqual(faded)
})

test('a text that fits itself fills its panel', () => {
  const fit = (text: string, textStyle = {}) =>
    resolvePanelTextStyle(normalizeInfoPanelRecord({ text, textStyle }), { width: 200, height: 100 }).font
  // Padding leaves 190 of the 200 pixels; 190 * 0.62 / (10 * 0.62) is 19. The height would allow
  // about 45.7, so the width decides.
  expect(fit('ten letter', { autoFit: true, fitRatio: 0.62 })).toBe('19px SimHei')
  // Here the height decides: 90 * 0.72 / 1.22 is about 53.1.
  expect(fit('a', { autoFit: true })).toMatch(/^53\.\d+px/)
  expect(fit('a', { fontSizePx: 200, maxFontPx: 90, fontFamily: 'Arial' })).toBe('90px Arial')
})

test('only so many captures run at a time, and a failed one makes room', async () => {
  const gate = createInfoPanelDeployState()
  let [running, most] = [0, 0]
  const capture = async () => {
    most = Math.max(most, ++running)
    // The wait makes captures overlap; without it each would end before the next began, and `most`
    // would stay at 1.
    await new Promise(resolve => setTimeout(resolve, 1))
    running--
    throw new Error('no')
  }
  const results = await Promise.allSettled(Array.from({ length: 9 }, () => gate.passGate(capture)))
  expect([most, results.length, gate.inflight]).toEqual([4, 9, 0])
  const widthFor = (maxInFlightAsync: unknown) => {
    configureInfoPanelConcurrency({ sceneConfig: { infoPanel: { maxInFlightAsync } } }, null)
    return completeContext().infoPanelDeploy.maxInflightAsync
  }
  // Zero and null give one capture at a time, 2.7 is cut to 2, and what isn't a number gives the
  // usual 4.
  expect([0, null, 'many', 2.7, undefined].map(widthFor)).toEqual([1, 1, 4, 2, 4])
})
