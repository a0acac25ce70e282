/*
 * Starts real servers on temporary data and talks to them over HTTP, mostly with small routes made
 * up for the single test. `start` puts those routes into one area and registers the server's stop,
 * which runs after the test. `renderer.committed()` plays the part of a page load: once it has
 * been called, requests to the API are tied to the current page's id. Tests about order hold
 * handlers back with promises and compare a list of events, so they don't depend on which request
 * happens to be faster.
 */
import { once } from 'node:events'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { Client, request as send } from 'undici'
import { afterEach, expect, test } from 'vitest'
import { incomingRequestSignal } from '#runtime-core/http/http-incoming-requests'
import { outlivePage } from '#runtime-core/http/outlive-page'
import type { Area, RouteHelpers } from '#runtime-core/http/routes'
import { startTestRuntime } from './start-test-runtime.ts'

type Route = (request: IncomingMessage, response: ServerResponse, helpers: RouteHelpers) => unknown

const stops: Array<() => Promise<void>> = []
afterEach(async () => {
  // `splice(0)` empties the list while handing it over, so the next test begins without the
  // servers of this one.
  for (const stop of stops.splice(0)) await stop()
})

/**
 * The one area stands in for the whole area table, so only the given routes answer beside what the
 * server frame does itself.
 */
async function start(routes: Record<string, Route> = {}, area: Area = {}) {
  const runtime = await startTestRuntime({}, [
    () => ({
      ...area,
      // The result tells the frame whether the path was ours. An unlisted path gives false and
      // ends as a 404.
      async handle(request, response, url, helpers) {
        const route = routes[url.pathname]
        await route?.(request, response, helpers)
        return route !== undefined
      },
    }),
  ])
  stops.push(runtime.stop)
  return runtime
}

const saved: Route = (_request, response, { json }) => json(response, 200, { ok: true })

test('a request is tested for token, host, origin, page and project, in this order', async () => {
  const runtime = await start({ '/api/save': saved })
  runtime.renderer.committed()
  // Everything is wrong at first. Each step below mends one header, and the reply then shows the
  // next check in line.
  const headers: Record<string, string> = {
    host: 'rebound.example',
    origin: 'http://other.example',
    'x-quorvex-document': 'an old page',
    'x-workspace-project': 'one',
  }
  // The mended headers stay mended. The third step, for example, has the right cookie and host but
  // still a foreign origin, hence 403. Both 409 replies differ only in their message: first the
  // page is outdated, then the header names project "one" while the query says "two".
  const steps: Array<[mended: Record<string, string>, status: number, error?: string]> = [
    [{}, 401],
    [{ cookie: `other=1; quor_desktop=${runtime.token}` }, 421],
    [{ host: new URL(runtime.address).host }, 403],
    [{ origin: runtime.address }, 409, '工作区页面已更新，本次旧页面请求未执行，请重新读取'],
    [{ 'x-quorvex-document': runtime.renderer.epoch() }, 409, '请求的工作区项目不一致，请重新读取'],
    [{ 'x-workspace-project': 'two' }, 200],
  ]
  for (const [mended, status, error = '请求被拒绝，请刷新页面后重试'] of steps) {
    Object.assign(headers, mended)
    const reply = await send(`${runtime.address}/api/save?project=two`, { method: 'POST', headers })
    expect(reply.statusCode).toBe(status)
    expect(await reply.body.json()).toEqual(status === 200 ? { ok: true } : { error })
  }
})

// A URL parser turns each of these into /api/save, so a check on the raw text alone would miss
// them.
test.each(['//x/api/save', '/x/../api/save', '/%2e/api/save'])(
  'the old page gains nothing by writing a path as %s',
  async path => {
    const runtime = await start({ '/api/save': saved })
    runtime.renderer.committed()
    const headers = { cookie: `quor_desktop=${runtime.token}` }
    // The client sends the path exactly as written, whereas fetch would tidy it first. The cookie
    // is right but no page id is sent, so 409 shows that the page check took place.
    const reply = await new Client(runtime.address).request({ path, method: 'POST', headers })
    expect(reply.statusCode).toBe(409)
    await reply.body.dump()
  },
)

