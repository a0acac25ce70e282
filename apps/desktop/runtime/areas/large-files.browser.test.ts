/*
 * Sends large files through the workspace file route and checks that they travel in pieces. The
 * first test measures the memory of this process during a transfer of 300 MB each way, the second
 * lets a real browser seek in a film. Both get a fresh runtime and reach it through requests that
 * carry its cookie and origin.
 */
import { once } from 'node:events'
import { createReadStream, writeFileSync } from 'node:fs'
import { type IncomingMessage, request } from 'node:http'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { launchBrowser } from '#tests/support/browser'
import { makeMedia } from '#media-core/testing/media'
import { startTestRuntime } from '#runtime/start-test-runtime'

let runtime: Awaited<ReturnType<typeof startTestRuntime>>
beforeEach(async () => {
  runtime = await startTestRuntime()
})
afterEach(() => runtime.stop())

const address = (path: string) => `/api/imagine/workspace/files?path=${path}&exclusive=1`
/**
 * Hands back the raw request, so a test can write the body at its own pace. The caller has to end
 * it, or the request never completes.
 */
const open = (method: string, path: string, headers: Record<string, string>) =>
  request(new URL(address(path), runtime.address), {
    method,
    headers: { cookie: `quor_desktop=${runtime.token}`, origin: runtime.address, ...headers },
  })

test('300 MB go up and come down again in a memory that stays flat', async () => {
  // One buffer serves all 300 writes, so the test's own data adds a single megabyte to the
  // measurement.
  const megabyte = Buffer.alloc(2 ** 20, 7)
  const before = process.memoryUsage().rss
  let peak = before
  const look = () => (peak = Math.max(peak, process.memoryUsage().rss))

  const upload = open('PUT', 'a.mp4', { 'content-type': 'video/mp4' })
  // The listener is set before the first write, because once misses an event that was emitted
  // earlier.
  const answered = once(upload, 'response')
  // When write returns false its buffer is full. Going on without waiting for the drain would pile
  // up the film in the very process whose memory is measured.
  for (let sent = 0; sent < 300; sent++, look()) if (!upload.write(megabyte)) await once(upload, 'drain')
  upload.end()
  const [stored] = (await answered) as [IncomingMessage]
  expect(stored.resume().statusCode).toBe(200)

  // The range starts at 2 ** 20, so the first megabyte is left out and 299 of 300 are expected.
  const download = open('GET', 'a.mp4', { range: 'bytes=1048576-' }).end()
  const [reply] = (await once(download, 'response')) as [IncomingMessage]
  let received = 0
  for await (const piece of reply) {
    received += piece.length
    look()
  }
  expect([reply.statusCode, received]).toEqual([206, 299 * 2 ** 20])
  // The limit is below the 299 MB received, so holding the whole download in memory would break
  // it.
  expect((peak - before) / 2 ** 20).toBeLessThan(200)
})

test('the browser jumps to the end of a film without loading the middle', async () => {
  // Twenty seconds at 30 Mbit/s aim at about 75 MB, too much to fetch unnoticed. The faststart
  // flag puts the index at the front, where the browser finds it without reading to the end.
  const noise = ['-c:v', 'libx264', '-preset', 'ultrafast', '-b:v', '30M', '-movflags', '+faststart']
  const film = makeMedia(
    join(runtime.webRoot, 'film.mp4'),
    'testsrc=s=640x360:d=20:r=25,noise=alls=100:allf=t',
    noise,
  )
  const upload = open('PUT', 'film.mp4', { 'content-type': 'video/mp4' })
  const answered = once(upload, 'response')
  await pipeline(createReadStream(film), upload)
  const [stored] = (await answered) as [IncomingMessage]
  expect(stored.resume().statusCode).toBe(200)
  writeFileSync(join(runtime.webRoot, 'film.html'), `<video muted src="${address('film.mp4')}"></video>`)

  const browser = await launchBrowser()
  try {
    await browser.setCookie({ name: 'quor_desktop', value: runtime.token, domain: '127.0.0.1' })
    const page = await browser.newPage()
    const ranges: string[] = []
    page.on('response', reply => {
      if (reply.status() === 206) ranges.push(reply.headers()['content-range']!)
    })
    await page.goto(`${runtime.address}/film.html`)
    const position = await page.evaluate(async () => {
      const video = document.querySelector('video')!
      // If the metadata is already there, its event will not come again and waiting for it would
      // hang.
      if (!video.readyState) await new Promise(loaded => (video.onloadedmetadata = loaded))
      video.currentTime = 18
      await new Promise(arrived => (video.onseeked = arrived))
      return [video.currentTime, video.videoWidth]
    })
    expect(position).toEqual([18, 640])
    // A second partial answer shows that the jump opened a new request instead of reading on
    // through the first.
    expect(ranges.length).toBeGreaterThan(1)
  } finally {
    await browser.close()
  }
})
