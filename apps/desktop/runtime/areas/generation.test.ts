import { createHash, randomUUID } from 'node:crypto'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { GenerationJob } from '#contracts/generation/generation-records'
import type { CanvasNode } from '#creative-core/canvas-document'
import { canvasMediaPath } from '#creative-core/canvas-media'
import { makeMedia, probeVideo } from '#media-core/testing/media'
import { areas } from '#runtime/areas'
import type { RuntimeServices } from '#runtime/services'
import { startTestRuntime } from '#runtime/start-test-runtime'
import { TaskTable } from '#runtime/tasks/task-table'
import { startTestCloud, type TestCloud } from '#tools/local-cloud/testing'

let cloud: TestCloud
let runtime: Awaited<ReturnType<typeof startTestRuntime>>
let services: RuntimeServices
/** What the app has asked of the cloud. */
let requests: string[] = []
/** A company's filter answers orders by a web page: in their place, or in place of the cloud's reply. */
let filter: 'orders' | 'replies' | undefined
/** What its replies to orders wait for. */
let gate: Promise<void> | undefined
/** What its questions about jobs wait for, which it also asks by itself every few seconds. */
let questionGate: Promise<void> | undefined
/** So many of them are answered as if there were no such job. */
let unknown = 0
/** What becomes of a file on its way, down or up. */
let spoiling: ((reply: Response) => Promise<Response>) | undefined
beforeAll(async () => {
  vi.stubEnv('QUOR_ALLOW_INSECURE_CLOUD_ORIGIN', '1')
  cloud = await startTestCloud()
  const requestFetch: typeof fetch = async (url, init) => {
    const { pathname } = new URL(String(url))
    if (pathname.startsWith('/api/imagine/generation/')) {
      await questionGate
      if (unknown) {
        unknown--
        requests.push(`${init?.method} ${pathname}`)
        return Response.json({ error: '没有找到这条生成任务' }, { status: 404 })
      }
    }
    const isFiltered = filter && pathname.endsWith('/desktop/generate')
    const page = new Response('<!doctype html><title>Blocked</title>', { status: 403 })
    if (isFiltered && filter === 'orders') return page
    const reply = await fetch(url, init)
    requests.push(`${init?.method} ${pathname}`)
    if (/\/desktop\/(results|references)\//.test(pathname) && spoiling) return spoiling(reply)
    if (isFiltered) return page
    if (pathname.endsWith('/desktop/generate')) await gate
    return reply
  }
  runtime = await startTestRuntime({ origin: cloud.origin, requestFetch }, [
    ...areas,
    all => {
      services = all
      return {}
    },
  ])
})
afterAll(async () => {
  await runtime?.stop()
  await cloud?.stop()
})
beforeEach(async () => {
  await signIn(`${randomUUID()}@example.com`)
  requests = []
})

const signIn = (email: string) =>
  runtime.ask('POST', '/api/imagine/email/verify-code', { email, code: '123456' })

async function balance() {
  const { body } = await runtime.ask('GET', '/api/imagine/session?fresh=1')
  return body.session.user.points as number
}

function order(changes: object = {}) {
  const requestId = randomUUID()
  const names = { requestId, idempotencyKey: requestId, async: true, outputDirectory: 'pictures' }
  return {
    providerId: 'quorvex',
    model: 'gpt-image-2',
    prompt: '雪地里的狐狸',
    size: '256x256',
    count: 1,
    ...names,
    ...changes,
  }
}

const clip = {
  providerId: 'quorvex',
  model: 'seedance-2.0',
  mode: 'text',
  duration: 5,
  resolution: '480p',
  ratio: '16:9',
}

const submit = (request: object) =>
  runtime.ask('POST', `/api/imagine/${'mode' in request ? 'video' : 'generate'}`, request)
const ask = (id: string, action = '') =>
  runtime.ask(action ? 'POST' : 'GET', `/api/imagine/generation/${id}${action}`, action ? {} : undefined)

async function until(id: string, ...states: (string | undefined)[]): Promise<GenerationJob> {
  for (let tries = 0; tries < 900; tries++) {
    const { body } = await ask(id)
    if (states.includes(body.status)) return body
    await pause(50)
  }
  throw new Error(`The task did not become ${states}.`)
}

const TASK = 'SELECT status FROM desktop_tasks WHERE request_id = ?'
async function makePicture(source: string, type = 'png') {
  const folder = await mkdtemp(join(tmpdir(), 'quorvex-picture-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  return readFile(makeMedia(join(folder, `a.${type}`), source, ['-frames:v', '1']))
}

const fileUrl = (path: string) => `/api/imagine/workspace/files?path=${encodeURIComponent(path)}`

/** As if the time had passed meanwhile; timers go on as before. */
function passTime(milliseconds: number) {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + milliseconds })
  onTestFinished(() => void vi.useRealTimers())
}

test('a picture is ordered once under its id, saved in the project, and confirmed to the cloud', async () => {
  const request = order()
  const { quote, points } = (await runtime.ask('POST', '/api/imagine/estimate', request)).body
  const before = await balance()
  const replies = await Promise.all([submit({ ...request, expectedQuote: quote }), submit(request)])
  expect(replies.map(({ body }) => body.requestId)).toEqual([request.requestId, request.requestId])

  const { images, delivery } = await until(request.requestId, 'succeeded')
  const path = `${request.outputDirectory}/${request.requestId}-0.png`
  expect(images).toMatchObject([{ path, mime: 'image/png', downloadSource: 'platform-download' }])
  expect(delivery).toEqual({ target: 'desktop', status: 'saved' })
  const file = await runtime.request(images![0]!.url!)
  expect([file.status, file.headers.get('content-type')]).toEqual([200, 'image/png'])
  expect(requests.filter(sent => sent.endsWith('/desktop/generate'))).toHaveLength(1)
  await expect.poll(() => requests.filter(sent => sent.endsWith('/delivered'))).toHaveLength(1)
  expect(await balance()).toBe(before - points)

  expect((await submit(request)).body).toMatchObject({ status: 'succeeded', images: [{ path }] })
  expect(await submit({ ...request, prompt: '猫' })).toMatchObject({
    status: 409,
    body: { error: '原任务参数已变化，请继续取回原任务；如需新参数，请使用新的任务编号' },
  })
  expect(await submit({ ...request, outputDirectory: 'other' })).toMatchObject({
    status: 409,
    body: { error: '任务编号已绑定其他项目或账号' },
  })
})

test('a price that has changed refuses the order and costs nothing', async () => {
  const request = order()
  const { quote } = (await runtime.ask('POST', '/api/imagine/estimate', request)).body
  const before = await balance()
  await cloud.control('reprice')
  expect(await submit({ ...request, expectedQuote: quote })).toEqual({
    status: 409,
    body: { error: '模型价格刚刚发生变化，请重新询价后再提交' },
  })
  expect((await ask(request.requestId)).body).toMatchObject({ status: 'failed', submissionUncertain: false })
  expect(await balance()).toBe(before)
})

test('a cancelled job is paid for only when it was running', async () => {
  const before = await balance()
  const waiting = order({ prompt: '!wait 20\n山' })
  await submit(waiting)
  expect(await services.tasks.pending('default')).toMatchObject([{ requestId: waiting.requestId }])
  expect(await services.files.hooks.canvasCleanupReferences!('default')).toEqual(['pictures'])
  const free = (await ask(waiting.requestId, '/cancel')).body
  expect(free).toMatchObject({ status: 'cancelled', chargedPoints: 0, balance: before })

  const running = order({ prompt: '!slow 20\n山' })
  const { points } = (await submit(running)).body
  await until(running.requestId, 'running')
  const paid = (await ask(running.requestId, '/cancel')).body
  expect(paid).toMatchObject({ status: 'cancelled', chargedPoints: points, balance: before - points })
  expect(await balance()).toBe(before - points)
})

test('three pictures land on a canvas that is closed, and landing again changes no byte', async () => {
  const nodeId = randomUUID()
  const request = order({ count: 3, outputDirectory: `assets/${nodeId}` })
  const node = {
    id: nodeId,
    type: 'remote-imageGenerationNode',
    position: { x: 100, y: 50 },
    data: {
      label: '狐狸',
      taskRequestId: request.requestId,
      taskOutputPath: '',
      taskExtraNodeIds: ['second'],
    },
  }
  const viewport = { x: 0, y: 0, zoom: 1 }
  const canvas = { quorvexCanvas: true, nodes: [node], edges: [], viewport }
  const content = JSON.stringify(canvas)
  const written = { operation: 'write', path: '画布.json', revision: null, content, encoding: 'text' }
  expect((await runtime.ask('POST', '/api/imagine/workspace/files', written)).status).toBe(200)

  await submit(request)
  const { images = [] } = await until(request.requestId, 'succeeded')
  const read = async () => (await runtime.request(fileUrl('画布.json'))).text()
  const delivered = await read()
  const { nodes } = JSON.parse(delivered)
  const shown = (nodes as CanvasNode[]).map(({ id, position, data = {} }) => [
    id,
    position?.x,
    data.label,
    canvasMediaPath(data.outputs, 'image'),
  ])
  expect(shown).toEqual([
    [nodeId, 100, '狐狸', images[0]?.path],
    ['second', 860, '狐狸 · 2', images[1]?.path],
    [`${request.requestId}-result-3`, 1620, '狐狸 · 3', images[2]?.path],
  ])
  expect(nodes[0].data).not.toHaveProperty('taskRequestId')
  const { entries } = (await runtime.ask('GET', '/api/imagine/workspace/files')).body
  const saved = entries.filter(({ path }: { path: string }) => path.startsWith(`assets/${nodeId}/`))
  expect(saved.map(({ displayName }: { displayName: string }) => displayName)).toEqual(
    Array(3).fill(expect.stringMatching(/^狐狸_图片_\d{8}_\d{3}\.png$/)),
  )

  const key = `delivery:${request.requestId}`
  const confirmed = () =>
    expect.poll(() => services.store.get('SELECT 1 FROM desktop_meta WHERE key = ?', key)).toBeUndefined()
  await confirmed()
  // as if the app had ended before it had noted that the canvas has them
  const [task] = await services.store.all<{ result: string; account: string }>(
    'SELECT result, account FROM desktop_tasks WHERE request_id = ?',
    request.requestId,
  )
  const { files } = JSON.parse(task!.result).localDownload
  const results = files.map(({ key, ...file }: { key: string }) => ({ ...file, id: key.slice(3) }))
  const record = {
    account: task!.account,
    project: 'default',
    results,
    savedFiles: files,
    canvasSaved: false,
  }
  await services.store.run('INSERT INTO desktop_meta VALUES (?, ?)', key, JSON.stringify(record))
  await confirmed()
  expect(await read()).toBe(delivered)
})

test('the cloud keeps its copy of a result whose bytes aren’t on the disk as they came', async () => {
  const { hooks, locate } = services.files
  const { indexed } = hooks
  hooks.indexed = async (project, files, change) => {
    hooks.indexed = indexed
    await indexed?.(project, files, change)
    const { diskPath, size } = await locate(files[0]!.path, project)
    await writeFile(diskPath!, Buffer.alloc(size))
  }
  const [damaged, sound] = [order({ prompt: '坏' }), order({ prompt: '好' })]
  for (const request of [damaged, sound]) {
    await submit(request)
    await until(request.requestId, 'succeeded')
  }
  await expect
    .poll(() => requests.filter(sent => sent.endsWith('/delivered')))
    .toEqual([expect.stringContaining(sound.requestId)])
})

test('a picture that arrived damaged is fetched again once the cloud has noticed', async () => {
  const pixels = await makePicture('testsrc=s=64x48')
  // another picture, whole and of the right type: nothing here can tell
  spoiling = async () => {
    spoiling = undefined
    return new Response(new Uint8Array(pixels), { headers: { 'content-type': 'image/png' } })
  }
  const request = order({ prompt: '桃' })
  await submit(request)
  const { images } = await until(request.requestId, 'succeeded')
  const size = async () => (await (await runtime.request(images![0]!.url!)).bytes()).length
  await expect.poll(size).not.toBe(pixels.length)
  const sql = 'SELECT value FROM desktop_meta WHERE key = ?'
  const owed = async () =>
    (await services.store.get<{ value: string }>(sql, `delivery:${request.requestId}`))?.value
  // the pause before the next try begins once the new file is in what the cloud is to hear
  await expect.poll(owed).not.toContain(createHash('sha256').update(pixels).digest('hex'))
  passTime(31_000)
  await expect.poll(owed).toBeUndefined()
})

test('what a project still has made ends with it', async () => {
  const before = await balance()
  const { project } = (await runtime.ask('POST', '/api/imagine/workspace/projects', { name: '短片' })).body
  const waiting = order({ prompt: '!wait 20\n山' })
  await runtime.ask('POST', `/api/imagine/generate?project=${project.id}`, waiting)
  const left = `/api/imagine/workspace/projects/unfinished?id=${project.id}`
  expect((await runtime.ask('GET', left)).body.jobs).toMatchObject([{ requestId: waiting.requestId }])
  await runtime.ask('POST', '/api/imagine/workspace/projects/remove', { id: project.id })
  await expect.poll(balance).toBe(before)
  const status = async () => (await services.store.get<{ status: string }>(TASK, waiting.requestId))?.status
  await expect.poll(status).toBe('cancelled')
})

test('an account that leaves in the middle of its order finds the job when it returns', async () => {
  await signIn('ann@example.com')
  const request = order()
  const { promise, resolve } = Promise.withResolvers<void>()
  gate = promise
  const submitted = submit(request)
  await expect.poll(() => requests.some(sent => sent.endsWith('/desktop/generate'))).toBe(true)
  await signIn('bob@example.com')
  resolve()
  expect(await submitted).toEqual({
    status: 409,
    body: { error: '账号已切换，原任务仍保留在原账号', activeRequestId: request.requestId },
  })
  expect(await ask(request.requestId)).toMatchObject({
    status: 401,
    body: { error: '请登录提交此任务的账号：ann@example.com', code: 'OTHER_ACCOUNT' },
  })
  expect((await runtime.ask('GET', '/api/imagine/history')).body.items).toEqual([])
  await signIn('ann@example.com')
  await until(request.requestId, 'succeeded')
  expect(requests.filter(sent => sent.endsWith('/desktop/generate'))).toHaveLength(1)
})

test('while the cloud takes its time over an order, the page has its reply, and hears later how it was turned away', async () => {
  const { promise, resolve } = Promise.withResolvers<void>()
  gate = promise
  const request = order({ prompt: '!poor\n云' })
  expect((await submit(request)).body).toMatchObject({ status: 'submitting', requestId: request.requestId })
  resolve()
  const { error, refusal } = await until(request.requestId, 'failed')
  expect([error, refusal]).toEqual(['积分不足，请先充值后生成', { status: 402 }])
})

test('references are sent once, whoever names them', async () => {
  const source = order()
  await submit(source)
  const [picture] = (await until(source.requestId, 'succeeded')).images!
  const bytes = await (await runtime.request(picture!.url!)).arrayBuffer()
  const put = { method: 'PUT', headers: { origin: runtime.address, 'content-type': 'image/png' } }
  await runtime.request(fileUrl('同一张.png'), {
    ...put,
    body: Buffer.concat([Buffer.from(bytes), Buffer.of(0)]),
  })
  await runtime.request(fileUrl('又一张.png'), {
    ...put,
    body: Buffer.concat([Buffer.from(bytes), Buffer.of(0)]),
  })

  const referenceFiles = [{ path: '同一张.png' }, { path: '又一张.png' }]
  const orders = [order({ referenceFiles }), order({ referenceFiles })]
  const estimate = await runtime.ask('POST', '/api/imagine/estimate', orders[0])
  expect(estimate.body.points).toBeGreaterThan(0)
  const replies = await Promise.all(orders.map(submit))
  expect(replies.map(({ status }) => status)).toEqual([200, 200])
  expect(requests.filter(sent => sent.startsWith('PUT'))).toHaveLength(1)

  const { url } = (await runtime.ask('POST', '/api/imagine/reference-url', { path: '同一张.png' })).body
  expect((await fetch(url)).headers.get('content-type')).toBe('image/png')
  const stale = order({ referenceFiles: [{ path: '同一张.png', revision: 'old' }] })
  expect(await submit(stale)).toMatchObject({ status: 409, body: { error: '参考素材已更新，请重新读取' } })

  spoiling = async () => new Response('<h1>403</h1>', { status: 403 })
  onTestFinished(() => (spoiling = undefined))
  await runtime.request(fileUrl('新的.png'), { ...put, body: Buffer.from(bytes) })
  const blocked = order({ referenceFiles: [{ path: '新的.png' }] })
  expect(await runtime.ask('POST', '/api/imagine/estimate', blocked)).toEqual({
    status: 424,
    body: { error: '参考素材“新的.png”上传失败，请稍后重试' },
  })
})

test('a repainted picture has its own size again, and the cloud still knows its answer', async () => {
  const mask = await makePicture("color=black:s=320x256,format=rgba,geq=r=0:g=0:b=0:a='if(gt(X,160),0,255)'")
  const fit = { size: { width: 320, height: 256 }, png: true }
  const edit = { mask: `data:image/png;base64,${mask.toString('base64')}` }
  async function repaint(type: string, background: string) {
    const put = { method: 'PUT', headers: { origin: runtime.address, 'content-type': `image/${type}` } }
    const [path, body] = [`原图.${type}`, await makePicture('color=red:s=500x400', type)]
    await runtime.request(fileUrl(path), { ...put, body })
    const request = order({ size: '320x256', background, referenceFiles: [{ path, fit }], edit })
    expect(await submit(request)).toMatchObject({ status: 200 })
    const [picture] = (await until(request.requestId, 'succeeded')).images!
    return { request, bytes: Buffer.from(await (await runtime.request(picture!.url!)).bytes()) }
  }
  const sizeOfPng = (bytes: Buffer) => [bytes.readUInt32BE(16), bytes.readUInt32BE(20)]
  // no JPEG could hold what the model leaves clear
  expect(sizeOfPng((await repaint('jpeg', 'transparent')).bytes)).toEqual([500, 400])
  await expect.poll(() => requests.filter(sent => sent.endsWith('/delivered'))).toHaveLength(1)
  requests.length = 0

  const { request, bytes } = await repaint('png', 'opaque')
  expect(sizeOfPng(bytes)).toEqual([500, 400])
  await expect.poll(() => requests.filter(sent => sent.endsWith('/delivered'))).toHaveLength(1)
  await expect
    .poll(() =>
      services.store.all('SELECT key FROM desktop_meta WHERE key = ?', `delivery:${request.requestId}`),
    )
    .toEqual([])
})

test('a photograph that lies on its side is sent upright, an animation as a picture, and none too large', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'quorvex-photograph-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const lying = await readFile(makeMedia(join(folder, 'lying.jpg'), 'testsrc=s=64x48', ['-frames:v', '1']))
  // a camera's note that the picture has to be turned by a quarter
  const note = Buffer.from('ffe1002245786966000049492a0008000000010012010300010000000600000000000000', 'hex')
  const body = Buffer.concat([lying.subarray(0, 2), note, lying.subarray(2)])
  const moving = makeMedia(join(folder, 'moving.webp'), 'testsrc=s=64x48:d=1:r=5', ['-c:v', 'libwebp_anim'])
  const put = { method: 'PUT', headers: { origin: runtime.address, 'content-type': 'image/jpeg' } }
  await runtime.request(fileUrl('照片.jpg'), { ...put, body })
  put.headers['content-type'] = 'image/webp'
  await runtime.request(fileUrl('动图.webp'), { ...put, body: await readFile(moving) })

  async function sent(path: string, fit?: object) {
    const reply = await runtime.ask('POST', '/api/imagine/reference-url', { path, fit })
    const copy = join(folder, 'copy')
    await writeFile(copy, await (await fetch(reply.body.url)).bytes())
    return probeVideo(copy)
  }
  expect(await sent('照片.jpg')).toMatchObject({ width: 48, height: 64 })
  expect(await sent('照片.jpg', { maxEdge: 32 })).toMatchObject({ width: 24, height: 32 })
  for (const fit of [{ mimes: ['image/png', 'image/webp'] }, undefined])
    expect(await sent('动图.webp', fit)).toMatchObject({ codec_name: 'png', width: 64, height: 48 })
})