test("the page's streams are admitted by its id, for as long as the window shows it", async () => {
  const runtime = await start({ '/api/stream': saved })
  runtime.renderer.committed()
  // Read once, so the second `ask` still sends the id of the first page. No cookie is sent at all.
  const headers = { 'x-quorvex-document': runtime.renderer.epoch() }
  const ask = async () => {
    const reply = await send(`${runtime.address}/api/stream`, { method: 'POST', headers })
    await reply.body.dump()
    return reply.statusCode
  }
  expect(await ask()).toBe(200)
  runtime.renderer.committed()
  // The refusal is 401 and not 409: without a cookie the id was the only credential, and it no
  // longer counts.
  expect(await ask()).toBe(401)
})

test('callers with credentials of their own need no cookie and no page, but the right host', async () => {
  const runtime = await start(
    { '/mcp': saved, '/other': saved },
    { ownCredentials: pathname => pathname === '/mcp' },
  )
  runtime.renderer.committed()
  const ask = async (path: string, headers = {}) => {
    const reply = await send(runtime.address + path, { method: 'POST', headers })
    await reply.body.dump()
    return reply.statusCode
  }
  expect(await ask('/mcp')).toBe(200)
  // Credentials of its own don't spare a caller the host check.
  expect(await ask('/mcp', { host: 'rebound.example' })).toBe(421)
  expect(await ask('/other')).toBe(401)
})

test('a new page cuts the old streams and reads what the old page saved last', async () => {
  const events: string[] = []
  // `ordered` tells that the generation has begun, `reloaded` lets the save go on only after the
  // new page is there.
  const ordered = Promise.withResolvers<void>()
  const reloaded = Promise.withResolvers<void>()
  const runtime = await start({
    '/api/stream': async (_request, response) => {
      response.write('first')
      await once(response, 'close')
    },
    '/api/save': async () => {
      events.push('saving')
      await reloaded.promise
      // Leaves the new page's read time to arrive first. If it didn't wait for the save, "read"
      // would come before "saved".
      await sleep(150)
      events.push('saved')
    },
    '/api/generate': outlivePage(() => {
      ordered.resolve()
      // Never settles. Without `outlivePage` the new page would wait for this job forever.
      return new Promise(() => {})
    }),
    '/api/read': (...call) => {
      events.push('read')
      return saved(...call)
    },
  })
  // The id is read at each call, so the same helper speaks for the old page before the reload and
  // for the new one after it.
  const post = (path: string, signal?: AbortSignal) =>
    runtime.request(path, {
      method: 'POST',
      headers: { 'x-quorvex-document': runtime.renderer.epoch() },
      signal,
    })

  runtime.renderer.committed()
  const stream = await post('/api/stream')
  // The expectation is attached before the reload, so the rejection already has a handler when it
  // comes.
  const cut = expect(stream.text()).rejects.toThrow()
  const lost = [post('/api/save'), post('/api/generate')].map(reply => expect(reply).rejects.toThrow())
  // Both handlers must be running before the reload; a request that had not started would be
  // refused instead of cut.
  await expect.poll(() => events).toEqual(['saving'])
  await ordered.promise

  runtime.renderer.committed()
  reloaded.resolve()
  expect((await post('/api/read')).status).toBe(200)
  expect(events).toEqual(['saving', 'saved', 'read'])
  await Promise.all([cut, ...lost])
})

