import { failure } from '#contracts/errors'
import { assertProjectAssetPath, isMarkdownFile, lastSegment } from '#contracts/workspace/workspace-path'
import type { SavableOutput } from '#renderer/canvas/core/services/canvas-services'
import { pageFileScope } from '#renderer/canvas/editing/page-file-scope'
import { isPlainWorkspacePath, type WorkspaceFileClient } from '#renderer/files'

/** Writes what a port holds into the asset library; never over a file that is there. */
export async function saveOutputAsFile(
  files: WorkspaceFileClient,
  { output: { dataType, value }, sourcePath }: Omit<SavableOutput, 'label'>,
  path: string,
  signal?: AbortSignal,
) {
  if (typeof value === 'object') return copyAssetFile(files, { path: value.url }, path, signal)
  assertProjectAssetPath(path)
  const markdown = dataType === 'STRING' && isMarkdownFile(path)
  let text = String(value)
  if (markdown && sourcePath) {
    const { rebaseMarkdownPaths } = await import('#creative-core/markdown/markdown-rebase')
    text = rebaseMarkdownPaths(text, sourcePath, path, { scope: pageFileScope() })
  }
  const content = new Blob([text], { type: markdown ? 'text/markdown' : 'text/plain' })
  await files.write(path, content, true, signal, undefined, { displayName: lastSegment(path) })
}

/** Never over a file that is there. With a revision, it is that version of the source or nothing. */
export async function copyAssetFile(
  files: WorkspaceFileClient,
  { path, revision }: { path: string; revision?: string },
  target: string,
  signal?: AbortSignal,
) {
  assertProjectAssetPath(target)
  if (revision?.trim() === '') throw failure('素材版本尚未确认，请重新选择后操作', 409)
  const displayName = lastSegment(target)
  if (isPlainWorkspacePath(path)) await files.copy(path, target, signal, { displayName, revision })
  else await files.write(target, await files.read(path, signal), true, signal, undefined, { displayName })
}