test('the history of a project can be paged and filtered, and a folder leads to its task', async () => {
  const picture = order()
  const film = order({ ...clip, outputDirectory: 'assets/film' })
  await submit(picture)
  await submit(film)
  const { video } = await until(film.requestId, 'succeeded')
  await until(picture.requestId, 'succeeded')
  expect((await ask(film.requestId, '/restore')).body).toEqual({ path: video!.metadata!.workspacePath })

  const history = async (query: string) => (await runtime.ask('GET', `/api/imagine/history?${query}`)).body
  const ids = ({ items }: { items: { id: string }[] }) => items.map(({ id }) => id)
  const all = await history('view=list&summaryFrom=2000-01-01')
  expect([ids(all), all.total, all.summary]).toEqual([[film.requestId, picture.requestId], 2, { runs: 2 }])
  expect(ids(await history('page=2&limit=1'))).toEqual([picture.requestId])
  expect(ids(await history('kind=video'))).toEqual([film.requestId])
  expect(ids(await history('model=gpt-image-2'))).toEqual([picture.requestId])
  expect((await history('limit=101')).error).toBe('历史记录页码或数量无效')

  const node = async (kind: string) =>
    (await runtime.ask('GET', `/api/imagine/${kind}/node?outputDirectory=assets%2Ffilm`)).body
  expect(await node('video')).toMatchObject({ ok: true, task: { requestId: film.requestId } })
  expect(await node('generation')).toEqual({ ok: true, task: null })
})

