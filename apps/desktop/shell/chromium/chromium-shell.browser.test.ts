/*
 * Drives a real browser through the shell, with one window on a small local server that the tests
 * share. They act on both sides of it: `window` is what the app holds, and `page` is the same
 * window as puppeteer sees it. The server notes the cookies it gets, and `left` collects what the
 * page wanted to open elsewhere. A new document is loaded before each test, so whatever a test
 * leaves in the page is gone by the next, while listeners on `window` stay until they are taken
 * off. The last test destroys the shared window and has to stay last.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { PageTransport, Shell, ShellWindow, WindowOptions } from '#shell/shell'
import { openServer } from '#tests/support/open-server'
import { createChromiumShell } from './index.ts'
import { watchPulse } from './pulse.ts'

/**
 * These live in the page's global scope, not in Node. The declaration only lets the functions
 * passed to `page.evaluate` name them.
 */
declare global {
  var bridge: PageTransport
  var pushed: unknown[]
}

/**
 * Served for every path but the picture's, so addresses such as /child show this document too.
 */
const DOCUMENT = `<!doctype html><title>First</title><h1>First</h1><input id="text" value="abc">
  <a id="blank" target="_blank" href="https://other.test/blank">new window</a>
  <a id="plain" href="https://other.test/plain">elsewhere</a>
  <img id="picture" src="/picture.svg" width="40" height="40">`
const PICTURE = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>'

const userData = mkdtempSync(join(tmpdir(), 'chromium-shell-'))
const cookies: Array<string | undefined> = []
const server = createServer((request, response) => {
  cookies.push(request.headers.cookie)
  const picture = request.url === '/picture.svg'
  response.setHeader('content-type', picture ? 'image/svg+xml' : 'text/html')
  response.end(picture ? PICTURE : DOCUMENT)
})
const left: Array<{ url: string; kind: string }> = []
let shell: Shell
let window: ShellWindow
let options: WindowOptions
/** The window's page, as a test drives it. */
let page: Page

beforeAll(async () => {
  const origin = await openServer(server)
  options = {
    bounds: { x: 10, y: 10, width: 900, height: 700 },
    title: 'Quorvex',
    background: '#223344',
    origin,
    cookie: { name: 'token', value: 'secret' },
    // Runs in the page as part of its first script, so it can't use anything from this file's
    // scope. `pushed` comes into being with the first push, which is why tests can ask whether it
    // exists at all.
    bridge: transport => {
      globalThis.bridge = transport
      transport.on('push', (...args) => {
        globalThis.pushed = args
      })
    },
    permissions: ['pointerLock', 'fullscreen'],
    onLeave: request => left.push(request),
  }
  const pages: Page[] = []
  shell = await createChromiumShell({
    name: 'shell-test',
    packaged: false,
    resources: userData,
    userData,
    userAgent: 'shell-test/1.0',
    onPage: lent => pages.push(lent),
  })
  await shell.start()
  window = await shell.openWindow(options)
  // Only one window has been opened so far, so the first page lent is that window's.
  page = pages[0]!
})

beforeEach(async () => {
  await window.page.load(`${options.origin}/`)
  window.focus()
  await page.waitForFunction(() => document.hasFocus()) // on a desktop, keys go nowhere before
  // Emptied last, so that nothing from loading the document counts for the test.
  left.length = 0
})

afterAll(async () => {
  const exit = vi.spyOn(process, 'exit').mockReturnValue(undefined as never)
  shell.exit(0)
  await vi.waitFor(() => expect(exit).toHaveBeenCalledExactlyOnceWith(0), 30_000)
  server.close()
  rmSync(userData, { recursive: true, force: true })
})

const openPages = () =>
  page
    .browser()
    .targets()
    .filter(target => target.type() === 'page')

test('the page reaches the server with its cookie, which no script can read', async () => {
  expect(cookies.at(-1)).toBe('token=secret')
  // The cookie is set as httpOnly, so `document.cookie` stays empty. The space before "Chrome" in
  // the pattern matters: "HeadlessChrome/" would not match it.
  expect(await page.evaluate(() => [document.cookie, navigator.userAgent])).toEqual([
    '',
    expect.stringMatching(/ Chrome\/\S+ .* shell-test\/1\.0$/),
  ])
})

