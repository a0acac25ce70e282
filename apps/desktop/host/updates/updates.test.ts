/*
 * Drives `createUpdates` as a whole through the `installApp` helper. A test publishes a release or
 * sets a trouble on `app.cloud`, calls the updates, and compares the status, the steps reported,
 * the addresses opened and the files in the waiting folder. `app.start` makes further updates with
 * other options. Timeouts and pauses show up in `app.waits`, where a test sets them off by hand
 * instead of sitting them out.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { installApp } from '#tests/support/installed-app'

/**
 * `pickUpdateZip` goes by this ending, so the name depends on the machine that runs the tests.
 */
const archive = `Quorvex-1.1.0-${process.arch}.zip`

beforeEach(() => void vi.spyOn(console, 'error').mockImplementation(() => {}))
afterEach(() => void vi.restoreAllMocks())
const logged = () => vi.mocked(console.error).mock.calls.join('\n')

test('a Mac finds a release, fetches it once, and forgets it when it is withdrawn', async () => {
  await using app = await installApp('darwin')
  const { updates, cloud, steps, waiting } = app
  await cloud.releases.publish('1.0.0 3')
  expect(await updates.check()).toMatchObject({ state: 'latest', canInstall: false })

  await cloud.releases.publish('1.1.0')
  // Emptied in place, since later steps are added to this same array.
  steps.length = 0
  expect(await updates.check()).toMatchObject({ state: 'ready', version: '1.1.0', canInstall: true })
  expect(steps).toEqual([
    'checking',
    'available 1.1.0',
    'downloading 1.1.0 0',
    'downloading 1.1.0 100',
    'ready 1.1.0 100',
  ])
  expect(readdirSync(waiting)).toEqual(['update.zip'])

  steps.length = 0
  await updates.check()
  // No download step stands between the two: the archive already on disk serves again.
  expect(steps).toEqual(['checking', 'ready 1.1.0 100'])
  steps.length = 0
  cloud.releases.setTrouble('cut') // the next start needs no second download
  expect(await app.start().check()).toMatchObject({ state: 'ready' })

  cloud.releases.setTrouble('')
  await cloud.releases.publish('1.0.0')
  expect(await updates.check()).toMatchObject({ state: 'latest', canInstall: false })
  expect(readdirSync(waiting)).toEqual([])
})

test('a Mac app that was moved away installs nothing until it is back', async () => {
  await using app = await installApp('darwin')
  const [bundle, elsewhere] = ['Apps', 'Elsewhere'].map(name => join(app.folder, name)) as [string, string]
  await app.cloud.releases.publish('1.1.0')
  await app.updates.check()
  renameSync(bundle, elsewhere)
  // The status still says `ready`, so the call passes the guard in `install`. The Mac updater then
  // answers false, and the download page is opened instead, which is the one address counted
  // below.
  await app.updates.install()
  expect(app.updates.status()).toMatchObject({ state: 'available', canInstall: false })
  expect(app.opened).toHaveLength(1)
  renameSync(elsewhere, bundle)
  expect(await app.updates.check()).toMatchObject({ state: 'ready', canInstall: true })
})

// The second column is text that the log must contain.
test.each([
  ['corrupt', '更新包校验不通过'],
  ['cut', ''],
  ['moved 6', '更新源重定向过多'],
  ['nameless', '更新源缺少版本号'],
  ['stall', '更新包下载超时'],
])(
  'when its feed is %s, a Mac says so, keeps no half of an archive and tries again',
  async (trouble, reason) => {
    await using app = await installApp('darwin')
    const { updates, cloud, waiting } = app
    await cloud.releases.publish('1.1.0')
    cloud.releases.setTrouble(trouble)
    // Not awaited yet, because a stalled download ends only once the test sets off its timeout
    // below.
    const checked = updates.check()
    if (trouble === 'stall') {
      // The half file shows that the download has begun, and the second poll that its 60 s timeout
      // is set; running it out earlier would hit nothing.
      await expect.poll(() => readdirSync(waiting)).toEqual(['update.zip.part'])
      await expect.poll(() => [...app.waits].some(({ ms }) => ms === 60_000)).toBe(true)
      app.runOut(60_000)
    }
    expect(await checked).toMatchObject({ state: 'failed', percent: null })
    expect(logged()).toContain(reason)
    expect(existsSync(waiting) ? readdirSync(waiting) : []).toEqual([])

    // Five redirects are still followed, while the six in the table above are too many.
    cloud.releases.setTrouble('moved 5')
    expect(await updates.check()).toMatchObject({ state: 'ready' })
  },
)

