/*
 * Sends one library request and returns its parsed JSON, waiting and repeating on status 503 and
 * throwing on other failures.
 */
import { addressOf } from '#contracts/api/address'
import type { Endpoint } from '#contracts/api/endpoint'
import { pause } from '#contracts/pause'

const RETRIES = 3

/** Asks again while the library says that it is busy. */
export async function askLibrary<Input extends object, Output>(
  endpoint: Endpoint<Input, Output>,
  input: Input,
  signal: AbortSignal,
): Promise<Output> {
  const address = addressOf(endpoint as Endpoint, input)
  for (let retry = 1; ; retry++) {
    const reply = await fetch(address, { signal })
    if (reply.ok) return (await reply.json()) as Output
    await reply.body?.cancel()
    // With three retries the fourth 503 throws.
    if (reply.status !== 503 || retry > RETRIES) throw new Error(`API ${reply.status}`)
    // A missing header gives 0 and a date gives NaN; both fall back to 500, 1000, then 1500 ms.
    const seconds = Number(reply.headers.get('retry-after'))
    await pause(Number.isFinite(seconds) && seconds > 0 ? seconds * 1000 : 500 * retry, signal)
  }
}
