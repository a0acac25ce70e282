import { failure } from '#contracts/errors'
import {
  isInternalAssetPath,
  isMarkdownFile,
  isProtectedWorkspaceTree,
  isWorkspacePath,
} from '#contracts/workspace/workspace-path'
import type { TypedValue } from '#renderer/canvas/core/ports/typed-values'
import { isPlainWorkspacePath, type WorkspaceFileClient } from '#renderer/shell'

/** Writes what a port holds into the asset library; never over a file that is there. */
export async function saveOutputAsFile(
  files: WorkspaceFileClient,
  { dataType, value }: TypedValue,
  path: string,
  signal?: AbortSignal,
) {
  assertLibraryPath(path)
  const displayName = path.split('/').at(-1)!
  if (typeof value !== 'object') {
    const type = dataType === 'STRING' && isMarkdownFile(path) ? 'text/markdown' : 'text/plain'
    const text = new Blob([String(value)], { type })
    await files.write(path, text, true, signal, undefined, { displayName })
    return
  }
  const copied =
    isPlainWorkspacePath(value.url) && (await files.copy(value.url, path, signal, { displayName }))
  if (copied) return
  const media = await files.read(value.url, signal)
  await files.write(path, media, true, signal, undefined, { displayName })
}

/** Nodes' own files and the users' keys lie in the same project. */
export function assertLibraryPath(path: string) {
  if (!isWorkspacePath(path)) throw failure('请输入项目内有效素材路径')
  if (isProtectedWorkspaceTree(path)) throw failure('供应商配置只能在设置中管理', 403)
  if (isInternalAssetPath(path)) throw failure('节点内部文件保持原位，请先另存到素材库再整理副本')
}
