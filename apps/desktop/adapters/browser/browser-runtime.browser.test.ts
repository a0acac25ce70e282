/*
 * Runs the browser runtime against a real browser and a small local web server. Agents are played
 * by owner names in one working directory, and a watching user by direct calls to `subscribe` and
 * `input`. The tests run concurrently on one runtime and server, so each must keep to its own
 * owners; the last makes its own runtime, because closing one is for good. What a page did is
 * often read from its title, and what follows later, such as popups and frames, is polled for.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import { afterAll, describe, test } from 'vitest'
import { openServer } from '#tests/support/open-server'
import type { BrowserEvent } from './browser-protocol.ts'
import { createBrowserRuntime } from './browser-runtime.ts'

/**
 * In `/long` the 100 short paragraphs give 600 characters of text with their line breaks, and
 * 11,399 more put the emoji at 11,999, across the 12,000 limit of one `read`.
 */
const pages: Record<string, string> = {
  '/form': `<title>Form</title><input aria-label="Name" value="old"><input type="checkbox" aria-label="Sure" checked>
    <button onclick="alert('Sent'); document.title = document.querySelector('input').value + frames[0].typed">Send</button>
    <iframe srcdoc="<input aria-label='Inner' oninput='typed = this.value'>"></iframe>
    <a href="/long">Long</a> <a href="/visit" target="_blank">Popup</a> <a href="mailto:a@example.com">Mail</a>`,
  '/long': `${'<p>line</p>'.repeat(100)}<p>${'x'.repeat(11_399)}😀 end`,
  '/leave': `<button onclick="location = location.href.replace('//', '//ann:secret@')">Password</button>
    <button onclick="location = window.URL.createObjectURL(new Blob(['hi'], { type: 'text/html' }))">Blob</button>`,
  '/touch': `<body style="margin:0;height:100vh"><input autofocus><script>
    for (const type of ['mousedown', 'mouseup', 'keydown', 'keyup'])
      addEventListener(type, event => document.title += ' ' + type + ':' + (event.key ?? [event.x, event.y, event.shiftKey]))
  </script>`,
}
const server = createServer(({ url = '', headers }, response) => {
  // Left without an answer; the event tells the test that the browser has really asked.
  if (url === '/never') return void server.emit('never')
  response.writeHead(200, {
    'content-type': 'text/html;charset=utf-8',
    ...(url === '/visit' && { 'set-cookie': 'seen=1' }),
  })
  // A path without a page answers with the cookie it got, which shows whether two visits share a
  // browser.
  response.end(pages[url] ?? `${headers.cookie ?? 'stranger'} ${headers['user-agent']}`)
})
const site = await openServer(server)
const runtime = createBrowserRuntime()

afterAll(async () => {
  await runtime.closeAll()
  // `close` alone would wait for connections still open, such as an unanswered `/never`.
  server.closeAllConnections()
  server.close()
})

/** One conversation's hands on its browser. */
function agent(owner: string) {
  const call = (action: string, more = {}, signal?: AbortSignal) =>
    runtime.execute('/work', owner, { action, ...more }, {}, signal)
  const act = async (...args: Parameters<typeof call>) => (await call(...args)).details
  // Finds the ref in brackets before a word and the quoted name; without a match `exec` gives null
  // and the test fails here.
  const ref = async (name: string) =>
    new RegExp(`\\[(\\w+)\\] \\w+ "${name}"`).exec(String((await act('snapshot')).snapshot))![1]
  return { call, act, ref }
}