test('a cloud service that stays silent holds up neither a reloaded page nor the end', async () => {
  const waiting: string[] = []
  const runtime = await startTestRuntime({
    // Notes the address and never answers, as a service would that accepts requests and stays
    // silent.
    requestFetch: address => new Promise(() => waiting.push(String(address))),
  })
  stops.push(runtime.stop)
  const send = (method: string, path: string) =>
    runtime.request(path, {
      method,
      headers: { origin: runtime.address, 'x-quorvex-document': runtime.renderer.epoch() },
    })
  const askCloud = () =>
    [send('GET', '/api/imagine/announcements'), send('POST', '/api/imagine/email/verify-code')].map(reply =>
      expect(reply).rejects.toThrow(),
    )

  runtime.renderer.committed()
  const lost = askCloud()
  // Two requests hang now. After the reload two more are sent, which makes the four that are
  // awaited before stopping.
  await expect.poll(() => waiting).toHaveLength(2)
  runtime.renderer.committed()
  expect((await send('GET', '/api/imagine/workspace/projects')).status).toBe(200)
  lost.push(...askCloud())
  await expect.poll(() => waiting).toHaveLength(4)
  // Would run into the test's time limit if stopping waited for the cloud's answers.
  await runtime.stop()
  await Promise.all(lost)
})

test('stopping refuses new requests, cuts streams and waits for a running save', async () => {
  const events: string[] = []
  const saving = Promise.withResolvers<void>()
  const refused = Promise.withResolvers<void>()
  const runtime = await start(
    {
      '/api/stream': async (request, response) => {
        response.write('first')
        // Ends through the request's own signal, which stopping must therefore abort.
        await once(incomingRequestSignal(request)!, 'abort')
        events.push('stream ended')
      },
      '/api/save': async () => {
        saving.resolve()
        // Holds the save, and with it the server, open until the late request has been refused.
        await refused.promise
        await sleep(150)
        events.push('saved')
      },
    },
    { stop: async () => void events.push('area stopped') },
  )
  const stream = await runtime.request('/api/stream')
  const cut = expect(stream.text()).rejects.toThrow()
  const lost = expect(runtime.request('/api/save')).rejects.toThrow()
  await saving.promise

  const stopped = runtime.stop()
  // `finally` releases the save even if this request fails; otherwise stopping would never end.
  const late = await runtime.request('/api/save').finally(refused.resolve)
  expect([late.status, await late.json()]).toEqual([503, { error: '服务正在关闭，请稍后重试' }])
  await Promise.all([stopped, cut, lost])
  // Sorted because areas and requests are stopped side by side, so their order isn't fixed.
  expect(events.toSorted()).toEqual(['area stopped', 'saved', 'stream ended'])
  // Now nothing listens any more, so the connection itself fails instead of getting a 503.
  await expect(runtime.request('/api/save')).rejects.toThrow()
})

test('bodies are read up to a limit, and the refusal reaches the sender', async () => {
  const runtime = await start({
    '/api/echo': async (request, response, { json, readJson }) =>
      json(response, 200, await readJson(request, 10)),
  })
  const echo = async (body: BodyInit) => {
    // Fetch demands `duplex` for a body that is a stream.
    const reply = await runtime.request('/api/echo', { method: 'POST', body, duplex: 'half' } as RequestInit)
    return [reply.status, await reply.json()]
  }
  // Exactly 10 bytes, which is still allowed; the 11 bytes of {"a":12345} are too many. An empty
  // body reads as an empty object, and an array is refused.
  expect(await echo('{"a":1234}')).toEqual([200, { a: 1234 }])
  expect(await echo('')).toEqual([200, {}])
  expect(await echo('[1]')).toEqual([400, { error: '请求格式无效' }])
  expect(await echo('{"a":12345}')).toEqual([413, { error: '请求体过大' }])
  // A stream announces no length, so the limit is hit while reading. The sender is still writing
  // then and must get the reply all the same.
  expect(await echo(new Blob(['x'.repeat(5_000_000)]).stream())).toEqual([413, { error: '请求体过大' }])
})

