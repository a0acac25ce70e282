/*
 * Keeps one event stream open at a time and turns the ids in it into calls of a callback.
 * `connect` goes round in a loop: it reads through `listen` until that ends, then pauses on the
 * injected clock. `deliver` and `handleLatest` run beside the reading, so a slow callback doesn't
 * hold up the stream. Both sides share `latest`, `handled`, `delay` and `connection`; aborting the
 * last ends the reading and so leads to the next pause.
 */
import { assertSafeFeed, type FeedAccess } from './feed.ts'

const FIRST_DELAY = 5000
const LONGEST_DELAY = 300_000

/**
 * Follows a feed's stream of release ids. Each new one is handed to `onRelease`, which answers whether it is dealt
 * with; a broken stream, or a release that isn't, is tried again later and later. Answers how to stop.
 */
export function watchDesktopReleases(
  address: string,
  onRelease: () => Promise<boolean>,
  { fetch, clock }: FeedAccess,
) {
  let stopped = false
  let delay = FIRST_DELAY
  let connection = new AbortController()
  let callOff = () => {}
  let latest = ''
  let handled = ''
  let handling = false

  async function connect() {
    connection = new AbortController()
    await listen(connection).catch(() => {}) // the next connection may fare better
    connection.abort()
    if (stopped) return
    // The random part spreads out clients that lost the stream together: the first pause is 5 to 6
    // s, the second 10 to 12 s, and the longest 300 to 360 s.
    callOff = clock(delay * (1 + Math.random() / 5), () => void connect())
    delay = Math.min(delay * 2, LONGEST_DELAY)
  }

  async function listen({ signal }: AbortController) {
    const url = assertSafeFeed(address)
    const headers = { accept: 'text/event-stream' }
    const abort = () => connection.abort()
    let stopWaiting = clock(12_000, abort)
    try {
      const response = await fetch(url, { headers, redirect: 'manual', signal })
      const type = response.headers.get('content-type') ?? ''
      if (response.status !== 200 || !response.body || !type.startsWith('text/event-stream')) return
      let rest = ''
      const wait = () => {
        stopWaiting()
        stopWaiting = clock(70_000, abort)
      }
      wait()
      for await (const text of response.body.pipeThrough(new TextDecoderStream())) {
        wait()
        const blocks = (rest + text).split('\n\n')
        // The last piece has no blank line after it yet, so it waits for the next text; an id cut
        // in two is joined again this way.
        rest = blocks.pop()!
        for (const block of blocks) {
          const [, id] = /^data: ([\da-f]{64})$/.exec(block) ?? []
          if (id) void deliver(id)
        }
        if (rest.length > 4096) return
      }
    } finally {
      stopWaiting()
    }
  }

  async function deliver(id: string) {
    latest = id
    if (id === handled) delay = FIRST_DELAY
    else if (!handling) {
      handling = true
      await handleLatest().catch(() => connection.abort())
      handling = false
    }
  }

  async function handleLatest() {
    // Ids that arrive while `onRelease` runs only overwrite `latest`, so three of them lead to one
    // more call, not three.
    while (!stopped && latest !== handled) {
      const id = latest
      if (await onRelease()) {
        handled = id
        delay = FIRST_DELAY
      } else if (latest === id) return connection.abort()
    }
  }

  void connect()
  return () => {
    stopped = true
    callOff()
    connection.abort()
  }
}
