/*
 * Drives the library in a browser page: browsing and search, sending prompts, covers and videos to
 * the canvas, playback while the archive is down, and a session opened by its address. The tests
 * share one desk, one page and one list of page errors, and the canvas keeps what was put on it.
 * Each test therefore navigates with `go` before it looks at anything, and nodes are counted from
 * a first reading instead of from zero.
 */
import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { expectAccessible } from '#tests/support/accessibility'
import { openTestDesk, type TestDesk } from '#tests/support/app'
import { leadTo } from '#tests/support/lead-to'
import { libraryHands } from '#tests/support/library-hands'
import { sampleSession } from '#tools/local-cloud/library/archive'
import { controlCloud } from '#tools/local-cloud/testing'

let desk: TestDesk
let page: Page
let hands: ReturnType<typeof libraryHands>
/**
 * Filled by the `pageerror` listener during every test and checked once in `afterAll`, so an
 * uncaught exception fails the run at its end, not the test that caused it.
 */
const errors: string[] = []
beforeAll(async () => {
  desk = await openTestDesk()
  const app = await desk.start({ settings: { page: '/?lang=en' }, watchesRequests: true })
  page = app.page
  hands = libraryHands(page)
  page.on('pageerror', error => errors.push(String(error)))
  await page.setViewport({ width: 1300, height: 800 })
  await app.signIn()
  await hands.says('2,000 credits')
  // Comes after the wait for the balance, because `drawCovers` fetches from inside the page and
  // should do so signed in.
  await page.evaluate(drawCovers)
})
afterAll(async () => {
  // Disposal goes first, so the desk is closed even when the check of `errors` throws.
  await desk[Symbol.asyncDispose]()
  expect(errors).toEqual([])
})

/** The local service draws a picture when it is first asked for: on a busy machine longer than a gallery waits. */
async function drawCovers() {
  type Work = { images: { local?: string }[]; videos: { poster?: string }[] }
  for (const media of ['image', 'video']) {
    const reply = await fetch(`/api/library/items?limit=48&media=${media}`)
    const { items } = (await reply.json()) as { items: Work[] }
    // A poster wins over an image's local copy. A work with neither gives `[]`, which `flatMap`
    // drops, so `/undefined` is never fetched.
    const covers = items.flatMap(({ images, videos }) => videos[0]?.poster ?? images[0]?.local ?? [])
    await Promise.all(covers.map(cover => fetch(`/${cover}`)))
  }
}

const cards = () => hands.count('.gallery-card')
const title = async () => (await hands.texts('.library-detail h2'))[0]
const openCard = (id: string) => page.locator(`[data-prompt-id="${id}"]`).click()

/**
 * English is fixed on each visit because the tests wait for English texts. An empty `search`
 * leaves `/?lang=en&`, which still holds just the one parameter.
 */
const go = (search: string) => leadTo(page, `/?lang=en&${search}`)

async function choose(select: string, option: string) {
  await page.locator(`.library-toolbar button[aria-label^="${select}"]`).click()
  await hands.named('option', option).click()
}

/**
 * The text says what is to fail; the empty one is sent to end the outage.
 */
const setDown = (text: string) => controlCloud(desk.cloud, 'libraryDown', { text })

/**
 * Gives the endings of imported library files, not their paths: `assets/library-<64 word
 * characters>.jpg` becomes `jpg`, other paths vanish. Repeats stay in the list, so a test can
 * count files.
 */
const imported = () =>
  page.evaluate(async () => {
    const { entries } = await (await fetch('/api/imagine/workspace/files')).json()
    return entries.flatMap(
      ({ path }: { path: string }) => /^assets\/library-\w{64}\.(\w+)$/.exec(path)?.[1] ?? [],
    )
  })

test('the gallery grows without moving a card, and can be searched and stepped through', async () => {
  await go('')
  await expect.poll(cards).toBeGreaterThanOrEqual(11)
  await page.$eval('.inspiration-gallery', gallery => gallery.scrollIntoView())
  // The upper bound below means something only once the gallery has stopped loading; earlier, more
  // cards could still follow.
  await page.waitForSelector('.inspiration-gallery[aria-busy=false]')
  expect(await cards()).toBeLessThanOrEqual(12)

  await page.locator('section:has(.inspiration-gallery) .section-head button').click()
  await hands.says('28 results')
  await expect.poll(cards).toBeGreaterThan(10)
  // One string per card, its text and both offsets joined by commas, so a card that shifts by a
  // single pixel no longer matches.
  const places = () =>
    page.$$eval('.gallery-card', all =>
      all.map(card =>
        [card.textContent, ...['offsetLeft', 'offsetTop'].map(side => Reflect.get(card, side))].join(),
      ),
    )
  const first = await places()
  // Each try scrolls to the bottom again, because every batch makes the column taller, until the
  // tail shows some text.
  await expect
    .poll(async () => {
      await page.$eval('.page-column', column => column.scrollTo(0, column.scrollHeight))
      return hands.texts('.inspiration-gallery__tail')
    })
    .not.toEqual([''])
  expect(await cards()).toBe(27) // one has no cover
  expect(await places()).toEqual(expect.arrayContaining(first))
  await expectAccessible(page)

  await page.keyboard.press('/')
  await hands.enter(' greenhouse ')
  await hands.says('4 results')
  // Four results but three cards: as with 28 and 27 above, a result counts even when no card is
  // drawn for it.
  await expect.poll(cards).toBe(3)
  await openCard('1900000000000000024')
  await hands.says('View the original source')
  expect(await hands.texts('.work-prompt > p')).not.toContainEqual(expect.stringContaining('glasshouse'))
  await hands.press('Copy prompt')
  await hands.named('button', 'Copied').wait()
  await expectAccessible(page, '.library-detail')
  const seen = new Set<string | undefined>()
  for (let step = 0; step < 4; step++) {
    seen.add(await title())
    await page.keyboard.press('ArrowRight')
  }
  expect(seen).toContain('Creative reference')
  // A `Set` keeps insertion order, so its first entry is the title the detail opened with. Four
  // steps through four results lead back to it.
  expect(await title()).toBe([...seen][0])
  await page.keyboard.press('Escape')
  await openCard('1900000000000000027')
  await hands.named('tab', 'Image 3 / 3').click()
  await page.keyboard.press('ArrowLeft')
  await page.waitForSelector('[role=tab][aria-selected=true][aria-label="Image 2 / 3"]')
  await page.keyboard.press('Escape')

  // The search for the greenhouse still holds and leaves four results, so without the reset the
  // model filter could not reach nine.
  await hands.press('Reset filters')
  await choose('Filter by model', 'Nano Banana')
  await hands.says('9 results')
})

