/*
 * Checks the decisions about pages without starting Electron: who is calling, which permissions
 * are granted, where a page may go and which user agent it shows. Plain objects stand in for
 * frames and requests.
 */
import { expect, test } from 'vitest'
import { mayHave, pageUserAgent, senderOf, staysAt } from './page-rules.ts'

const origin = 'http://127.0.0.1:4100'
const page = `${origin}/?canvas`

test.each([
  ['the page itself', { url: page, parent: null }, { mainFrame: true, url: page }],
  ['a frame in the page', { url: page, parent: {} }, { mainFrame: false, url: page }],
  ['a frame that has gone', null, { mainFrame: false, url: 'about:blank' }],
])('%s calls as what it is', (_, frame, sender) => expect(senderOf(frame)).toEqual(sender))

/**
 * A request that is granted; each row below changes at most one field, so a refusal has a single
 * cause.
 */
const asked = { permission: 'fullscreen', mainFrame: true, requestingUrl: page, pageUrl: page }

test.each([
  ['full screen for the app', {}, true],
  ['the camera', { permission: 'media' }, false],
  ['full screen for a frame', { mainFrame: false }, false],
  ['full screen for another site', { requestingUrl: 'https://other.test/' }, false],
  ['full screen while another site shows', { pageUrl: 'https://other.test/' }, false],
  ['full screen for another port', { requestingUrl: 'http://127.0.0.1:4101/' }, false],
])('%s is granted or refused', (_, changes, granted) => {
  // The same request is refused when the window lists no permissions and when there is no window.
  const request = { ...asked, ...changes }
  expect(mayHave(request, { origin, permissions: ['pointerLock', 'fullscreen'] })).toBe(granted)
  expect(mayHave(request, { origin })).toBe(false)
  expect(mayHave(request)).toBe(false)
})

test.each([
  [`${origin}/preview?x=1`, true],
  [`blob:${origin}/7a1c`, true],
  ['http://localhost:4100/', false],
  [`${origin}.other.test/`, false],
  ['file:///etc/hosts', false],
  ['about:blank', false],
  ['nonsense', false],
])('a page that wants to go to %s may: %s', (url, may) => expect(staysAt(url, origin)).toBe(may))

test('pages see the browser and the name by which the page knows the app', () => {
  // Both `Quorvex/0.1.0` and `Electron/45.3.4` have to go, and the app's own name is added at the
  // end.
  const engine =
    'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Quorvex/0.1.0 Chrome/148.0.1.2 Electron/45.3.4 Safari/537.36'
  expect(pageUserAgent(engine, 'quorvex-desktop/0.1.0')).toBe(
    'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/148.0.1.2 Safari/537.36 quorvex-desktop/0.1.0',
  )
})
