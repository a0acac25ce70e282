/*
 * Exercises generation from end to end over HTTP: orders, polling, downloads, uploads, credits and
 * the faults that `!` commands bring about. The tests share one cloud, one user and one scratch
 * folder, so the balance carries over from test to test and is compared with an earlier reply or
 * with the ledger. `submit`, `finish` and `download` form the usual path of a job. Media are
 * checked by measuring them with ffmpeg tools and by sampling the colour of single points.
 */
import { createHash, randomUUID } from 'node:crypto'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { measure, runFfmpeg } from '#tools/local-cloud/media/ffmpeg'
import { signIn, startTestCloud, type TestCloud } from '#tools/local-cloud/testing'

type User = Awaited<ReturnType<typeof signIn>>

let cloud: TestCloud
let user: User
let folder: string
beforeAll(async () => {
  cloud = await startTestCloud()
  user = await signIn(cloud)
  folder = await mkdtemp(join(tmpdir(), 'quorvex-pictures-'))
})
afterAll(async () => {
  await cloud.stop()
  await rm(folder, { recursive: true, force: true })
})

const picture = {
  providerId: 'quorvex',
  model: 'gpt-image-2',
  prompt: '雪地里的红狐狸',
  size: '1024x1024',
  count: 1,
}
const clip = {
  providerId: 'quorvex',
  model: 'seedance-2.0',
  prompt: '海浪',
  mode: 'text',
  duration: 5,
  resolution: '720p',
  ratio: '16:9',
}

/**
 * An order with a `mode` is a video and goes to another path. The request id doubles as the
 * idempotency key, so passing the same id twice repeats one order, while the default makes a new
 * one.
 */
async function submit(request: object, who = user, requestId: string = randomUUID()) {
  const path = 'mode' in request ? 'desktop/video' : 'desktop/generate'
  return who.ask('POST', `/api/imagine/${path}`, {
    ...request,
    requestId,
    idempotencyKey: requestId,
    async: true,
    outputDirectory: 'pictures',
  })
}

/**
 * Asks every 50 ms for up to 45 seconds. An error reply has no `status` of a waiting job, so it is
 * returned at once; the tests for 404 and 410 rely on that.
 */
async function finish({ requestId }: { requestId: string }, who = user) {
  const deadline = Date.now() + 45_000
  while (Date.now() < deadline) {
    const job = await who.ask('GET', `/api/imagine/generation/${requestId}`)
    if (!['queued', 'running'].includes(job.status)) return job
    await sleep(50)
  }
  throw new Error('The job did not end.')
}

async function download(item: { url: string }, who = user) {
  const reply = await who.send('GET', item.url)
  const bytes = Buffer.from(await reply.arrayBuffer())
  // A body that breaks off makes `arrayBuffer` reject before this line, which the test of the cut
  // download expects.
  expect(Number(reply.headers.get('content-length'))).toBe(bytes.length)
  return { bytes, mime: reply.headers.get('content-type'), sha256: sha256(bytes) }
}

const sha256 = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex')

async function measureBytes(bytes: Buffer) {
  const file = join(folder, randomUUID())
  await writeFile(file, bytes)
  return measure(file)
}

/**
 * The sum of all ledger entries must equal the points in the session, so a charge or refund that
 * reaches only one of them is noticed.
 */
async function expectLedgerToAddUp(who = user) {
  const { items } = await who.ask('GET', '/api/imagine/ledger')
  const { session } = await who.ask('GET', '/api/imagine/session')
  const total = items.reduce((sum: number, { delta }: { delta: number }) => sum + delta, 0)
  expect(total).toBeCloseTo(session.user.points)
}