test('no other port of this device gets the cookie, however it is asked', async () => {
  const heard: Array<string | undefined> = []
  const other = createServer((request, response) => {
    heard.push(request.headers.cookie)
    response.writeHead(404).end()
  })
  const { host: otherHost } = new URL(await openServer(other))
  onTestFinished(() => void other.close())
  // An image, a socket's handshake and a worker's fetch each reach the other server as one
  // request. The poll therefore waits for three entries, and a single cookie among them fails it.
  await page.evaluate(host => {
    new Image().src = `http://${host}/picture`
    new WebSocket(`ws://${host}/socket`)
    const script = `fetch('http://${host}/worker', { mode: 'no-cors', credentials: 'include' })`
    new Worker(URL.createObjectURL(new Blob([script])))
  }, otherHost)
  await expect.poll(() => heard).toEqual([undefined, undefined, undefined])
})

test('a download is offered to the app, under its name', async () => {
  const saved = Promise.withResolvers<string>()
  const target = join(userData, 'saved.txt')
  onTestFinished(
    shell.onDownload(async ({ name, saveTo }) => {
      await saveTo!(target)
      // The name is given out only after `saveTo` has resolved, so the file isn't read before
      // that.
      saved.resolve(name)
    }),
  )
  await page.evaluate(() => {
    const href = URL.createObjectURL(new Blob(['words']))
    Object.assign(document.createElement('a'), { href, download: '狐狸.txt' }).click()
  })
  expect([await saved.promise, readFileSync(target, 'utf8')]).toEqual(['狐狸.txt', 'words'])
})

test('the page has the permissions that it was given, and no others', async () => {
  const states = await page.evaluate(async () => {
    const names = ['camera', 'geolocation', 'notifications', 'clipboard-read'] as PermissionName[]
    return Promise.all(names.map(async name => (await navigator.permissions.query({ name })).state))
  })
  // "denied" rather than "prompt": what the window wasn't given is refused without asking the
  // user.
  expect(states).toEqual(['denied', 'denied', 'denied', 'denied'])

  await page.click('h1') // both need the user's touch
  const allowed = await page.evaluate(async () => {
    await document.documentElement.requestPointerLock()
    document.exitPointerLock()
    await document.documentElement.requestFullscreen()
    await document.exitFullscreen()
    return true
  })
  expect(allowed).toBe(true)
})

test('the bridge carries calls, bytes, errors and messages', async () => {
  const calls: unknown[] = []
  window.page.handle((sender, channel, args) => {
    calls.push([sender, channel, args])
    // Thrown synchronously on purpose or not, it reaches the page as a rejected request, because
    // the bridge calls the handler inside an async function and sends back the error's message.
    if (channel === 'refused') throw new Error('调用来源无效')
    return { length: args.length }
  })
  const answers = await page.evaluate(async () => [
    await bridge.request('count', new Uint8Array([1, 2, 255]), 'é'),
    await bridge.request('refused').catch((error: Error) => error.message),
  ])
  expect(answers).toEqual([{ length: 2 }, '调用来源无效'])
  // The sender's url is the origin of the calling document, without a path, hence no slash at its
  // end.
  const sender = { mainFrame: true, url: options.origin }
  expect(calls[0]).toEqual([sender, 'count', [new Uint8Array([1, 2, 255]), 'é']])

  // `send` doesn't wait for the page. The push goes out ahead of the evaluation that reads it, and
  // the check relies on that order.
  window.page.send('push', 1, { two: 2 })
  expect(await page.evaluate(() => pushed)).toEqual([1, { two: 2 }])
})

test('the page finds no way around its bridge', async () => {
  const found = await page.evaluate(() => {
    const frame = document.body.appendChild(document.createElement('iframe')).contentWindow!
    // The bridge names its globals with an underscore and a random UUID, so eight hex digits and a
    // dash find them without knowing the name.
    const leftovers = (global: object) =>
      Object.getOwnPropertyNames(global).filter(name => /[0-9a-f]{8}-/.test(name))
    // without the key that only the first script holds, a forged message changes nothing
    for (const name of leftovers(globalThis)) {
      Reflect.get(globalThis, name)('guess', { channel: 'push', args: ['forged'] })
    }
    // `pushed` can only stem from this document, since the push of an earlier test went with its
    // page. If it exists here, the forged message got through.
    return {
      inPage: leftovers(globalThis).length,
      inFrame: leftovers(frame).length,
      frameHasBridge: 'bridge' in frame,
      forged: 'pushed' in globalThis,
      frozen: Object.isFrozen(bridge),
    }
  })
  expect(found).toEqual({ inPage: 1, inFrame: 1, frameHasBridge: false, forged: false, frozen: true })
})