test('what a killed app left of a download is no archive', async () => {
  await using app = await installApp('darwin')
  mkdirSync(app.waiting, { recursive: true })
  writeFileSync(join(app.waiting, 'update.zip.part'), 'half')
  // A complete file under the final name is not enough: it has to match the release, or it is
  // fetched again.
  writeFileSync(join(app.waiting, 'update.zip'), 'that of an older release')
  await app.cloud.releases.publish('1.1.0')
  expect(await app.updates.check()).toMatchObject({ state: 'ready' })
  expect(readFileSync(join(app.waiting, 'update.zip'))).toEqual(
    readFileSync(join(app.cloud.releases.folder, archive)),
  )
})

test('a Mac app that can not be replaced sends the user to the download', async () => {
  await using app = await installApp('darwin', {
    executable: '/Volumes/Quorvex/Quorvex.app/Contents/MacOS/Quorvex',
  })
  await app.cloud.releases.publish('1.1.0')
  expect(await app.updates.check()).toMatchObject({ state: 'available', canInstall: false })
  // The state is `available`, not `ready`, so `install` throws before it reaches the updater,
  // whereas `download` opens the page.
  await expect(app.updates.install()).rejects.toThrow('Verified update not ready')
  await app.updates.download()
  expect(app.opened).toEqual([`${app.cloud.origin}/desktop-downloads/updates/${archive}`])
})

test('nothing is fetched over an open connection, nor opened but by a browser', async () => {
  await using app = await installApp('darwin')
  // The second host merely begins with "localhost", and the third is a local address with another
  // protocol; neither may lead to a request.
  for (const feed of ['http://updates.example/', 'http://localhost.example/', 'ftp://127.0.0.1/']) {
    const fetched = vi.fn<typeof fetch>()
    const updates = app.start({ feed, fetch: fetched })
    expect(await updates.check()).toMatchObject({ state: 'failed' })
    expect(fetched).not.toHaveBeenCalled()
  }
  const moved = vi.fn<typeof fetch>(async () =>
    Response.json(null, { status: 302, headers: { location: 'http://updates.example/' } }),
  )
  expect(await app.start({ feed: 'https://updates.example/', fetch: moved }).check()).toMatchObject({
    state: 'failed',
  })
  // One call means that the redirect was seen but its target never requested.
  expect(moved).toHaveBeenCalledOnce()

  // The entry has no `sha512` and is no zip, so nothing can be installed. `manualDownloadUrl`
  // would still make a `file:` address of it, which `openPage` must drop.
  const text = 'version: 1.1.0\nfiles:\n  - url: file:///Quorvex-arm64.dmg\n'
  const updates = app.start({ arch: 'arm64', fetch: async () => new Response(text) })
  expect(await updates.check()).toMatchObject({ state: 'available', canInstall: false })
  await updates.openPage()
  expect(app.opened).toEqual([])
})

test('a feed without an end fails the check, and no more', async () => {
  await using app = await installApp('darwin')
  const piece = new Uint8Array(1024 * 1024)
  // Each pull yields another 1 MiB and the stream never closes, so the check can end only if the
  // reader gives up.
  const endless = async () => new Response(new ReadableStream({ pull: stream => stream.enqueue(piece) }))
  const updates = app.start({ fetch: endless })
  expect(await updates.check()).toMatchObject({ state: 'failed' })
})

