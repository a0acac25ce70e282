/*
 * Gives agents paged access to a project's files. Listings are cut by an entry offset and reads by
 * a byte offset; both answer with a nextOffset to pass in for the following page, null once
 * nothing is left. Text pages go through decodePage, which may return fewer bytes than were read,
 * so a reader has to continue from nextOffset rather than add up its own limits.
 */
import { decodeText } from '#contracts/decode-text'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { cleanMime } from '#workspace-core/changes/write-files'
import type { WorkspaceFiles } from '#workspace-core/file-types'
import { readWorkspaceRange } from '#workspace-core/workspace-read'
import { assertToolMayRead, toolWorkspaceFiles } from './tool-workspace-files.ts'

const MOST_BYTES = 200_000

/** Listing, reading and writing as the file tools of all agents do it, in portions that fit a model's context. */
export function createWorkspaceFilesCore({ workspaceFiles }: { workspaceFiles: WorkspaceFiles }) {
  const { files } = toolWorkspaceFiles(workspaceFiles)

  return {
    async list(args: JsonRecord = {}) {
      const prefix = String(args.pathPrefix || args.path || '')
      const offset = (args.offset ?? 0) as number
      if (!Number.isSafeInteger(offset) || offset < 0) throw failure('列表偏移必须是非负整数')
      const matches = (await files.list())
        .filter(entry => entry.path.startsWith(prefix))
        .sort((one, other) => (one.path < other.path ? -1 : 1))
      // A limit of 0 or of no number becomes 200, -5 becomes 1 and 9999 becomes 500.
      const entries = matches.slice(offset, offset + bounded(args.limit, 200, 1, 500))
      const hasMore = offset + entries.length < matches.length
      const nextOffset = hasMore ? offset + entries.length : null
      return { entries, offset, total: matches.length, hasMore, nextOffset }
    },

    async read(args: JsonRecord = {}) {
      const file = await files.locate(args.path as string)
      const offset = (args.offset ?? 0) as number
      const maxBytes = bounded(args.maxBytes, 100_000, 1000, MOST_BYTES)
      const isText = /^text\/|json|xml|javascript|markdown/.test(file.mime)
      // base64 makes four characters of three bytes
      const limit = isText ? maxBytes : Math.floor(maxBytes * 0.75)
      const { bytes, size } = await readWorkspaceRange(file, { offset, limit })
      const { text, length } = isText ? decodePage(bytes, offset, size) : { length: bytes.length }
      const truncated = offset + length < size
      return {
        path: file.path,
        mime: file.mime,
        ...(isText ? { encoding: 'utf8', text } : { encoding: 'base64', base64: bytes.toString('base64') }),
        offset,
        bytes: length,
        size,
        truncated,
        nextOffset: truncated ? offset + length : null,
      }
    },

    async write(args: JsonRecord = {}) {
      assertToolMayRead(args.path)
      const path = files.path(args.path)
      const bytes = Buffer.from(String(args.content ?? ''))
      // Counted in UTF-8 bytes, not characters: 70,000 characters of three bytes each make 210,000
      // and are refused.
      if (bytes.length > MOST_BYTES) throw failure('文件内容不能超过 200KB', 413)
      const revision = await files.upsert(path, cleanMime(args.mime, 'text/plain'), bytes)
      return { path, revision, bytes: bytes.length }
    },
  }
}

function bounded(value: unknown, usual: number, least: number, most: number) {
  return Math.floor(Math.min(most, Math.max(least, Number(value) || usual)))
}

/** A character that the page's end cuts is left to the next page. Other encodings are read where one page holds all. */
function decodePage(bytes: Buffer, offset: number, size: number): { text?: string; length: number } {
  // A byte of the form 10xxxxxx continues a character, so the offset points inside one. At offset
  // 0 this is left to the decoder, since the file may be in another encoding.
  if (offset && bytes.length && bytes[0]! >> 6 === 0b10) throw failure('文本读取偏移必须位于 UTF-8 字符边界')
  const isLast = offset + bytes.length === size
  try {
    // ignoreBOM keeps a byte order mark in the text, so that its three bytes count in the length
    // below.
    const decoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true })
    const text = decoder.decode(bytes, { stream: !isLast })
    // If 1000 bytes end with two of a character's three, the decoder holds these back, the length
    // is 998, and the next page starts at that character.
    return { text, length: Buffer.byteLength(text) }
  } catch {
    if (!offset && isLast) return { text: decodeText(bytes), length: bytes.length }
    throw failure('文件不是有效 UTF-8 文本，请使用二进制读取')
  }
}
