/*
 * Measures the asset library with 500 and 5,000 files, and a library film's way through the local
 * server. For the first, files are copied on a fresh server and one function, run inside the page,
 * opens the library, searches it and closes it again. For the second, a small HTTP service plays
 * the library's origin; the runtime fetches from it, once to import the film and once to pass it
 * on.
 */
import { createReadStream, truncateSync } from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { makeMedia } from '#media-core/testing/media'
import { startTestRuntime } from '#runtime/start-test-runtime'
import { openServer } from '#tests/support/open-server'
import { openBrowser, openPage, serveCanvas } from './canvas-pages.ts'
import { fastest, median, type Comparison } from './comparison.ts'

/** Opening the asset library, and a letter in its search, with ten times the files. */
export async function compareAssetLibrary(): Promise<Comparison[]> {
  await using browser = await openBrowser()
  async function measure(count: number) {
    await using served = await serveCanvas(browser, 0)
    await storeShots(served, count)
    const page = await openPage(browser, served.address, 0)
    const rounds = []
    // The rounds share a page, so `openAndSearch` has to leave the library closed as it found it.
    for (let round = 0; round < 5; round++) rounds.push(await page.evaluate(openAndSearch))
    await page.close()
    // The two medians are taken apart, so they may come from different rounds.
    return { open: median(rounds.map(({ open }) => open)), type: median(rounds.map(({ type }) => type)) }
  }
  const [few, many] = [await measure(500), await measure(5000)]
  const row = { unit: 'ms', goal: 'at most 12' }
  return [
    { ...row, name: 'Asset library of 5,000 files against 500', ours: many.open, bare: few.open },
    { ...row, name: 'A letter in its search', ours: many.type, bare: few.type },
  ]
}

/** One file, and copies of it in portions: one by one they would take minutes. */
async function storeShots({ store, ask }: Awaited<ReturnType<typeof serveCanvas>>, count: number) {
  const path = 'shots/0.txt'
  await store(path, 'text/plain', 'a')
  // A copy has to name the revision of its source, which the listing tells.
  const { body } = await ask('GET', '/api/imagine/workspace/files')
  const { revision } = body.entries.find((entry: { path: string }) => entry.path === path)
  const copies = Array.from({ length: count - 1 }, (_, index) => ({
    path,
    revision,
    target: `shots/${index + 1}.txt`,
  }))
  while (copies.length) {
    // `splice` takes the portion out of the list, and so brings the loop to its end: 499 copies go
    // in five requests, the last with 99.
    const portion = copies.splice(0, 100)
    const { status } = await ask('POST', '/api/imagine/workspace/files', {
      operation: 'copy',
      ...portion[0],
      copies: portion,
    })
    if (status !== 200) throw new Error(`The copies were answered by ${status}`)
  }
}

/**
 * The page gets this function as source text, so it can't use anything declared outside itself.
 */
async function openAndSearch() {
  const find = <Found extends HTMLElement>(selector: string) => document.querySelector<Found>(selector)
  async function timed(act: () => unknown, until: string) {
    const start = performance.now()
    act()
    // At least one frame passes before the first look, so an element that was there already still
    // costs a frame.
    do await new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve)))
    while (!find(until))
    return performance.now() - start
  }
  const toggle = () => find('.canvas-rail > button:nth-child(2)')!.click()
  const open = await timed(toggle, '.asset-library:not([aria-busy=true]) .asset-entry')
  await timed(() => find('.asset-library__tools > button')!.click(), '.asset-library input')
  // The value is set before the clock starts; the event is what tells the page of it.
  const field = Object.assign(find<HTMLInputElement>('.asset-library input')!, { value: '7' })
  // This file exists among 500 as among 5,000 and has a 7 in its name, so the same row ends both
  // measurements.
  const type = await timed(() => field.dispatchEvent(new Event('input')), '[data-path="shots/107.txt"]')
  find('.asset-library__tools > button')!.click()
  // The rail holds the button itself and is there already, so this just gives the closing a frame.
  await timed(toggle, '.canvas-rail')
  return { open, type }
}

/** A film of 100 MB through the local server, against straight from the service; and the memory that its import takes. */
export async function compareLibraryFilm(): Promise<Comparison[]> {
  const id = '1234567890'
  const local = `images/${id}/video_1.mp4`
  // The film lies in the runtime's directory, and the runtime needs the service's address first.
  // So the service reads this variable at each request, and it is filled in before the first one
  // for the film.
  let film = ''
  await using service = createServer(({ url }, response) => {
    const isFilm = url === `/${local}`
    response.setHeader('content-type', isFilm ? 'video/mp4' : 'application/json')
    if (isFilm) createReadStream(film).pipe(response)
    else response.end(JSON.stringify({ items: [{ tweet_id: id, videos: [{ index: 1, local }] }] }))
  })
  const origin = await openServer(service)
  // It has to be set before the runtime starts, as the service speaks plain HTTP.
  process.env.QUOR_ALLOW_INSECURE_CLOUD_ORIGIN = '1'
  const runtime = await startTestRuntime({ origin, requestFetch: fetch })
  film = makeMedia(join(runtime.directory, 'film.mp4'), 'testsrc2=s=640x360:d=1')
  const address = `/api/library/videos/${id}/1`

  async function memoryOfImport(megabytes: number) {
    // Truncating to a larger size lengthens the file, so one short film serves for both sizes.
    truncateSync(film, megabytes * 2 ** 20) // what follows a film's end doesn't matter
    // This is the memory of the whole process, not the rise: a ratio near 1 says that twice the
    // film takes hardly more.
    let most = 0
    const watching = setInterval(() => (most = Math.max(most, process.memoryUsage.rss())), 10)
    const { status } = await runtime.ask('POST', '/api/library/import-video', { sources: [address] })
    clearInterval(watching)
    if (status !== 200) throw new Error(`The import was answered by ${status}`)
    return most / 2 ** 20
  }
  const [small, large] = [await memoryOfImport(100), await memoryOfImport(200)]
  // The imports left the film at 200 MB, and the row below speaks of 100.
  truncateSync(film, 100 * 2 ** 20)
  // Reads a reply to its end and throws the bytes away, so the whole transfer is timed without
  // being kept in memory.
  const drain = async (reply: Promise<Response>) => (await reply).body!.pipeTo(new WritableStream())
  const ours = await fastest(() => drain(runtime.request(address)))
  const bare = await fastest(() => drain(fetch(`${origin}/${local}`)))
  await runtime.stop()
  // Connections kept open by `fetch` are ended here, so that the service has none to wait for when
  // it closes.
  service.closeAllConnections()
  return [
    { name: "A library's film of 100 MB, passed on", unit: 'ms', ours, bare, goal: 'at most 1.5' },
    {
      name: 'Memory in an import of 200 MB against 100 MB',
      unit: 'MB',
      ours: large,
      bare: small,
      goal: 'about 1',
    },
  ]
}