test('an order whose reply was lost is found, not made again', async () => {
  const before = await balance()
  const request = order({ prompt: '!lost\n船' })
  const answered = Promise.withResolvers<void>()
  questionGate = answered.promise
  expect(await submit(request).finally(answered.resolve)).toMatchObject({
    status: 200,
    body: { status: 'confirming', submissionUncertain: true },
  })
  const { points } = await until(request.requestId, 'succeeded')
  expect(await balance()).toBe(before - points!)
})

test.each([
  ['replies', 'succeeded', undefined],
  ['orders', 'failed', '暂时连不上生成服务，本次没有发送。请检查网络后再试'],
] as const)('a filter that answers in place of %s: the order has %s', async (what, status, error) => {
  filter = what
  unknown = 2 // what it has just taken may not be known everywhere yet
  onTestFinished(() => (filter = undefined))
  const before = await balance()
  const request = order({ prompt: '门' })
  expect((await submit(request)).body.status).toBe('confirming')
  const { chargedPoints = 0, ...job } = await until(request.requestId, 'succeeded', 'failed')
  expect([job.status, job.error]).toEqual([status, error])
  expect(await balance()).toBe(before - chargedPoints)
})

test('whoever cancels an order of which there is no word is free at once, and it is cancelled wherever it is', async () => {
  const before = await balance()
  const folder = { outputDirectory: 'assets/shore' }
  const arrived = order({ prompt: '!lost\n!wait 20\n岸', ...folder })
  const silence = Promise.withResolvers<void>()
  questionGate = silence.promise
  await submit(arrived)
  expect((await ask(arrived.requestId, '/cancel')).body).toMatchObject({ ok: true, status: 'confirming' })
  const ofNode = '/api/imagine/generation/node?outputDirectory=assets%2Fshore'
  expect((await runtime.ask('GET', ofNode)).body.task).toBeNull()
  silence.resolve()
  expect(await until(arrived.requestId, 'cancelled')).toMatchObject({ chargedPoints: 0 })

  await cloud.control('next', { text: '!busy' })
  const never = order({ prompt: '湖', ...folder })
  await submit(never)
  // on a busy machine it has been sent again by now, and the cloud answers at once
  expect(['confirming', 'cancelled']).toContain((await ask(never.requestId, '/cancel')).body.status)
  passTime(11 * 60_000)
  await until(never.requestId, 'cancelled')
  expect(await balance()).toBe(before)
})

