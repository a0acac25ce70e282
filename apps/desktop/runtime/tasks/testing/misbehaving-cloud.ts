/*
 * Puts faults between a caller and a real server, drawn from a seeded generator. A request passes
 * straight through while the cloud is calm or if its path is an email one. Otherwise it meets the
 * lasting fault of the current period, or else may draw one for itself alone. A fault receives the
 * real call as a function, so it decides whether the server hears of the request at all.
 */
import { setTimeout as pause } from 'node:timers/promises'

const PERIOD_MS = 10 * 60_000

type Answer = () => Promise<Response>
type Misbehaviour = (answer: Answer) => Promise<Response>

const page = (status: number) =>
  new Response('<!doctype html><title>nginx</title>', { status, headers: { 'content-type': 'text/html' } })
const words = (status: number, error: string) => Response.json({ error }, { status })
const silence = async () => {
  await pause(20)
  throw new DOMException('The operation was aborted due to timeout', 'TimeoutError')
}

const toAnything: Misbehaviour[] = [
  silence,
  async () => page(404),
  async () => words(404, 'Not found'),
  async () => words(429, 'Too many requests'),
  async () => page(502),
  async () => words(500, 'Out of order'),
  async () => {
    throw new TypeError('fetch failed', { cause: { code: 'ECONNRESET' } })
  },
  // it has done what it was asked, and nobody hears of it
  async answer => {
    await answer()
    return silence()
  },
  async answer => {
    await answer()
    return page(504)
  },
  async answer => {
    await answer()
    return page(403)
  },
]

const toDownloads: Misbehaviour[] = [
  async () => page(200),
  async () => Response.json({ ok: true }),
  async answer => {
    const whole = await answer()
    const bytes = await whole.bytes()
    const headers = new Headers(whole.headers)
    // The full length would give away that half of the bytes are missing.
    headers.delete('content-length')
    return new Response(bytes.subarray(0, bytes.length >> 1), { status: whole.status, headers })
  },
  async answer => {
    const whole = await answer()
    const bytes = await whole.bytes()
    const body = new ReadableStream({
      async start(controller) {
        controller.enqueue(bytes.subarray(0, bytes.length >> 1))
        await pause(20)
        controller.error(new TypeError('terminated'))
      },
    })
    // Status and headers stay as they were; the body breaks off with an error after its first
    // half.
    return new Response(body, whole)
  },
]

/**
 * A fetch over which the cloud does one thing wrong in three, and in one period of ten minutes out of three the same
 * thing all the time. `seed` decides what.
 */
export function misbehaving(seed: number) {
  let state = seed
  const random = () => {
    // A seed of 1 gives 1103527590 and so about 0.514. Equal seeds draw equal numbers, but which
    // request gets which also depends on their order and on the clock.
    state = (state * 1103515245 + 12345) % 2 ** 31
    return state / 2 ** 31
  }
  const pick = <Value>(values: Value[]) => values[Math.floor(random() * values.length)]!
  const periods = new Map<number, Misbehaviour | undefined>()
  const cloud = {
    isCalm: false,
    async fetch(input: string | URL | Request, init?: RequestInit): Promise<Response> {
      const { pathname } = new URL(String(input))
      const answer = () => fetch(input, init)
      if (cloud.isCalm || pathname.includes('/email/')) return answer()
      const period = Math.floor(Date.now() / PERIOD_MS)
      // An undefined entry marks a period without a lasting fault; has() keeps it from being drawn
      // again at the next request.
      if (!periods.has(period)) periods.set(period, random() < 1 / 3 ? pick(toAnything) : undefined)
      const lasting = periods.get(period)
      if (lasting) return lasting(answer)
      if (random() > 1 / 3) return answer()
      const isDownload = pathname.includes('/desktop/results/')
      // Naming the four download faults twice gives them 8 chances in 18.
      return pick(isDownload ? [...toAnything, ...toDownloads, ...toDownloads] : toAnything)(answer)
    },
  }
  return cloud
}
