/*
 * Checks the two guards on untyped input: one on a service's configuration, one on the list of
 * results that a device reports as saved.
 */
import { expect, test } from 'vitest'
import { assertDeliveryResults, assertDesktopMediaProtocol } from './media-delivery.ts'

test('a service must speak our protocol', () => {
  // Protocol 1 may stand anywhere in the list, but it must be a number in an array: the text '1'
  // and a bare 1 are refused below.
  assertDesktopMediaProtocol({ desktop: { mediaProtocols: [2, 1] } })
  for (const config of [
    undefined,
    {},
    { desktop: { mediaProtocols: ['1'] } },
    { desktop: { mediaProtocols: 1 } },
  ])
    expect(() => assertDesktopMediaProtocol(config)).toThrow(
      expect.objectContaining({ status: 503, code: 'DESKTOP_MEDIA_PROTOCOL_UNAVAILABLE' }),
    )
})

const result = { id: 'a', size: 1, sha256: '0f'.repeat(32) }
const results = (count: number) => Array.from({ length: count }, (_, id) => ({ ...result, id: String(id) }))

test('a confirmation names each saved result once', () => {
  assertDeliveryResults(results(32))
  // The limits are 1 to 32 results, distinct and non-empty ids, a size from 1 to 2 ** 53 - 1, and
  // a hash of 64 hex digits in lower case.
  const wrong = [
    {},
    [],
    results(33),
    [result, result],
    [{ ...result, id: '' }],
    [{ ...result, size: 0 }],
    [{ ...result, size: 2 ** 53 }],
    [{ ...result, sha256: '0F'.repeat(32) }],
    [null],
  ]
  for (const list of wrong)
    expect(() => assertDeliveryResults(list)).toThrow(expect.objectContaining({ status: 422 }))
})
