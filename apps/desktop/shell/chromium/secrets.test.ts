/*
 * Checks which keeper's key encrypts and which one decrypts, with a fixed key as a working ring, a
 * rejecting one as a locked ring, and a real key file in a fresh folder for each test.
 */
import { mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createSecretStorage, fileKeeper } from './secrets.ts'
import type { KeyKeeper } from './secrets.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'secrets-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

const ring: KeyKeeper = { name: 'ring', key: async () => Buffer.alloc(32, 7) }
const lockedRing: KeyKeeper = { name: 'ring', key: () => Promise.reject(new Error('locked')) }

test('without a key ring a file that only the user may read keeps the key', async () => {
  const secrets = createSecretStorage([lockedRing, fileKeeper(folder)])
  const bytes = await secrets.encrypt('密码')
  expect(Buffer.from(bytes).includes('密码')).toBe(false)
  expect(statSync(join(folder, 'secret.key')).mode & 0o777).toBe(0o600)

  // A new keeper remembers no key, so this one has to come from the file.
  const later = createSecretStorage([lockedRing, fileKeeper(folder)])
  expect(await later.decrypt(bytes)).toEqual({ result: '密码', shouldReEncrypt: false })

  // One changed bit in the encrypted text no longer fits its GCM tag.
  bytes[bytes.length - 1]! ^= 1
  await expect(later.decrypt(bytes)).rejects.toThrow()
})

test('secrets move to the key ring once there is one, and never out of it unread', async () => {
  const before = await createSecretStorage([lockedRing, fileKeeper(folder)]).encrypt('old')
  const secrets = createSecretStorage([ring, fileKeeper(folder)])
  // Read with the file's key, but the ring now comes first, hence the wish to encrypt again.
  expect(await secrets.decrypt(before)).toEqual({ result: 'old', shouldReEncrypt: true })

  const after = await secrets.encrypt('new')
  expect(await secrets.decrypt(after)).toEqual({ result: 'new', shouldReEncrypt: false })
  // The header names the ring, so only that keeper is asked and its own error comes through.
  await expect(createSecretStorage([lockedRing, fileKeeper(folder)]).decrypt(after)).rejects.toThrow('locked')
})
