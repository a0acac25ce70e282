/*
 * Builds the parts that work on project files in the order of their needs: index, contents,
 * reader, use. All of them get the same index, so access granted on it holds for each, and they
 * share its database and hooks.
 */
import type { SqliteDatabase } from '#runtime-core/sqlite-database'
import { FileContents } from './contents/file-contents.ts'
import { FileIndex } from './file-index.ts'
import { FileReader } from './file-reader.ts'
import type { WorkspaceHooks } from './file-types.ts'
import { FileUse } from './file-use.ts'

/** What every change of project files works with. */
export type FileStore = {
  database: SqliteDatabase
  hooks: WorkspaceHooks
  index: FileIndex
  contents: FileContents
  reader: FileReader
  use: FileUse
}

export function createFileStore(database: SqliteDatabase, hooks: WorkspaceHooks): FileStore {
  const index = new FileIndex(database, hooks)
  const contents = new FileContents(index)
  const reader = new FileReader(index, contents)
  return { database, hooks, index, contents, reader, use: new FileUse(index, reader) }
}