test('a picture is quoted, made once, downloaded, confirmed and paid for', async () => {
  const { quote, points } = await user.ask('POST', '/api/imagine/estimate', picture)
  expect(quote).toEqual({ points, currency: 'credits', version: 'v1' })

  const requestId = randomUUID()
  const request = { ...picture, expectedQuote: quote }
  // Both requests carry the same id and run at the same time. Equal balances, lower by a single
  // price, show that the order was charged once.
  const [first, second] = await Promise.all([
    submit(request, user, requestId),
    submit(request, user, requestId),
  ])
  expect(second.balance).toBe(first.balance)
  // The starting points come from the shared sign-in, so no earlier test may have spent credits of
  // this user.
  expect(first.balance).toBe(user.session.user.points - points)

  const job = await finish(first)
  expect(job).toMatchObject({
    status: 'succeeded',
    chargedPoints: points,
    parameters: { desktopDelivery: 1 },
  })
  const [item] = job.images
  const { bytes, mime, sha256: hash } = await download(item)
  expect(mime).toBe('image/png')
  expect(await measureBytes(bytes)).toMatchObject({ width: 1024, height: 1024 })

  const confirm = (sha: string) =>
    user.ask('POST', `/api/imagine/desktop/tasks/${requestId}/delivered`, {
      results: [{ id: item.id, size: bytes.length, sha256: sha }],
    })
  // The false hash is tried first, to show that a refused confirmation doesn't stand in the way of
  // the right one.
  expect((await confirm('0'.repeat(64))).httpStatus).toBe(422)
  expect(await confirm(hash)).toMatchObject({ requestId, delivered: true })
  await expectLedgerToAddUp()
})

/**
 * Renders one frame of an ffmpeg filter source to a PNG, so a test states its picture as text,
 * such as `color=red:s=640x360`.
 */
async function draw(source: string) {
  const file = join(folder, `${randomUUID()}.png`)
  await runFfmpeg(['-f', 'lavfi', '-i', source, '-frames:v', '1', file], run())
  return readFile(file)
}

/** The colour of one point, given as fractions of the frame. */
async function colorAt(bytes: Buffer, [x, y]: [number, number], seconds = 0) {
  const name = randomUUID()
  await writeFile(join(folder, name), bytes)
  // On a frame of 640x360 the point [0.5, 0.3] crops 2x2 pixels from x 320, y 108. As raw RGBA,
  // the first four bytes are the first of those pixels.
  const filter = `crop=2:2:iw*${x}:ih*${y},format=rgba`
  // Placed before `-i`, the option seeks in the input, so the frame comes from that time in the
  // clip.
  const from = seconds ? ['-ss', String(seconds)] : []
  await runFfmpeg(
    [...from, '-i', name, '-frames:v', '1', '-vf', filter, '-f', 'rawvideo', `${name}.raw`],
    run(),
  )
  const [red, green, blue, alpha] = await readFile(join(folder, `${name}.raw`))
  // Transparency is looked at first, since a pixel with alpha 0 may still carry any colour. The
  // wide limits below allow for the small shifts that video compression brings.
  if (!alpha) return 'clear'
  if (red! > 200 && blue! < 60 && green! < 60) return 'red'
  return blue! > 200 && red! < 60 && green! < 60 ? 'blue' : 'other'
}

/**
 * A function rather than a constant, because the timeout starts when the signal is made. A shared
 * one would run out for later calls.
 */
const run = () => ({ folder, signal: AbortSignal.timeout(5000) })

async function upload(bytes: Buffer, extension = 'png', mime = 'image/png') {
  const path = `/api/imagine/desktop/references/${sha256(bytes)}.${extension}`
  return user.ask('PUT', path, bytes, { 'content-type': mime })
}

test('references are taken once, by their true hash only, and show in the result', async () => {
  const bytes = await draw('color=red:s=640x360')
  const path = `/api/imagine/desktop/references/${sha256(bytes)}.png`
  const type = { 'content-type': 'image/png' }
  // `POST` asks for a reference that is already there and `PUT` brings one. Before the upload
  // there is nothing to find, and bytes that don't match the hash in the path are refused.
  expect((await user.ask('POST', path, undefined, type)).httpStatus).toBe(404)
  expect((await user.ask('PUT', path, Buffer.from('other'), type)).httpStatus).toBe(422)
  const receipt = await upload(bytes)
  expect(await user.ask('POST', path, undefined, type)).toEqual(receipt)
  expect(receipt.path).toBe(`desktop-transfers/${sha256(bytes)}.png`)
  // A bare `fetch` sends no session, so this shows that the URL works by itself.
  expect(Buffer.from(await (await fetch(receipt.url)).arrayBuffer()).equals(bytes)).toBe(true)

  // Without a `size` the picture takes that of its reference, here 640x360.
  const job = await finish(await submit({ ...picture, size: undefined, referenceFiles: [receipt] }))
  const made = await download(job.images[0])
  expect(await measureBytes(made.bytes)).toMatchObject({ width: 640, height: 360 })
  expect(await colorAt(made.bytes, [0.5, 0.3])).toBe('red')
})