test('new windows and foreign pages are the app’s to open', async () => {
  const ways: Array<[expected: string, kind: string, act: () => unknown]> = [
    [`${options.origin}/opened`, 'window', () => page.evaluate(() => void open('/opened'))],
    ['https://other.test/blank', 'window', () => page.click('#blank')],
    ['https://other.test/plain', 'window', () => page.click('#plain', { button: 'middle' })],
    ['https://other.test/plain', 'navigation', () => page.click('#plain')],
    [
      'https://other.test/unseen',
      'window',
      () =>
        page.evaluate(() => {
          const link = Object.assign(document.createElement('a'), { href: 'https://other.test/unseen' })
          link.target = '_blank'
          link.click()
        }),
    ],
  ]
  // the last link isn't in the document, so the browser does open it, some time after it has told the app
  const opened = new Promise(resolve => {
    // Listens before the links are clicked, as the target may appear before the loop is over.
    page.browser().on('targetcreated', target => target.type() === 'page' && resolve(target))
  })
  for (const [url, kind, act] of ways) {
    left.length = 0
    await act()
    // Compares the whole list, so a request that is reported twice fails as well as one that is
    // missing.
    await expect.poll(() => left).toEqual([{ url, kind }])
  }
  await opened
  // The window that the browser opened for the last link must be closed again, which leaves the
  // app's own.
  await expect.poll(() => openPages()).toHaveLength(1)
  // The plain click was aborted before it got a response, so the window still shows its old
  // document.
  expect(window.page.url()).toBe(`${options.origin}/`)
})

test('the browser’s shortcuts go to the app’s menu, unless the page takes them', async () => {
  const committed = vi.fn()
  const off = window.page.on('committed', committed)
  const reload = vi.fn()
  shell.setApplicationMenu([
    { label: '', items: [{ label: '', shortcut: 'CommandOrControl+R', run: reload }] },
  ])

  await page.keyboard.press('F5')
  await page.keyboard.down('Control')
  // In a browser these would reload, open a tab or a window, close, print and zoom. Only Ctrl+R
  // has an entry in the menu, so one call of `reload` is expected from all six.
  for (const key of ['r', 't', 'n', 'w', 'p', '+'] as const) await page.keyboard.press(key)
  await expect.poll(() => reload).toHaveBeenCalledExactlyOnceWith(window)

  // A page that cancels the key keeps it, so the count of calls stays at one. The listener goes
  // with the document.
  await page.evaluate(() => document.addEventListener('keydown', event => event.preventDefault()))
  await page.keyboard.press('r')
  await page.evaluate(() => document.addEventListener('keydown', event => event.stopPropagation()))
  await page.keyboard.up('Control')
  expect(reload).toHaveBeenCalledOnce()
  expect(committed).not.toHaveBeenCalled()
  expect(openPages()).toHaveLength(1)
  off()
})

test('keys that edit text still do', async () => {
  await page.focus('#text')
  await page.keyboard.press('End')
  await page.keyboard.type('d')
  await page.keyboard.down('Control')
  // Typing made "abcd" of "abc", and undo takes the "d" away again.
  await page.keyboard.press('z')
  await page.keyboard.up('Control')
  expect(await page.$eval('#text', input => (input as HTMLInputElement).value)).toBe('abc')
})

test('closing the window asks the app, while reloads go ahead', async () => {
  // Answering false refuses the close: the window is destroyed only if all listeners agree.
  const asked = vi.fn(() => false)
  const off = window.onClose(asked)
  // With `runBeforeUnload` the page is asked first, as when a user closes the window. The app page
  // turns down the browser's dialog and passes the request on to `window.close`.
  await page.close({ runBeforeUnload: true })
  await expect.poll(() => asked).toHaveBeenCalledOnce()

  for (const reload of [() => window.page.reload(), () => page.evaluate(() => location.reload())]) {
    // Listens before reloading, so that a quick load can't be missed.
    const loaded = new Promise<void>(resolve => window.page.on('loaded', resolve))
    await reload()
    await loaded
  }
  expect(asked).toHaveBeenCalledOnce()
  expect(window.destroyed).toBe(false)
  off()
})

