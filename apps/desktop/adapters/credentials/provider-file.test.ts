/*
 * Runs `TextProviders` on a real store, real workspace files and a temporary folder, to see what
 * reaches the settings file and what survives there. `put` and `stored` go past `providers` and
 * handle the raw content, so a test can plant damaged or foreign records and read back what was
 * written. `shown` gives the view a user of `providers` gets. Set-up and clean-up surround each
 * test, so no state passes between them.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { TextProviders } from '#cloud-client/text-providers'
import type { WorkspaceFiles } from '#workspace-core/file-types'
import { createWorkspaceFiles } from '#workspace-core/workspace-files'
import { LocalStore } from '#adapters/store/local-store'
import { createProviderFile, PROVIDER_PATH } from './provider-file.ts'
import { SessionStorage } from './session-storage.ts'

let folder: string
let store: LocalStore
let files: WorkspaceFiles
let providers: TextProviders
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'quor-providers-'))
  vi.stubEnv('KVT_MEDIA_ROOT', join(folder, 'projects'))
  store = await LocalStore.open(folder)
  files = createWorkspaceFiles(store)
  // With a local key the system's storage must not be needed; asking for it fails the test.
  const getSafeStorage = () => expect.fail('The system protects nothing here')
  const keys = { directory: folder, protection: 'local-key', keyName: 'model-accounts.key' } as const
  providers = new TextProviders(
    createProviderFile(store, files),
    new SessionStorage({ ...keys, getSafeStorage }),
    async provider => provider,
  )
  // Joins the two sides: without this hook, removing a project would take its providers along
  // unnoticed. The last test relies on it.
  files.hooks.beforeProjectRemoval = project => providers.keepBeforeRemoval(project)
})
afterEach(async () => {
  await store.close()
  vi.unstubAllEnvs()
  await rm(folder, { recursive: true })
})

const provider = (id: string, label = id) => ({
  id,
  label,
  apiUrl: 'https://api.example.com',
  apiKey: `key-${id}`,
})
const put = (content: string | Uint8Array, project = 'default') =>
  files.withProviderStoreAccess(() =>
    files.upsert(PROVIDER_PATH, 'application/json', Buffer.from(content), project),
  )
const stored = async () =>
  (await files.withProviderStoreAccess(() => files.read(PROVIDER_PATH, 'default'))).bytes.toString()
const shown = async () => (await providers.list()).map(({ id, label, hasKey }) => [id, label, hasKey])

test('saves at the same time all stay', async () => {
  const ids = ['a', 'b', 'c', 'd', 'e']
  // The saves overlap on purpose. If two of them read the same old list, the later write would
  // lose the other's provider.
  await Promise.all(ids.map(id => providers.save(provider(id))))
  expect((await providers.list()).map(({ id }) => id).sort()).toEqual(ids)
  expect((await providers.find('c'))?.apiKey).toBe('key-c')
})

test('a key that this machine can’t read hides no provider', async () => {
  await put(
    JSON.stringify({ providers: [{ ...provider('a'), apiKey: 'quor-protected:AAAA' }, provider('b')] }),
  )
  expect(await shown()).toEqual([
    ['a', 'a', false],
    ['b', 'b', true],
  ])
  await providers.save(provider('c'))
  // Saving c rewrites the file. The key that can't be read is carried over as it stands, while b's
  // plain key is no longer there in the clear.
  expect(await stored()).toContain('quor-protected:AAAA')
  expect(await stored()).not.toContain('key-b')
})

test('a record that only a newer version understands hides no other, and stays as it is', async () => {
  const newer = { ...provider('new'), protocol: 'telepathy', apiKey: 'quor-protected:BBBB' }
  await put(JSON.stringify({ providers: [newer, provider('a'), provider('a', 'twice'), provider(' b')] }))
  // Of the four records one is shown: the protocol of the first is unknown, the third repeats an
  // id, and the last has an id that starts with a space.
  expect(await shown()).toEqual([['a', 'a', true]])
  await providers.save(provider('c'))
  await providers.remove('a')
  // Removing a takes out the record that was shown, not its hidden duplicate. The records that
  // were never shown are all still there, unchanged and in their old order.
  expect(JSON.parse(await stored()).providers).toEqual([
    expect.objectContaining({ id: 'c' }),
    newer,
    provider('a', 'twice'),
    provider(' b'),
  ])
})

test.each([
  ['bytes that are no text', Buffer.from('{"providers":[]}\xff', 'latin1')],
  ['no list', JSON.stringify({ providers: {} })],
])('a file with %s is reported and left alone', async (_, content) => {
  await put(content)
  const unreadable = { status: 409, message: '供应商设置无法读取，原文件已保留，请修复设置后重试' }
  await expect(providers.list()).rejects.toMatchObject(unreadable)
  await expect(providers.save(provider('b'))).rejects.toMatchObject(unreadable)
  // Both sides are decoded the same way, so the byte that is no valid UTF-8 turns into the same
  // replacement character in each.
  expect(await stored()).toBe(content.toString())
})

test('providers that other projects hold are found, and outlive their project', async () => {
  const [old, recent] = [await store.createProject('old'), await store.createProject('recent')]
  await put(JSON.stringify({ providers: [provider('a', 'old'), provider('b')] }), old.id)
  await put('broken', (await store.createProject('broken')).id)
  // Projects are ordered by the time of their last change. The pause gives `recent` a later time
  // than `old`, so its a wins; the broken file between them is passed over.
  await new Promise(resolve => setTimeout(resolve, 5))
  await put(JSON.stringify({ providers: [provider('a', 'recent')] }), recent.id)
  expect(await shown()).toEqual([
    ['a', 'recent', true],
    ['b', 'b', true],
  ])
  await put(JSON.stringify({ providers: [provider('a', 'old'), provider('c')] }), old.id)
  await files.removeProject(old.id)
  // After the rewrite b is in neither project's file, so it must have been kept since the first
  // listing. The a kept then also holds against the one in `old`, though that was written last.
  // Only c is new from the removed project.
  expect((await shown()).map(([id, label]) => `${id} ${label}`)).toEqual(['a recent', 'b b', 'c c'])
})
