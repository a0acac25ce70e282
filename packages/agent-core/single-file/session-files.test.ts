/*
 * Runs the session file check on a real temporary folder, where only the file made by
 * `ensureAgentSessionFile` may pass.
 */
import { mkdtemp, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { filterAsync } from '#contracts/sequential'
import { ensureAgentSessionFile, isSafeAgentSessionFile } from './session-files.ts'

test('only a plain file inside the folder is a session', async () => {
  const root = await mkdtemp(join(tmpdir(), 'quorvex-sessions-'))
  onTestFinished(() => rm(root, { recursive: true }))
  const folder = join(root, 'user')
  // The run `/../` turns into one dash and so does the dot, which gives `agent-a-json.jsonl`.
  const own = await ensureAgentSessionFile(folder, 'agent/../a.json')
  await writeFile(join(root, 'secret'), '')
  await symlink(join(root, 'secret'), join(folder, 'link'))
  // `up/secret` ends at a regular file, so looking at the type of its last step alone would accept
  // it.
  await symlink(root, join(folder, 'up'))

  // The empty name leaves the folder itself.
  const others = ['link', 'up/secret', '../secret', 'missing', ''].map(name => `${folder}/${name}`)
  expect(
    await filterAsync([own, ...others, 'agent-a-json.jsonl'], file => isSafeAgentSessionFile(folder, file)),
  ).toEqual([join(folder, 'agent-a-json.jsonl')])
})
