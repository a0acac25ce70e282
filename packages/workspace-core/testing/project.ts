import { copyFileSync, globSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, vi } from 'vitest'
import { SqliteDatabase } from '#runtime-core/sqlite-database'
import { createWorkspaceFiles } from '#workspace-core/workspace-files'
import { WORKSPACE_SCHEMA } from '#workspace-core/workspace-schema'

export const USER = 'local'

/** An empty default project on a real disk, fresh for every test of the file that calls this. */
export function useProject() {
  const fixture = {
    folder: '',
    database: undefined as unknown as SqliteDatabase,
    files: undefined as unknown as ReturnType<typeof createWorkspaceFiles>,

    put: (path: string, text = path, mime = 'text/plain') =>
      fixture.files.upsert(path, mime, Buffer.from(text)),
    text: async (path: string) => (await fixture.files.read(path)).bytes.toString(),
    paths: async () => (await fixture.files.list()).map(entry => entry.path),
    onDisk: (path: string) => join(fixture.folder, 'projects', USER, 'default', path),
    /** As an earlier version stored a text: under its own name. */
    async putPlain(path: string, text = path) {
      await fixture.put(path, text)
      await makePlain(fixture.database, fixture.folder, path)
    },
    blobs: () => globSync(join(fixture.folder, 'projects', USER, '_blobs/*')).length,

    /** What the page sends about a file or folder that it moves, copies or removes. */
    async seen(path: string) {
      const rows = (await fixture.files.list()).filter(row => `${row.path}/`.startsWith(`${path}/`))
      const sourceEntries = rows.map(row => ({ path: row.path, revision: row.revision }))
      return { path, revision: rows.find(row => row.path === path)?.revision ?? null, sourceEntries }
    },
  }

  beforeEach(async () => {
    fixture.folder = mkdtempSync(join(tmpdir(), 'quor-files-'))
    vi.stubEnv('KVT_MEDIA_ROOT', join(fixture.folder, 'projects'))
    fixture.database = new SqliteDatabase(join(fixture.folder, 'test.sqlite'))
    await fixture.database.exec(WORKSPACE_SCHEMA)
    fixture.files = createWorkspaceFiles(fixture.database)
  })
  afterEach(async () => {
    await fixture.database.close()
    vi.unstubAllEnvs()
    rmSync(fixture.folder, { recursive: true })
  })
  return fixture
}

/** Gives a stored text the form that earlier versions gave it. */
export async function makePlain(database: SqliteDatabase, folder: string, path: string) {
  const row = await database.get<{ blob: string }>('SELECT blob FROM workspace_files WHERE path = ?', path)
  const root = join(folder, 'projects', USER)
  const file = join(root, 'default', path)
  mkdirSync(dirname(file), { recursive: true })
  copyFileSync(join(root, '_blobs', row!.blob), file)
  await database.run("UPDATE workspace_files SET storage = 'disk', blob = NULL WHERE path = ?", path)
}

export function refusal(status: number, message = '') {
  return { status, message: expect.stringContaining(message) }
}
