import { lastSegment } from '#contracts/workspace/workspace-path'
import type { WorkspaceFileClient } from '#renderer/files'

/**
 * Whether a stored canvas or document of the project names a file, or one of the given nodes does. It is asked by the
 * file's own name, which every way of writing its path has in it.
 */
export async function isFileUsed(
  files: WorkspaceFileClient,
  path: string,
  unsavedNodes: (canvasPath: string) => readonly { data?: unknown }[],
) {
  const name = lastSegment(path)
  const { entries } = await files.list()
  for (const { type, path: file } of entries) {
    if (type !== 'file' || !/\.(json|md|markdown)$/i.test(file) || file.startsWith('agent/')) continue
    const texts = [await files.readText(file), JSON.stringify(unsavedNodes(file).map(({ data }) => data))]
    if (texts.some(text => text.includes(name))) return true
  }
  return false
}
