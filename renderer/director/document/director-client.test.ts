/*
 * Tries the share and command calls against a running test runtime instead of mocked answers. One
 * runtime and one stored model file serve both tests, and the file's revision, kept from the
 * setup, is what the command test needs to get its receipt.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { isDirectorCommandConflict, newDirectorCommand } from '#director-document/contract/commands'
import { directorModelPath } from '#director-document/contract/paths'
import { createWorkspaceFileClient } from '#renderer/files'
import { setWorkspaceSession, workspaceStorageKey } from '#renderer/scope'
import { startTestRuntime } from '#runtime/start-test-runtime'
import { openPageOn } from '#tests/support/page-on-server'
import { createDirectorShare, postDirectorCommand, updateDirectorShareVisibility } from './director-client.ts'

let runtime: Awaited<ReturnType<typeof startTestRuntime>>
let revision = ''
const nodeId = 'stage'

beforeAll(async () => {
  // The order matters: the page is opened on the runtime, and the session set, before the file
  // client makes its first write.
  runtime = await startTestRuntime()
  openPageOn(runtime)
  setWorkspaceSession('user:local', '', 'default')
  const files = createWorkspaceFileClient(workspaceStorageKey('user:local'))
  revision = (await files.write(directorModelPath(nodeId), '{}')).revision
})
afterAll(async () => {
  vi.unstubAllGlobals()
  await runtime.stop()
})

test('a share begins private, and a call for one that is gone gives nothing', async () => {
  const { token, visibility } = (await createDirectorShare(nodeId))!
  expect([token, visibility]).toEqual([expect.stringMatching(/^[\da-f]{64}$/), 'private'])
  for (const wanted of ['public', 'private'] as const)
    expect(await updateDirectorShareVisibility(token, wanted)).toMatchObject({ visibility: wanted })
  // An unknown share and a node without a model file both end as `undefined`, not as a rejection,
  // because the client swallows the failure.
  expect(await updateDirectorShareVisibility('gone', 'public')).toBeUndefined()
  expect(await createDirectorShare('nowhere')).toBeUndefined()
})

test('a command gets its receipt only for the document that is stored', async () => {
  const command = newDirectorCommand({
    ...{ sessionId: crypto.randomUUID(), nodeId, projectId: 'default', actor: 'user', kind: 'scene.commit' },
    ...{ baseRevision: 'new', payload: {} },
  })
  // The catch turns the rejection into a value, so its status and its kind can be checked
  // together.
  const late = await postDirectorCommand({ command, resultRevision: 'older' }).catch(error => error)
  expect([late.status, isDirectorCommandConflict(late)]).toEqual([409, true])
  // A failed connection must not pass for a conflict, or a caller would take silence for a
  // refusal.
  expect(isDirectorCommandConflict(new TypeError('fetch failed'))).toBe(false)
  // The same command that was refused above is accepted once it names the stored revision.
  expect(await postDirectorCommand({ command, resultRevision: revision })).toBeTruthy()
})