test('a redraw changes what the mask leaves open, and nothing else', async () => {
  const original = await draw('color=red:s=256x256')
  const inline = (bytes: Buffer) => `data:image/png;base64,${bytes.toString('base64')}`
  async function redraw(side: number, opaqueFrom: number) {
    // The mask is clear to the left of `opaqueFrom` and opaque from there on. Clear parts are open
    // to change; opaque ones are kept.
    const mask = await draw(`color=s=${side}x${side},format=rgba,geq=r=0:a='255*gte(X,${opaqueFrom})'`)
    return submit({ ...picture, prompt: '海', references: [inline(original)], edit: { mask: inline(mask) } })
  }
  // The first mask is 128 wide for an original of 256, and the second is opaque from column 0 and
  // so leaves nothing open. Both are refused.
  for (const unfit of [await redraw(128, 64), await redraw(256, 0)]) expect(unfit.httpStatus).toBe(422)
  const { bytes } = await download((await finish(await redraw(256, 128))).images[0])
  // With the border at column 128, the point 0.1 is column 25 and redrawn, while 0.9 is column 230
  // and stays red.
  expect([await colorAt(bytes, [0.1, 0.2]), await colorAt(bytes, [0.9, 0.2])]).toEqual(['other', 'red'])
})

test.each([
  ['auto', 'clear'],
  ['opaque', 'other'],
])('a redraw on the background %s leaves what was clear beside it %s', async (background, left) => {
  const inline = async (color: string, alpha: string) => {
    const bytes = await draw(
      `color=${color}:s=256x256,format=rgba,geq=r='r(X,Y)':g='g(X,Y)':b='b(X,Y)':a='255*${alpha}'`,
    )
    return `data:image/png;base64,${bytes.toString('base64')}`
  }
  // The reference is clear left of column 100, and the mask opens everything from column 200. Of
  // the sampled points, 0.1 (column 25) is clear and kept, 0.6 (column 153) is red and kept, and
  // 0.9 (column 230) is redrawn. Only the first depends on the background.
  const references = [await inline('red', 'gte(X,100)')]
  const edit = { mask: await inline('black', 'lt(X,200)') }
  const job = await finish(await submit({ ...picture, prompt: '海', references, edit, background }))
  const { bytes } = await download(job.images[0])
  const colors = [0.1, 0.6, 0.9].map(x => colorAt(bytes, [x, 0.2]))
  expect(await Promise.all(colors)).toEqual([left, 'red', 'other'])
})

/** As a phone films upright: only a note says so. */
async function turn(clip: Buffer) {
  const name = randomUUID()
  await writeFile(join(folder, name), clip)
  // The streams are copied, so the stored frames stay wide and only the rotation note is added. A
  // reader that ignores it would take the clip for landscape.
  await runFfmpeg(['-i', name, '-c', 'copy', '-metadata:s:v', 'rotate=90', `${name}.mp4`], run())
  return readFile(join(folder, `${name}.mp4`))
}