test('a disabled window ignores the user', async () => {
  await page.evaluate(() => addEventListener('mousedown', () => (globalThis.pushed = ['pressed'])))
  window.setEnabled(false)
  // Whether the click itself fails doesn't matter here, only that the page hears nothing of it.
  await page.mouse.click(5, 5).catch(() => {})
  expect(await page.evaluate(() => 'pushed' in globalThis)).toBe(false)
  window.setEnabled(true)
  await page.mouse.click(5, 5)
  expect(await page.evaluate(() => 'pushed' in globalThis)).toBe(true)
})

test('the app draws the menu of a picture', async () => {
  const chosen = vi.fn()
  const off = window.page.on('contextMenu', ({ mediaUrl, x, y }) => {
    // The picture's address serves as the second label, and only that item has something to run.
    window.page.popupMenu([{ label: 'first' }, { label: mediaUrl, run: chosen }], { x, y })
  })
  await page.click('#picture', { button: 'right' })
  await page.waitForSelector('html > div')
  await page.keyboard.press('Tab')
  // The page reports the index of the chosen item, here 1, and the app looks it up in the list it
  // passed to `popupMenu`.
  await page.keyboard.press('Enter')
  await expect.poll(() => chosen).toHaveBeenCalledExactlyOnceWith(window)
  off()
})

test('titles of the page are news, those of the app are not', async () => {
  const titles: string[] = []
  const off = window.page.on('titleChanged', title => {
    titles.push(title)
    // This changes the title from within the listener. The app page remembers "Preview · Second"
    // as its own and doesn't report it; otherwise "Preview · Preview · Second" would follow, and
    // so on.
    window.setTitle(`Preview · ${title}`)
  })
  await page.evaluate(() => void (document.title = 'Second'))
  await expect.poll(() => page.title()).toBe('Preview · Second')
  expect(titles).toEqual(['Second'])
  off()
})

test('a crashed page is told of and can be loaded again', async () => {
  const gone = new Promise<string>(resolve => window.page.on('gone', resolve))
  // The navigation can't finish in a page that crashes, so its failure is expected.
  await page.goto('chrome://crash').catch(() => {})
  await gone
  expect(window.page.crashed).toBe(true)
  expect(() => window.page.send('push')).toThrow()
  // The new document's commit clears `crashed`, after which `send` no longer throws.
  await window.page.load(`${options.origin}/`)
  expect(window.page.crashed).toBe(false)
  window.page.send('push', 'again')
})

test('a page that hangs is told of, and that it answers again', async () => {
  const changes: string[] = []
  const session = await page.createCDPSession()
  onTestFinished(() => session.detach())
  // A second watch beside the window's own, with short times to keep the test quick. The loop
  // below blocks the page for 3000 ms, well past the limit of 1000, and then lets it answer again.
  watchPulse(session, change => changes.push(change), { interval: 10, limit: 1000 })
  await page.evaluate(() => {
    const end = Date.now() + 3000
    while (Date.now() < end);
  })
  await expect.poll(() => changes).toEqual(['unresponsive', 'responsive'])
})

test('the clipboard takes and gives text and pictures', async () => {
  const { clipboard } = shell
  await clipboard.writeText('复制')
  expect(await clipboard.readText()).toBe('复制')
  const picture = await window.page.capture()
  expect(await clipboard.writeImage(picture)).toBe(true)
  const [item] = await clipboard.readItems()
  expect(item!.types).toEqual(['image/png'])
  // A PNG starts with one byte outside ASCII, followed by the letters "PNG", so bytes 1 to 3 are
  // read.
  expect(Buffer.from((await item!.read('image/png'))!).toString('latin1', 1, 4)).toBe('PNG')
  expect(await clipboard.writeImage(new Uint8Array([1, 2, 3]))).toBe(false)
})

test('a second window closes with its parent, and the last one ends the app’s windows', async () => {
  const allClosed = vi.fn()
  shell.onAllWindowsClosed(allClosed)
  const child = await shell.openWindow({ ...options, parent: window, bridge: undefined })
  await child.page.load(`${options.origin}/child`)
  expect(await child.normalBounds()).toMatchObject({ width: 900, height: 700 })
  window.destroy()
  // No polling: `destroy` marks the window and tells its listeners at once, without waiting for
  // the browser. The child has to follow within the same call.
  expect([window.destroyed, child.destroyed]).toEqual([true, true])
  expect(allClosed).toHaveBeenCalledOnce()
})
