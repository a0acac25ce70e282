import type { StatusError } from '#contracts/errors'
import type { WorkspaceFileClient } from './file-client-types.ts'

/** Makes a folder and those above it, where they aren't there yet. */
export async function ensureFolder(
  files: Pick<WorkspaceFileClient, 'mkdir'>,
  path: string,
  signal?: AbortSignal,
) {
  const segments = path.split('/')
  for (const depth of segments.keys())
    await files.mkdir(segments.slice(0, depth + 1).join('/'), signal).catch(unlessExists)
}

/** Takes the refusal of what is there already for a success. */
export function unlessExists(error: StatusError) {
  if (error.code !== 'EEXIST') throw error
}