test('a failure becomes one JSON reply, and a broken stream never looks complete', async () => {
  const runtime = await start({
    '/api/broken': () => {
      // A failure can't pass itself off as a success: its status 200 becomes 500, while message
      // and explanation are kept.
      throw Object.assign(new Error('保存失败'), { status: 200, errorExplanation: { version: 1 } })
    },
    '/api/full': () => {
      const full = Object.assign(new Error('database or disk is full'), { errcode: 13 })
      // The telling error is wrapped together with the failed rollback, so the cause has to be
      // looked for inside.
      throw new AggregateError([full, new Error('cannot rollback - no transaction is active')])
    },
    '/api/read-only': () => {
      const path = join(runtime.directory, 'projects/a')
      throw Object.assign(new Error('EROFS: read-only file system'), { code: 'EROFS', path })
    },
    '/api/busy': () => {
      throw Object.assign(new Error('database is locked'), { errcode: 261 })
    },
    '/api/cut': (_request, response) => {
      // This sends the headers with status 200, so the later failure can only be shown by breaking
      // the connection.
      response.write('half')
      throw Object.assign(new Error('保存失败'), { status: 500 })
    },
  })
  const reply = await runtime.request('/api/broken')
  expect([reply.status, await reply.json()]).toEqual([
    500,
    { error: '保存失败', errorExplanation: { version: 1 } },
  ])
  const disk = ['full', 'read-only'].map(async how => (await runtime.request(`/api/${how}`)).json())
  expect(await Promise.all(disk)).toEqual([
    { error: '此设备空间不足，请释放空间后重试' },
    { error: '数据文件夹无法写入，请检查它的权限后重试' },
  ])
  const busy = await runtime.request('/api/busy')
  expect([busy.status, await busy.json()]).toEqual([503, { error: '请求失败，请稍后重试' }])
  await expect(runtime.request('/api/cut').then(cut => cut.text())).rejects.toThrow()
  expect((await runtime.request('/api/unknown')).status).toBe(404)
})

test('the page files come with their types, policy and caching, and nothing outside their folder', async () => {
  const runtime = await start()
  await writeFile(join(runtime.webRoot, 'assets/main-1a2b.js'), 'export {}')
  const asset = await runtime.request('/assets/main-1a2b.js')
  expect(asset.headers.get('content-type')).toBe('text/javascript; charset=utf-8')
  expect(asset.headers.get('cache-control')).toContain('immutable')

  const policy = async () => (await runtime.request('/')).headers.get('content-security-policy')
  expect(await policy()).toMatch(/^script-src 'self' blob:; /)
  // the digest of "a\nb", whichever line ends the file has
  const digest = "'sha256-fhj3NzEbLcOy8mndeDlrA1HxT7Zu+oefdoyyMYGIPHg='"
  await writeFile(
    join(runtime.webRoot, 'index.html'),
    '<script>a\r\nb</script><script>a\nb</script><script src="x.js"></script>',
  )
  // Both inline scripts share one digest, since HTML reads CRLF as a line feed. The semicolon
  // right after it shows that it is listed once and that the script with a `src` adds none.
  expect(await policy()).toContain(`script-src 'self' blob: ${digest};`)

  const page = await runtime.request('/')
  const again = await runtime.request('/', { headers: { 'if-none-match': page.headers.get('etag')! } })
  expect(again.status).toBe(304)
  // An encoded slash, a null byte, a malformed escape and a folder: each is a plain 404, not a
  // failure.
  for (const path of ['/..%2fserver-port', '/%00', '/%ff', '/assets'])
    expect((await runtime.request(path)).status).toBe(404)
})

test('the port stays the same from start to start, unless another program holds it', async () => {
  const directory = await mkdtemp(join(tmpdir(), 'quorvex-port-'))
  stops.push(() => rm(directory, { recursive: true }))
  const startAndStop = async (meanwhile = async () => {}) => {
    const runtime = await startTestRuntime({ directory })
    await meanwhile()
    await runtime.stop()
    return Number(new URL(runtime.address).port)
  }
  let other = 0
  // The second server starts while the first holds the port, so it gets another for that run. The
  // last start finds the first port again, which shows that the substitute was not remembered.
  const port = await startAndStop(async () => void (other = await startAndStop()))
  expect(port).toBeLessThan(32_768)
  expect(other).not.toBe(port)
  expect(await startAndStop()).toBe(port)
})
