/*
 * Refuses a bad folder path before any request goes out, then makes the folder and returns the
 * path it was given. The check is exported so that moves and renames can put their targets through
 * it as well.
 */
import { failure } from '#contracts/errors'
import { assertOpenPlace } from '#contracts/workspace/project-layout'
import { assertProjectAssetPath } from '#contracts/workspace/workspace-path'
import { isCanvasFolder, isPortableName } from '#renderer/canvas/workbench/canvas-list/canvas-names'
import type { WorkspaceFileClient } from '#renderer/files'

/** Makes a folder in the asset library, under a name that every system can have. */
export async function createAssetFolder(files: WorkspaceFileClient, folder: string, signal?: AbortSignal) {
  assertAssetFolder(folder)
  signal?.throwIfAborted()
  await files.mkdir(folder, signal)
  signal?.throwIfAborted()
  return { folder }
}

export function assertAssetFolder(folder: string) {
  assertOpenPlace(folder)
  assertProjectAssetPath(folder)
  // The whole path is tested in lower case, each segment as written; one bad segment refuses all
  // of `a/b/c`.
  if (!isCanvasFolder(folder.toLowerCase()) || !folder.split('/').every(isPortableName))
    throw failure('素材文件夹路径无效')
}