test('a picture that comes after its node has given it up leaves the canvas to whoever works there', async () => {
  const request = order({ prompt: '!lost\n岛', outputDirectory: 'assets/isle' })
  const data = { taskRequestId: request.requestId, taskOutputPath: '' }
  const node = { id: 'isle', type: 'remote-imageGenerationNode', position: { x: 0, y: 0 }, data }
  const viewport = { x: 0, y: 0, zoom: 1 }
  const content = JSON.stringify({ quorvexCanvas: true, nodes: [node], edges: [], viewport })
  const written = { operation: 'write', path: '岛.json', revision: null, content, encoding: 'text' }
  expect((await runtime.ask('POST', '/api/imagine/workspace/files', written)).status).toBe(200)
  const silence = Promise.withResolvers<void>()
  questionGate = silence.promise
  await submit(request)
  expect((await ask(request.requestId, '/cancel')).body.status).toBe('confirming')
  silence.resolve()
  const { images } = await until(request.requestId, 'succeeded')
  expect(images).toHaveLength(1)
  expect(await (await runtime.request(fileUrl('岛.json'))).text()).toBe(content)
})

test('the cloud hears of a cancel while it still owes the answer to the order', async () => {
  const silent = vi.spyOn(TaskTable.prototype, 'unsettled').mockResolvedValue([]) // the app asks nothing by itself
  const answer = Promise.withResolvers<void>()
  gate = answer.promise
  onTestFinished(() => {
    silent.mockRestore()
    answer.resolve()
    gate = undefined
  })
  const before = await balance()
  const waiting = order({ prompt: '!wait 20\n雾' })
  const placed = submit(waiting)
  await expect.poll(() => requests).toContain('POST /api/imagine/desktop/generate')
  expect((await ask(waiting.requestId, '/cancel')).body).toMatchObject({
    status: 'cancelled',
    chargedPoints: 0,
  })
  answer.resolve()
  expect((await placed).body.status).toBe('cancelled')
  expect(await balance()).toBe(before)
})