test('on Windows the package updater fetches a new version, and the user a new build', async () => {
  await using app = await installApp('win32')
  const { updates, cloud, steps, opened } = app
  await cloud.releases.publish('1.0.0 3')
  expect(await updates.check()).toMatchObject({ state: 'latest', canInstall: true })
  // The version stays the same, so the package updater reports nothing new. `offerBuild` then
  // compares the builds, finds 4 newer, and turns `canInstall` off because the user has to run the
  // installer.
  await cloud.releases.publish('1.0.0 4')
  expect(await updates.check()).toMatchObject({ state: 'available', version: '1.0.0', canInstall: false })
  await updates.download()
  expect(opened).toEqual([`${cloud.origin}/desktop-downloads/updates/Quorvex-1.0.0-Windows-x64.exe`])

  await cloud.releases.publish('1.1.0')
  cloud.releases.setTrouble('corrupt')
  expect(await updates.check()).toMatchObject({ state: 'failed' })
  expect(logged()).toContain('sha512')
  cloud.releases.setTrouble('')
  steps.length = 0
  // After a failure the state is neither `available` nor `ready`, so `download` starts a whole new
  // check, which also fetches the release.
  expect(await updates.download()).toMatchObject({ state: 'ready', version: '1.1.0', canInstall: true })
  expect(steps.at(0)).toBe('checking')
  expect(steps).toContain('available 1.1.0')

  const overHttp = app.start({ feed: 'http://updates.example/' })
  expect(await overHttp.check()).toMatchObject({ state: 'failed' })
  expect(logged()).toContain('更新源地址不安全')
})

test('builds without updates ask nobody', async () => {
  await using app = await installApp('win32', { fetch: () => expect.unreachable() })
  const sources = app.start({ packaged: false })
  expect(await sources.check()).toMatchObject({ state: 'dev', canCheck: true })
  const disabled = app.start({ disabled: true })
  expect(await disabled.check()).toMatchObject({ state: 'idle', canCheck: false })
  // Starts each watch and stops it at once; with updates off, both calls do nothing.
  for (const updates of [sources, disabled]) updates.watch()()
  // A package updater that can't be loaded turns checking off for good instead of counting as a
  // failed check.
  const broken = app.start({ loadPackageUpdater: () => Promise.reject(new Error('missing')) })
  expect(await broken.check()).toMatchObject({ state: 'idle', canCheck: false })
})

test('each announced release is checked once, however often the stream breaks', async () => {
  await using app = await installApp('darwin')
  const { cloud, steps } = app
  await cloud.releases.publish('1.0.0')
  const checks = () => steps.filter(step => step === 'checking').length
  /** Until the next connection. Only their length is drawn at random; it grows where a stream broke before its first word. */
  const pauses = () => [...app.waits].filter(({ ms }) => !Number.isInteger(ms))
  const breakOff = () => {
    // The 70 s wait is the limit on silence, so running it breaks the stream as a dead connection
    // would. One pause must follow, not several.
    for (const wait of [...app.waits].filter(({ ms }) => ms === 70_000)) wait.run()
    return expect.poll(pauses).toHaveLength(1)
  }
  // The watch sets this wait only after a good response, so its presence means that the stream is
  // open.
  const connected = () => expect.poll(() => [...app.waits].some(({ ms }) => ms === 70_000)).toBe(true)
  const stop = app.updates.watch()
  await expect.poll(checks).toBe(1)
  for (let time = 0; time < 2; time++) {
    await connected()
    await breakOff()
    for (const wait of pauses()) {
      // The watch doesn't call off a pause that has run, so the test removes it before `breakOff`
      // counts the pauses again.
      app.waits.delete(wait)
      wait.run()
    }
  }
  await connected()
  await cloud.releases.publish('1.1.0')
  await expect.poll(() => steps.at(-1)).toBe('ready 1.1.0 100')
  // Both reconnections brought no check, as an id that equals `handled` only resets the delay.
  expect(checks()).toBe(2)

  cloud.releases.setTrouble('nameless') // a check that fails is made again, later
  await cloud.releases.publish('1.2.0')
  // The failed check makes the callback answer false, which aborts the connection and leaves a
  // pause until the next try.
  await expect.poll(pauses).toHaveLength(1)
  expect(checks()).toBe(3)
  stop()
  // Stopping must call off that pause as well, or it would connect again later.
  expect([...app.waits]).toEqual([])
})
