import { msg, type Message } from '#contracts/i18n/message'
import { isAppFile } from '#contracts/workspace/project-layout'
import { isMarkdownFile } from '#contracts/workspace/workspace-path'
import {
  findLiteralMatches,
  literalSpans,
  spansBeside,
  type SearchMatch,
  type Span,
} from '#renderer/documents/literal-matches'
import { suffixOf } from '#renderer/documents/resources'
import type { WorkspaceFileClient, WorkspaceFileEntry } from '#renderer/files'
import { findFileAddresses } from './file-addresses.ts'

export type SearchFileResult = {
  path: string
  /** As it was searched: only this text is replaced. */
  text: string
  /** The matches that are shown, of so many. */
  matches: SearchMatch[]
  count: number
  /** Where it names files of the project: a replacement leaves that as it is. */
  addresses: Span[]
  replaceable: number
}

export type FileSearch = {
  query: string
  caseSensitive: boolean
  suffixes: ReadonlySet<string>
  /** Whether the project has such a file. */
  isThere: (path: string) => boolean
  signal: AbortSignal
  onRead: (found?: SearchFileResult) => void
  onTooLarge: () => void
  onFailed: (path: string, error: unknown) => void
}

const MIB = 1024 * 1024
const MOST = { files: 1000, fileSize: 2 * MIB, text: 20 * MIB, matches: 500 }

/** Searches the stored texts one after another. Says which limit stopped it, if one did. */
export async function searchFiles(
  files: Pick<WorkspaceFileClient, 'readText'>,
  entries: readonly WorkspaceFileEntry[],
  { query, caseSensitive, suffixes, isThere, signal, onRead, onTooLarge, onFailed }: FileSearch,
): Promise<Message | undefined> {
  const candidates = entries
    .filter(entry => entry.type === 'file' && suffixes.has(suffixOf(entry.name)) && !isAppFile(entry))
    .sort((one, other) => one.path.localeCompare(other.path))
  const left = { ...MOST }
  for (const { path, size } of candidates) {
    signal.throwIfAborted()
    if (!left.files--)
      return msg`已达到 1000 个文件的检查上限，已停止。以下为部分结果，可缩小查找文本后重试。`
    if (size > MOST.fileSize) {
      onTooLarge()
      continue
    }
    const text = await files
      .readText(path, undefined, signal)
      .catch(error => signal.aborted || onFailed(path, error))
    signal.throwIfAborted()
    if (typeof text !== 'string') continue
    if ((left.text -= text.length) < 0)
      return msg`已达到 20 MiB 文本的搜索上限，已停止。以下为部分结果，可缩小查找文本后重试。`
    const found = findLiteralMatches(text, query, caseSensitive, left.matches)
    left.matches -= found.matches.length
    if (!found.count) {
      onRead()
      continue
    }
    const addresses = isMarkdownFile(path) ? await findFileAddresses(text, path, isThere) : []
    signal.throwIfAborted()
    const replaceable = [...spansBeside(literalSpans(text, query, caseSensitive), addresses)].length
    onRead({ path, text, ...found, addresses, replaceable })
  }
}