test('a download that breaks off goes on at once; while none works it is tried now and then, and nothing is made anew', async () => {
  const cut = order({ prompt: '!cut\n桥' })
  await submit(cut)
  await until(cut.requestId, 'succeeded')

  spoiling = async () => new Response('<h1>502</h1>', { status: 502 })
  onTestFinished(() => (spoiling = undefined))
  const request = order({ prompt: '桥' })
  await submit(request)
  await expect.poll(async () => (await ask(request.requestId)).body.savingRetry).toBeDefined()
  expect((await ask(request.requestId)).body).toMatchObject({
    status: 'saving',
    images: [],
    error: '生成已完成，文件暂未保存到此设备；请检查网络和此设备存储，应用会自动取回原任务，不会重新生成。',
    savingRetry: { attempt: 1 },
  })
  spoiling = undefined
  passTime(31_000)
  await until(request.requestId, 'succeeded')
  expect(requests.filter(sent => sent.endsWith('/desktop/generate'))).toHaveLength(2)
})

test('of results that the cloud has dropped, those on this device are still shown', async () => {
  let first: Response | undefined
  spoiling = async reply => (first ? new Response('<h1>502</h1>', { status: 502 }) : (first = reply))
  onTestFinished(() => (spoiling = undefined))
  const request = order({ prompt: '两座桥', count: 2 })
  await submit(request)
  await expect.poll(async () => (await ask(request.requestId)).body.savingRetry).toBeDefined()
  await cloud.control('purge')
  passTime(31_000)
  const { localRecovery } = await until(request.requestId, 'expired')
  const path = `pictures/${request.requestId}-0.png`
  expect(localRecovery).toMatchObject({ total: 2, saved: 1, items: [{ index: 0, path }] })
})