describe.concurrent('the agent’s browser', () => {
  test('a page that never loads closes the session; what only waited is not run', async ({ expect }) => {
    const { act } = agent('patient')
    await act('open')
    // Listens before the navigation starts, or the event could pass unheard.
    const [loading, stop] = [once(server, 'never'), new AbortController()]
    const never = act('navigate', { url: `${site}/never` })
    // Queued behind the navigation. Aborted while it waits, it must fail with its own reason and
    // leave the session alone, which the timeout of `never` then closes.
    const waiting = act('close', {}, stop.signal)
    await loading
    stop.abort(new Error('stopped'))
    await expect(waiting).rejects.toThrow('stopped')
    await expect(never).rejects.toThrow('浏览器操作超时，已关闭当前浏览器会话')
    await expect(act('read')).rejects.toThrow('请先调用 open')
  })

  test('fills a form by refs, reads in pieces and works with tabs', async ({ expect }) => {
    const { call, act, ref } = agent('ann')
    // Both calls are made before a browser is up; the second must join the first one's session
    // instead of starting another.
    const [opened, again] = await Promise.all([act('open', { url: `${site}/form` }), act('open')])
    expect(opened).toMatchObject({ title: 'Form', visible: false, browserSessionId: again.browserSessionId })
    await expect(act('open', { visible: true })).rejects.toThrow('显示模式不同')
    for (const action of ['open', 'navigate', 'newTab'])
      await expect(act(action, { url: 'file:///etc/passwd' })).rejects.toThrow('仅支持不含账号密码')
    await expect(act('open', { offset: 1 })).rejects.toThrow('offset')

    await expect
      .poll(async () => (await act('snapshot')).snapshot)
      .toMatch(/"Name" value="old"[^]*"Sure" checked=true[^]*"Inner"/)
    await act('type', { ref: await ref('Name'), text: 'Ann' })
    await act('type', { ref: await ref('Inner'), text: 'typo' })
    // Selects `typo` and types a plus over it. The frame's `typed` is then `+`, so the Send button
    // makes the title `Ann+`.
    for (const key of ['Ctrl+a', '+']) await act('pressKey', { key })
    await expect(act('pressKey', { key: 'a+b' })).rejects.toThrow('按键格式无效')
    await expect(act('pressKey', { key: 'Shift+Nothing' })).rejects.toThrow('不支持此按键')
    expect(await act('click', { ref: await ref('Send') })).toMatchObject({ title: 'Ann+' })
    await expect(act('click', { ref: await ref('Mail') })).rejects.toThrow('不能打开非 HTTP/HTTPS 链接')
    expect((await call('screenshot')).content[1]).toMatchObject({
      type: 'image',
      data: expect.stringMatching(/^\/9j\//),
    })

    // The popup is selected in a later turn of the queue, hence the poll. `closeTab` without an id
    // then closes it, and the form's tab becomes current again.
    await act('click', { ref: await ref('Popup') })
    await expect
      .poll(async () => (await act('tabs')).tabs)
      .toMatchObject([{ active: false }, { url: `${site}/visit`, active: true }])
    expect(await act('closeTab')).toMatchObject({ tabId: opened.tabId })

    // Kept across the navigation to show that refs from the old page are refused.
    const link = await ref('Long')
    await act('click', { ref: link })
    await expect.poll(() => act('read')).toMatchObject({ nextOffset: 11_999, canGoBack: true })
    expect(await act('read', { offset: 11_999 })).toMatchObject({ text: '😀 end', nextOffset: null })
    await expect(act('click', { ref: link })).rejects.toThrow('元素引用已失效')
    await expect(act('snapshot', { offset: 60 })).rejects.toThrow('请从 offset: 0 重新读取')
    expect(await act('snapshot')).toMatchObject({ nextOffset: 60, total: 102 })
    expect(await act('snapshot', { offset: 60 })).toMatchObject({
      nextOffset: null,
      snapshot: expect.stringMatching(/^ {2}\[r\d+_61\]/),
    })

    // another conversation has another browser
    const other = agent('bob')
    // The popup on `/visit` set the cookie in this browser, so this agent's page shows it and the
    // other's doesn't.
    await act('newTab', { url: `${site}/who` })
    await other.act('open', { url: `${site}/who` })
    expect((await act('read')).text).toMatch(/^seen=1 .* Chrome\//)
    expect((await other.act('read')).text).toMatch(/^stranger /)
    await expect(other.act('read', { browserSessionId: opened.browserSessionId })).rejects.toThrow(
      '不属于当前 Agent 对话',
    )
    await runtime.closeOwner('/work', 'bob')
    await expect(other.act('read')).rejects.toThrow('请先调用 open')
    expect(await act('close')).toMatchObject({ status: 'closed' })
  })

  test('a tab that leaves the web is closed, and the last one closes the session', async ({ expect }) => {
    const { act, ref } = agent('curious')
    const { browserSessionId } = await act('open', { url: `${site}/leave` })
    await act('newTab', { url: `${site}/leave` })
    const told: string[] = []
    runtime.subscribe('/work', browserSessionId, event => {
      if (event.type === 'error' || event.type === 'closed')
        told.push('message' in event ? event.message : event.type)
    })
    // the click itself may or may not outlive its tab
    await act('click', { ref: await ref('Password') }).catch(() => {})
    // The tab is closed for an address with a login in it, and the other tab on `/leave` becomes
    // current.
    await expect.poll(() => act('tabs')).toMatchObject({ total: 1 })
    // A blob address on the last tab: closing that tab takes the session along, so `closed` comes
    // last.
    await act('click', { ref: await ref('Blob') }).catch(() => {})
    await expect
      .poll(() => told)
      .toEqual(['已阻止浏览器打开非 HTTP/HTTPS 地址', '已关闭跳转到非 HTTP/HTTPS 地址的标签页', 'closed'])
  })

  test('a user watches and takes over, but never acts on an old picture', async ({ expect }) => {
    const { act } = agent('watched')
    const { browserSessionId: id, tabId } = await act('open', { url: `${site}/touch` })
    const input = (event: object) => runtime.input('/work', id, tabId, event)
    // `open` without a url isn't a driving action, so asking for the title doesn't let go of what
    // the user holds down.
    const title = async () => (await act('open')).title
    expect([runtime.hasOwner('/work', 'watched', id), runtime.hasOwner('/work', 'ann', id)]).toEqual([
      true,
      false,
    ])
    expect(runtime.getSession('/other', id)).toBeUndefined()

    const events: BrowserEvent[] = []
    const leave = runtime.subscribe('/work', id, event => events.push(event))
    expect(events).toMatchObject([{ type: 'state' }])
    await expect
      .poll(() => events.findLast(({ type }) => type === 'frame'))
      .toMatchObject({ tabId, width: 1280, height: 800 })

    await input({ type: 'key', key: 'Shift', event: 'down' })
    await input({ type: 'click', x: 300, y: 200, modifiers: ['Shift'] })
    await input({ type: 'mouse', event: 'move', x: -50, y: 0 })
    // An empty list means no modifiers, so the held Shift must go up before the button goes down.
    await input({ type: 'mouse', event: 'down', x: 400, y: 500, modifiers: [] })
    expect(await title()).toBe(
      'keydown:Shift mousedown:300,200,true mouseup:300,200,true keyup:Shift mousedown:400,500,false',
    )
    // With the last watcher gone nobody could release the button, so the session does it.
    leave()
    const heard = events.length
    expect(await title()).toMatch(/mouseup:400,500,false$/)
    // The picture is 1280 wide, so its last column is 1279.
    await expect(input({ type: 'click', x: 1280, y: 0 })).rejects.toMatchObject({ status: 400 })
    await expect(input({ type: 'key', key: 'Nothing', event: 'down' })).rejects.toThrow('不支持此按键')

    let click: Promise<unknown> | undefined
    await runtime.execute(
      '/work',
      'watched',
      { action: 'navigate', url: `${site}/touch` },
      {},
      undefined,
      () => {
        // Made as the navigation's turn begins, so the click refers to the page about to go. It
        // must be refused with 409, and the empty title shows that it never arrived.
        click = input({ type: 'click', x: 1, y: 1 }).catch(error => error)
      },
    )
    expect(await click).toMatchObject({ status: 409 })
    expect(await title()).toBe('')
    expect(await input({ type: 'navigate', url: `${site}/form` })).toMatchObject({ title: 'Form' })
    expect(await input({ type: 'back' })).toMatchObject({ url: `${site}/touch`, canGoForward: true })
    expect(events).toHaveLength(heard)
    await act('close')
    await expect(input({ type: 'release' })).rejects.toMatchObject({ status: 404 })
  })

  test('closing everything also ends a browser that is starting', async ({ expect }) => {
    const own = createBrowserRuntime()
    const open = () => own.execute('/work', 'late', { action: 'open' })
    // The expectation is attached before closing, so the rejection doesn't go unhandled.
    const refused = expect(open()).rejects.toThrow('浏览器运行时正在关闭')
    await own.closeAll()
    await refused
    await expect(open()).rejects.toThrow('浏览器运行时正在关闭')
  })
})