test('a prompt, a cover and videos each arrive on the canvas once', async () => {
  const nodes = () => hands.count('.vue-flow__node')
  await go('')
  await page.locator('.gallery-card').click()
  await hands.press('Use prompt on canvas')
  await hands.says('Prompt added')
  const first = await nodes()

  for (const more of [1, 2]) {
    await go('library')
    await openCard('1900000000000000005')
    await hands.press('Use cover as reference')
    await hands.says('Reference image added')
    expect(await nodes()).toBe(first + more)
  }
  // The cover was used twice and made two nodes, yet one jpg is stored: both nodes rest on the
  // same file.
  expect((await imported()).filter((ending: string) => ending === 'jpg')).toHaveLength(1)

  await go('library')
  await hands.named('tab', 'Video').click()
  await openCard('1900000000000001005')
  // A time of 0 is falsy, so this waits until the film has really moved on.
  await page.waitForFunction(
    () => document.querySelector<HTMLVideoElement>('.film-player video')?.currentTime,
  )
  const importing = page.waitForRequest(request => request.url().includes('import-video'))
  await hands.press('Import video to canvas')
  await importing
  // The page goes while the import is under way, so the message must come from the page that
  // follows. `void` keeps `evaluate` from waiting for a reload that destroys its own context.
  await Promise.all([page.waitForNavigation(), page.evaluate(() => void window.quorDesktop!.reload())])
  await hands.says('Video added')
  expect(await nodes()).toBe(first + 3)
  expect(await imported()).toContain('mp4')

  // two more, the second while the first is still on its way, as both are when the page goes
  await go('')
  await page.evaluate(() => {
    const real = fetch
    window.fetch = (address, init) =>
      String(address).includes('import-video') ? new Promise(() => {}) : real(address, init)
  })
  for (const id of ['1900000000000001005', '1900000000000001002']) {
    await hands.named('button', 'Inspiration').click()
    await hands.named('tab', 'Video').click()
    await openCard(id)
    await hands.press('Import video to canvas')
  }
  await Promise.all([page.waitForNavigation(), page.evaluate(() => void window.quorDesktop!.reload())])
  await expect.poll(nodes).toBe(first + 5)
})

test('without the archive the showcase stays, and a film whose stream breaks goes on from its file', async () => {
  onTestFinished(async () => void (await setDown('')))
  await setDown('archive')
  await go('library')
  await hands.named('tab', 'Video').click()
  await expect.poll(cards).toBe(4)
  await page.waitForSelector('.inspiration-gallery__partial')
  // Without a matching video the time is `NaN`, which is greater than nothing, so the wait goes
  // on.
  const plays = (mode: string, after: number) =>
    page.waitForFunction(
      (mode, after) =>
        Number(document.querySelector<HTMLVideoElement>(`[data-playback=${mode}]`)?.currentTime) > after,
      {},
      mode,
      after,
    )
  await openCard('showcase:first-snow')
  await plays('adaptive', 0.2)
  await page.hover('.film-player')

  await setDown('archive pieces')
  await page.evaluate(() => {
    const note = ({ type, target }: Event) => {
      const { dataset, currentTime } = target as HTMLVideoElement
      sessionStorage[`${dataset.playback} ${type}`] = currentTime
    }
    // Media events don't bubble, hence the capturing listener. Each event overwrites its key, so
    // the last position of each mode remains.
    for (const type of ['timeupdate', 'seeking']) document.addEventListener(type, note, true)
  })
  await page.keyboard.press('ArrowRight')
  await plays('progressive', 2.5)
  const [left, resumed] = await page.evaluate(() =>
    ['adaptive timeupdate', 'progressive seeking'].map(key => Number(sessionStorage[key] ?? 0)),
  )
  // Zero digits allow a difference below half a second: 2.4 and 2.7 would pass.
  expect(resumed).toBeCloseTo(left!, 0)

  await hands.press('Import video to canvas')
  await hands.says('Video added')
})

test("an agent's session shows its works, and opens the one in focus", async () => {
  // The id goes in capitals, so the session must be found whatever the case.
  await go(`library&session=${sampleSession.session_id.toUpperCase()}&focus=1900000000000000002`)
  await expect.poll(title).toContain('A red fox among golden dunes')
  await page.keyboard.press('Escape')
  await expect.poll(cards).toBe(4)
  expect(await hands.texts('.session-banner__missing')).toEqual([expect.stringContaining('1')])
})
