import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { hasUrlScheme, isWorkspacePath } from '#contracts/workspace/workspace-path'
import { canvasTextSnapshotPaths } from '#creative-core/canvas-text-snapshots'
import { pageFileScope } from '#renderer/canvas/editing/page-file-scope'
import { unlessExists, type WorkspaceFileClient } from '#renderer/files'

export type TextFiles = Pick<WorkspaceFileClient, 'readTextSnapshot' | 'writeText'>
export type StoredText = { text: string; revision: string }

/** The text that a copy carries, with its links as they are seen from its own file; nothing for other nodes. */
export async function carriedText(data: JsonRecord, path: string) {
  const { textSnapshot: text, textSnapshotPath: source = path } = data
  if (text === undefined) return
  if (typeof text !== 'string') throw failure('文本内容无效')
  if (!isWorkspacePath(source) || hasUrlScheme(source)) throw failure('文本文件路径无效')
  const copies = canvasTextSnapshotPaths(data)
  if (!/[[<]/.test(text)) return text
  const { rebaseMarkdownPaths } = await import('#creative-core/markdown/markdown-rebase')
  const mapPath = (linked: string) => copies.get(linked) ?? (linked === source ? path : linked)
  return rebaseMarkdownPaths(text, source, path, { mapPath, scope: pageFileScope() })
}

/** Puts a text that only the canvas holds into a file, and makes sure that it is there. */
export async function createTextFile(files: TextFiles, path: string, text: string): Promise<StoredText> {
  await files.writeText(path, text, null).catch(unlessExists)
  const stored = await files.readTextSnapshot(path)
  // a node that was written in, but not saved with its canvas any more, has nothing to lose by its file
  if (text === '' || stored.text === text.replace(/^\ufeff/, '') || stored.text === text) return stored
  throw failure('文本文件已被其他编辑器修改，请重新加载节点', 409)
}
