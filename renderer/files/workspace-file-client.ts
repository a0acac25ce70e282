import type { WorkspaceFileClient } from './file-client-types.ts'
import { connectFiles } from './file-connection.ts'
import { guardWorkspaceFileClient } from './guarded-file-client.ts'
import { createMoveOperations } from './move-files.ts'
import { createReadOperations } from './read-files.ts'
import { createWriteOperations } from './write-files.ts'

/**
 * `directory` is the project's key, as `workspaceStorageKey` makes it. `left` is its id, for work on it that goes on
 * after the page has turned to another project.
 */
export function createWorkspaceFileClient(
  directory: string | (() => string),
  left?: string,
): WorkspaceFileClient {
  const key = resolved(directory)
  const connection = connectFiles(key, left)
  return {
    ...createReadOperations(connection, key),
    ...createWriteOperations(connection),
    ...createMoveOperations(connection),
  }
}

/** For nodes and plug-ins: the client reaches neither other projects nor the user's keys. */
export function createScopedWorkspaceFileClient(directory: string | (() => string)) {
  const key = resolved(directory)
  return guardWorkspaceFileClient(createWorkspaceFileClient(key), key)
}

const resolved = (directory: string | (() => string)) =>
  (typeof directory === 'function' ? directory() : directory) || ''
