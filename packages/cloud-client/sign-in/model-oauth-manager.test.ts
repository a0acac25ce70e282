import { mkdirSync, mkdtempDisposableSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { readSignInSettings } from '#contracts/models/vendor-addresses'
import { ModelOAuthManager } from './model-oauth-manager.ts'

test('tokens that are being renewed when the app quits are on disk before it has stopped', async () => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'quorvex-accounts-'))
  const file = join(folder.path, 'oauth', 'models.enc')
  const credential = { type: 'oauth', access: 'old', refresh: 'old', expires: 0 }
  mkdirSync(join(folder.path, 'oauth'))
  writeFileSync(file, JSON.stringify({ accounts: [{ id: 'a', provider: 'google-gemini-cli', credential }] }))

  const reply = Promise.withResolvers<Response>()
  const requestFetch = vi.fn(() => reply.promise)
  const manager = new ModelOAuthManager({
    directory: folder.path,
    keys: {
      encrypt: async text => Buffer.from(text),
      decrypt: async bytes => ({ result: Buffer.from(bytes).toString() }),
    },
    settings: readSignInSettings(),
    requestFetch,
    accountOwner: () => 'local',
  })
  const used = manager.accounts.referencedAccount('quor-oauth:model:a')
  await vi.waitUntil(() => requestFetch.mock.calls.length, { timeout: 30_000 })

  const stopped = manager.stop()
  reply.resolve(Response.json({ access_token: 'new', refresh_token: 'newer' }))
  await stopped
  expect(JSON.parse(readFileSync(file, 'utf8')).accounts[0].credential.refresh).toBe('newer')
  await used
})