test('a clip goes from its first frame to its last, and an edit of it keeps its length and its shape', async () => {
  const [red, blue] = await Promise.all(
    ['red', 'blue'].map(async color => upload(await draw(`color=${color}:s=640x360`))),
  )
  const frames = { mode: 'startEndRequired', firstFrame: red.url, image: red.url, lastFrame: blue.url }
  const { video } = await finish(await submit({ ...clip, ...frames, resolution: '480p' }))
  const { bytes } = await download(video)
  // The clip lasts 5 seconds, so second 4 lies near its end and must already show the last frame's
  // colour.
  expect([await colorAt(bytes, [0.5, 0.4]), await colorAt(bytes, [0.5, 0.4], 4)]).toEqual(['red', 'blue'])

  const still = { ...clip, model: 'seedance-2.5', mode: 'singleImage', duration: -1, image: red.url }
  const settled = await finish(await submit(still))
  // A duration of -1 leaves the length open. 15 points are held at first, and 5 are charged in the
  // end for a clip that measures about 5 seconds.
  expect(settled).toMatchObject({ reservedPoints: 15, chargedPoints: 5 })
  const automatic = await download(settled.video)
  expect((await measureBytes(automatic.bytes)).seconds).toBeCloseTo(5, 0)

  const { url } = await upload(await turn(bytes), 'mp4', 'video/mp4')
  // The order says 10 seconds, but the source has 5. The end of the test expects 5 seconds and an
  // upright frame, so both come from the source.
  const edit = {
    ...clip,
    model: 'seedance-2.5',
    mode: 'edit',
    duration: 10,
    ratio: 'adaptive',
    videos: [url],
  }
  // Each entry starts from one of the orders in this test and adds or changes a few fields, so
  // that the combination is no longer allowed.
  const forbidden = [
    { ...still, duration: 30 },
    { ...still, ratio: '7:1' },
    { ...still, resolution: '1080p', creativeMode: 'super_economy' },
    { ...still, referenceVoices: ['a', 'b', 'c'] },
    { ...clip, videos: [url] },
    { ...clip, mode: 'singleImage', audios: [url] },
    { ...edit, videos: [url, url, url] },
    { ...edit, model: 'wan3.0-video-prime', ratio: '16:9' },
  ]
  // The order is passed as the message, so that a failing assertion tells which entry was let
  // through.
  for (const order of forbidden) expect((await submit(order)).httpStatus, JSON.stringify(order)).toBe(422)
  const edited = await download((await finish(await submit(edit))).video)
  expect(await colorAt(edited.bytes, [0.5, 0.4], 4)).toBe('other')
  const { seconds, width, height } = await measureBytes(edited.bytes)
  expect([Math.round(seconds), width < height]).toEqual([5, true])
})

test('five orders at once come out as they were asked for', async () => {
  const orders = [
    { ...picture, count: 2, format: 'jpeg' },
    { ...picture, size: '1536x1024', format: 'webp', background: 'transparent' },
    { ...clip, generateAudio: true },
    { ...clip, resolution: '480p', ratio: '9:16' },
    { ...clip, model: 'wan3.0-video', duration: 3, outputFormat: 'mov' },
  ]
  const jobs = await Promise.all(orders.map(async order => finish(await submit(order))))
  const media = await Promise.all(
    jobs.map(async job => {
      // Picture jobs have a list and video jobs a single item; this makes both a list. All files
      // are downloaded, but only the first is measured.
      const made = await Promise.all(
        (job.images ?? [job.video]).map((item: { url: string }) => download(item)),
      )
      const { width, height, seconds, sound } = await measureBytes(made[0].bytes)
      return [made.length, made[0].mime, width, height, Math.round(seconds), sound]
    }),
  )
  // `Promise.all` keeps the order of its input, so each row belongs to the order in the same
  // place, whichever ended first. Pictures count as 0 seconds. For 480p at 9:16 the height would
  // be 853.3 and comes out as the even 854.
  expect(media).toEqual([
    [2, 'image/jpeg', 1024, 1024, 0, false],
    [1, 'image/webp', 1536, 1024, 0, false],
    [1, 'video/mp4', 1280, 720, 5, true],
    [1, 'video/mp4', 480, 854, 5, false],
    [1, 'video/quicktime', 1280, 720, 3, true],
  ])
  await expectLedgerToAddUp()
})

test('a crash in the middle of a job costs neither the job nor credits', async () => {
  // The command draws the job out, so that the crash comes while it is unfinished.
  const before = await submit({ ...picture, prompt: '!slow 1\n灯塔' })
  await cloud.crashAndRestart()
  const job = await finish(before)
  // The balance equals the one right after submission: the restart neither charged the 2 points
  // again nor gave them back.
  expect(job).toMatchObject({ status: 'succeeded', chargedPoints: 2, balance: before.balance })
  expect((await download(job.images[0])).bytes.length).toBeGreaterThan(1000)
  await expectLedgerToAddUp()
})

test('cancelling gives credits back only while the job waits', async () => {
  const cancel = ({ requestId }: { requestId: string }) =>
    user.ask('POST', `/api/imagine/generation/${requestId}/cancel`, {})
  const waiting = await submit({ ...picture, prompt: '!wait 20\n山' })
  const cancelled = { status: 'cancelled', reservedPoints: 2 }
  // A waiting job returns its 2 points, so the balance rises by 2 over the one in the submit
  // reply. The running job below keeps them as charged, and the balance stays.
  expect(await cancel(waiting)).toMatchObject({
    ...cancelled,
    chargedPoints: 0,
    balance: waiting.balance + 2,
  })
  const running = await submit({ ...picture, prompt: '!slow 20\n山' })
  expect(await cancel(running)).toMatchObject({ ...cancelled, chargedPoints: 2, balance: running.balance })
  await expectLedgerToAddUp()
})

