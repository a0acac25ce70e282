/*
 * Builds a database in an older layout with the bare SQLite wrapper, closes it, and lets
 * LocalStore open the same file twice. Both times the project's name, a file kept in its row and a
 * picture known just from a task's result must come out readable.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { SqliteDatabase } from '#runtime-core/sqlite-database'
import { LocalStore } from './local-store.ts'
import { openDesktopFiles } from '#adapters/workspace/workspace-files'

/**
 * The rows stand for separate cases: a.txt has its content in the row and a size of 0, while
 * task-0.png has no row in workspace_files and is named solely by the task's result.
 */
const EARLIER = `
  CREATE TABLE projects (user_id TEXT NOT NULL, id TEXT NOT NULL, name TEXT NOT NULL, created_at TEXT NOT NULL,
    last_opened_at TEXT, PRIMARY KEY (user_id, id), UNIQUE (user_id, name));
  CREATE TABLE workspace_files (user_id TEXT NOT NULL, project_id TEXT NOT NULL, path TEXT NOT NULL,
    mime TEXT NOT NULL, bytes BLOB, revision TEXT NOT NULL, updated_at TEXT NOT NULL,
    storage TEXT NOT NULL DEFAULT 'disk', size INTEGER NOT NULL DEFAULT 0, PRIMARY KEY (user_id, project_id, path));
  CREATE TABLE desktop_tasks (request_id TEXT PRIMARY KEY, project_id TEXT NOT NULL, directory TEXT NOT NULL,
    kind TEXT NOT NULL, account TEXT NOT NULL, status TEXT NOT NULL, result TEXT, created_at TEXT NOT NULL);
  CREATE TABLE desktop_trash (id TEXT PRIMARY KEY, project_id TEXT NOT NULL, path TEXT NOT NULL, mime TEXT NOT NULL,
    bytes BLOB NOT NULL, deleted_at TEXT NOT NULL);
  INSERT INTO projects VALUES ('local', 'default', '本机项目', '2024', NULL);
  INSERT INTO workspace_files VALUES ('local', 'default', 'a.txt', 'text/plain', CAST('work' AS BLOB), 'r', '', 'db', 0);
  INSERT INTO desktop_tasks VALUES ('task', 'default', 'assets/n', 'image', 'a', 'succeeded',
    '{"images":[{"url":"/api/imagine/workspace/files?path=assets%2Fn%2Ftask-0.png","mime":"image/png"}]}', '2024');`

test('what an earlier version stored is all there', async () => {
  const directory = mkdtempSync(join(tmpdir(), 'quor-earlier-'))
  onTestFinished(() => rmSync(directory, { recursive: true }))
  // Set before the store opens, because the upgrade looks for the picture under the media root, at
  // local/default/assets/n/task-0.png.
  vi.stubEnv('KVT_MEDIA_ROOT', join(directory, 'projects'))
  onTestFinished(() => void vi.unstubAllEnvs())
  const database = new SqliteDatabase(join(directory, 'desktop.sqlite'))
  await database.exec(EARLIER)
  await database.close()
  mkdirSync(join(directory, 'projects/local/default/assets/n'), { recursive: true })
  writeFileSync(join(directory, 'projects/local/default/assets/n/task-0.png'), 'picture')

  // The second round opens data that is already upgraded, so the steps must bear being repeated.
  for (const _start of ['first', 'second']) {
    const store = await LocalStore.open(directory)
    const files = openDesktopFiles(store)
    expect(await store.projects()).toMatchObject([{ id: 'default', name: '项目' }])
    const read = async (path: string) => String((await files.read(path)).bytes)
    expect([await read('a.txt'), await read('assets/n/task-0.png')]).toEqual(['work', 'picture'])
    // The size 0 in the row has become the 4 bytes of 'work', and the revision is kept, since
    // moving content is no edit.
    expect(await files.stat('a.txt')).toMatchObject({ revision: 'r', size: 4 })
    await store.close()
  }
})
