import { hash } from 'node:crypto'
import { isRecord } from '#contracts/json'

/** These vary between two sendings of the same order. */
const passing = new Set([
  ...['requestId', 'idempotencyKey', 'accessToken', 'async', 'signal', 'abortSignal', 'controller'],
  ...['desktopDelivery', 'desktopReferences', '_referenceDelivery', 'expectedQuote', 'freshQuote'],
])

/** Tells whether two requests order the same thing. */
export function taskRequestFingerprint(request: unknown) {
  const text = JSON.stringify(canonical(request))
  return hash('sha256', text)
}

function canonical(value: unknown): unknown {
  if (Array.isArray(value)) return value.filter(entry => entry !== undefined).map(canonical)
  if (!isRecord(value)) return value
  const members = Object.keys(value)
    .filter(key => !passing.has(key) && value[key] !== undefined)
    .sort()
  return Object.fromEntries(members.map(key => [key, canonical(value[key])]))
}
