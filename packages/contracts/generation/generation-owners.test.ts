/*
 * Checks the accepted form of request ids and idempotency keys, and the owner derived from a
 * session.
 */
import { expect, test } from 'vitest'
import { ownerForSession, validIdempotencyKey, validRequestId } from './generation-owners.ts'

// The second value is exactly 100 characters long, the upper limit of both patterns; 19 is too
// short only for a request id.
test.each([
  ['a'.repeat(20), true, true],
  ['Az_09-'.repeat(16) + 'abcd', true, true],
  ['a'.repeat(19), false, true],
  ['a'.repeat(101), false, false],
  ['a'.repeat(20) + '\n', false, false],
  ['a.b' + 'a'.repeat(20), false, false],
  [undefined, false, false],
])('%j as request id: %s, as idempotency key: %s', (value, id, key) => {
  expect([validRequestId(value), validIdempotencyKey(value)]).toEqual([id, key])
})

// An admin's scope leaves out the user id.
test.each([
  [{ role: 'admin', userId: 'u' }, 'admin', 'u', 'admin'],
  [{ role: 'user', userId: 'u' }, 'user', 'u', 'user:u'],
  [{ role: 'user' }, 'guest', null, 'guest'],
  [undefined, 'guest', null, 'guest'],
])('%j works as %s', (session, type, id, scope) => {
  expect(ownerForSession(session)).toEqual({ type, id, scope })
})