test.each([
  ['!busy', { httpStatus: 503 }],
  ['!poor', { httpStatus: 402, error: '积分不足，请先充值后生成' }],
  ['!active other-job-0000000001', { httpStatus: 409, activeRequestId: 'other-job-0000000001' }],
])('%s is turned away and costs nothing', async (command, reply) => {
  const { balance } = await submit(picture)
  expect(await submit({ ...picture, prompt: `${command}\n猫` })).toMatchObject(reply)
  // Had the refused order cost anything, the gap between the two accepted ones would exceed the
  // price of one. If the first leaves 96, the last must leave 94.
  expect((await submit(picture)).balance).toBe(balance - 2)
})

test.each([
  ['!fail', { status: 'failed', error: '生成失败，请稍后重试', chargedPoints: 0 }],
  ['!moderated', { status: 'failed', errorExplanation: { version: 1, category: 'moderation' } }],
  ['!missing', { httpStatus: 404 }],
  ['!gone', { httpStatus: 410 }],
  ['!purged', { status: 'succeeded', images: [], parameters: { desktopMediaExpiredAt: expect.any(String) } }],
  ['!uncertain', { parameters: { submissionUncertain: true } }],
])('%s is accepted and then goes its own way', async (command, outcome) => {
  // The command stands on a line of its own, as it counts only when it fills a line from its
  // beginning to its end.
  expect(await finish(await submit({ ...picture, prompt: `${command}\n猫` }))).toMatchObject(outcome)
  await expectLedgerToAddUp()
})

test('a job whose reply was lost is there when asked for', async () => {
  const requestId = randomUUID()
  // The id is chosen beforehand, because the reply that would have repeated it never arrives.
  await expect(submit({ ...picture, prompt: '!lost\n猫' }, user, requestId)).rejects.toThrow()
  expect(await finish({ requestId })).toMatchObject({ status: 'succeeded' })
})

test('a download breaks off once and then comes whole', async () => {
  const [item] = (await finish(await submit({ ...picture, prompt: '!cut\n猫' }))).images
  // The same item is fetched twice: the first body breaks off and rejects, and the second must be
  // whole enough to measure.
  await expect(download(item)).rejects.toThrow()
  expect(await measureBytes((await download(item)).bytes)).toMatchObject({ width: 1024 })
})

test('a changed price is refused until it was asked for again', async () => {
  const ask = () => user.ask('POST', '/api/imagine/estimate', picture)
  const { quote } = await ask()
  await cloud.control('reprice')
  // The old quote no longer matches, and the reply says that nothing was started. Asking for a new
  // estimate gives a quote that is accepted.
  expect(await submit({ ...picture, expectedQuote: quote })).toMatchObject({
    httpStatus: 409,
    submissionNotStarted: true,
  })
  const renewed = await ask()
  expect(await submit({ ...picture, expectedQuote: renewed.quote })).toMatchObject({ points: renewed.points })
})

test("nobody sees another account's jobs and results", async () => {
  const job = await finish(await submit(picture))
  const other = await signIn(cloud, 'other@example.com')
  // Both answers are 404 rather than a refusal of access, so the other account can't tell that the
  // job exists.
  expect((await finish(job, other)).httpStatus).toBe(404)
  expect((await other.send('GET', job.images[0].url)).status).toBe(404)
})

test('with the same seed, two services give the same session and the same picture', async () => {
  const twin = await startTestCloud({ seed: '7' })
  const other = await startTestCloud({ seed: '7' })
  const made = await Promise.all(
    [twin, other].map(async one => {
      const who = await signIn(one)
      // The request id is fixed, since the random default would differ between the two services.
      // Both also go through the same steps in the same order, because seeded secrets depend on
      // how many were drawn before.
      const job = await finish(await submit(picture, who, 'the-same-request-identity'), who)
      return { cookie: who.cookie, id: job.images[0].id, sha256: (await download(job.images[0], who)).sha256 }
    }),
  )
  await Promise.all([twin.stop(), other.stop()])
  expect(made[0]).toEqual(made[1])
})
