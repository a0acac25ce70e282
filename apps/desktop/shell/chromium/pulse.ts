import type { CDPSession } from 'puppeteer-core'

const PULSE = { interval: 3_000, limit: 12_000 }

/** The browser doesn't say when a page hangs, so it is asked for signs of life. Ends with the session. */
export function watchPulse(
  session: CDPSession,
  onChange: (change: 'responsive' | 'unresponsive') => void,
  { interval, limit } = PULSE,
) {
  async function check(): Promise<void> {
    let late = false
    const timer = setTimeout(() => {
      late = true
      onChange('unresponsive')
    }, limit)
    const alive = await session.send('Runtime.evaluate', { expression: '1' }, { timeout: 0 }).then(
      () => true,
      () => false, // the page crashed or closed, which is told in other ways
    )
    clearTimeout(timer)
    if (late && alive) onChange('responsive')
    if (!session.detached) setTimeout(check, interval).unref()
  }
  void check()
}