test('one answer that the job is unknown ends nothing; ten minutes of them free the node, and say nothing of the cost', async () => {
  const request = order({ prompt: '!missing\n塔' })
  const asked = Promise.withResolvers<void>()
  questionGate = asked.promise
  await submit(request)
  passTime(11 * 60_000)
  asked.resolve()
  await expect.poll(() => requests.filter(sent => sent.includes(request.requestId)).length).toBeGreaterThan(1)
  expect((await ask(request.requestId)).body.status).toMatch(/queued|running/)
  passTime(10 * 60_000)
  const { error, errorExplanation } = await until(request.requestId, 'failed')
  expect([error, errorExplanation?.billing]).toEqual([
    '生成服务找不到这条任务了；如果它后来完成，结果会自动存入项目。',
    '可能已经扣费，重新生成前请先查看积分记录。',
  ])
})

test.each(['expire', 'switch'])(
  'what is said of a job once its session is gone (%s) doesn’t end it, not even after the next sign-in',
  async change => {
    const [email, to] = [`${randomUUID()}@example.com`, 'dog@example.com']
    await signIn(email)
    const request = order({ prompt: '!held\n月' })
    const { requestId } = request
    await submit(request)
    await until(requestId, 'running')
    async function askTwice() {
      const asked = () => requests.filter(sent => sent.includes(requestId)).length
      const before = asked()
      await expect.poll(asked).toBeGreaterThan(before + 1) // the first has been dealt with
    }

    unknown = Infinity
    onTestFinished(() => void (unknown = 0))
    await askTwice()
    await cloud.control(change, { email, to })
    passTime(11 * 60_000)
    await expect.poll(async () => (await ask(requestId)).status).toBe(401)
    await signIn(email)
    await askTwice()
    expect((await ask(requestId)).body.status).toBe('running')
    unknown = 0
    await cloud.control('letGo')
    await until(requestId, 'succeeded')
  },
)

