/*
 * Tests how a login secret is encrypted, stored and restored under both kinds of protection. Each
 * test has its own folder, and storages opened in it share the files there, which is how a move
 * from one protection to the other is played through. Writing takes two steps, `encrypt` and then
 * `commit`; `committed` follows once the new file is in place.
 */
import {
  chmodSync,
  existsSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type CredentialProtection, SessionStorage } from './session-storage.ts'
import type { SecretStorage } from '#contracts/desktop/secret-storage'

let directory: string
beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), 'credentials-'))
})
afterEach(() => rmSync(directory, { recursive: true }))

/**
 * Reversing the bytes is enough to tell stored content from plain text, and it needs no system
 * keychain.
 */
const system: SecretStorage = {
  available: async () => true,
  encrypt: async text => Buffer.from(text, 'utf8').reverse(),
  decrypt: async bytes => ({ result: Buffer.from(bytes).reverse().toString('utf8'), shouldReEncrypt: false }),
}
const open = (protection: CredentialProtection) =>
  new SessionStorage({ directory, protection, getSafeStorage: () => system })

test('a secret comes back, and no byte of the file can be changed unnoticed', async () => {
  const storage = open('local-key')
  storage.commit(await storage.encrypt('会话 42'))
  expect(await storage.restore()).toEqual({ result: '会话 42', shouldReEncrypt: false })
  const bytes = readFileSync(storage.file)
  expect(bytes.includes('42')).toBe(false)
  // One bit is flipped at each place in a fresh copy, so every rejection is down to that single
  // change.
  for (const at of [22, 34, 50, bytes.length - 1]) {
    const changed = Buffer.from(bytes)
    changed[at]! ^= 1
    await expect(storage.decrypt(changed)).rejects.toThrow()
  }
  await expect(storage.decrypt(bytes.subarray(0, 49))).rejects.toThrow('登录凭证文件无效')
})

test('moving to the system protection reads the old file once and then drops its key', async () => {
  const before = open('local-key')
  before.commit(await before.encrypt('secret'))
  const after = open('system')
  // `shouldReEncrypt` tells the caller that the secret came from the old protection and should be
  // written anew. The old key is still needed for this read, so it is dropped only after the new
  // file is committed.
  expect(await after.restore()).toEqual({ result: 'secret', shouldReEncrypt: true })
  after.commit(await after.encrypt('secret'))
  after.committed()
  expect(existsSync(after.keyFile)).toBe(false)
  expect(await after.restore()).toEqual({ result: 'secret', shouldReEncrypt: false })
  expect(await before.restore()).toBeNull()
})

test('a key file must be the user’s own 32 bytes', async () => {
  const storage = open('local-key')
  // The first encryption creates the key file that the following steps tamper with.
  await storage.encrypt('x')
  chmodSync(storage.keyFile, 0o644)
  const key = storage.localKey()
  expect(statSync(storage.keyFile).mode & 0o777).toBe(0o600)
  const elsewhere = join(directory, 'elsewhere')
  writeFileSync(elsewhere, key)
  rmSync(storage.keyFile)
  // The link leads to the right key, and is refused all the same: the content alone doesn't make a
  // key file valid.
  symlinkSync(elsewhere, storage.keyFile)
  expect(() => storage.localKey()).toThrow()
  rmSync(storage.keyFile)
  // Leaves 31 bytes, one too few.
  writeFileSync(storage.keyFile, key.subarray(1))
  expect(() => storage.localKey()).toThrow('登录密钥文件无效')
})