test('an order that the cloud never took is sent again under its id', async () => {
  const before = await balance()
  const request = order({ prompt: '树' })
  await cloud.control('next', { text: '!busy' })
  expect((await submit(request)).body).toMatchObject({ status: 'confirming' })
  const { points } = await until(request.requestId, 'succeeded')
  expect(await balance()).toBe(before - points!)
  expect(requests.filter(sent => sent.endsWith('/desktop/generate'))).toHaveLength(2)
})

test.each([
  ['!busy', 200, { status: 'confirming' }],
  ['!poor', 402, { error: '积分不足，请先充值后生成' }],
  ['!active other-job-0000000001', 409, { activeRequestId: 'other-job-0000000001' }],
])('an order that meets %s', async (command, status, body) => {
  expect(await submit(order({ prompt: `${command}\n猫` }))).toMatchObject({ status, body })
})

test.each([
  ['!gone', { status: 'expired', error: '任务已过期' }],
  ['!purged', { status: 'expired', images: [] }],
  ['!moderated', { status: 'failed', errorExplanation: { category: 'moderation' } }],
])('a job that ends with %s', async (command, job) => {
  const request = order({ prompt: `${command}\n猫` })
  await submit(request)
  expect(await until(request.requestId, job.status)).toMatchObject(job)
})
