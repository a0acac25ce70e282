/*
 * Offers listing, reading, writing and rearranging of project files through a single tool whose
 * action argument picks the work. execute answers list directly; for other actions it checks the
 * name and the path, then hands the resolved path and the raw arguments to an entry of the actions
 * table. Listing and text go through the shared core, binary data and structural changes through
 * the files service. Changes to existing entries first look up the current revisions and send them
 * along.
 */
import type { ExecutableAgentTool } from '#contracts/agent/tool-definition'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { isWithin } from '#contracts/workspace/workspace-path'
import { FOLDER_MIME } from '#contracts/workspace/workspace-tree'
import type { ToolServices } from '#runtime/services'
import { cleanMime } from '#workspace-core/changes/write-files'
import { assertToolMayRead } from '#workspace-core/tools/tool-workspace-files'
import { createWorkspaceFilesCore } from '#workspace-core/tools/workspace-files-core'
import { readWorkspaceRange } from '#workspace-core/workspace-read'
import { missingPath } from './tool-values.ts'
import { WORKSPACE_FILES_TOOL } from './tool-texts.ts'

/**
 * Counts decoded bytes, 20,971,520 in all. As base64, a file of that size takes 27,962,028
 * characters.
 */
const MOST_BINARY_BYTES = 20 * 1024 * 1024

/** The current project's files, behind their guard, as one tool. */
export function createWorkspaceFilesTool({ toolFiles }: ToolServices): ExecutableAgentTool {
  const { files } = toolFiles
  const core = createWorkspaceFilesCore({ workspaceFiles: files })
  // Looks for the exact path in a full listing and gives undefined when there is no such entry.
  const entryAt = async (path: string) => (await files.list()).find(entry => entry.path === path)

  async function assertFree(path: string) {
    if (await entryAt(path)) throw failure('目标已存在', 409)
  }

  async function list({ path = '', limit = 50, offset }: JsonRecord) {
    // Empty and "." steps vanish, so "./assets//img/" becomes "assets/img", and an omitted path
    // becomes the root.
    const steps = String(path).trim().split('/')
    const folder = steps.filter(step => step && step !== '.').join('/')
    // The closing slash keeps "assets/img" from also matching "assets/img2". For the root the
    // prefix stays empty.
    const { entries, ...page } = await core.list({
      pathPrefix: folder && `${files.path(folder)}/`,
      limit,
      offset,
    })
    // Empty names, tags and nameRevision become undefined to keep entries short. A file's
    // tagRevision is passed as it is, because assetMetadata accepts it back for setTags.
    const described = (entries as Awaited<ReturnType<typeof files.list>>).map(entry => ({
      path: entry.path,
      type: entry.mime === FOLDER_MIME ? 'directory' : 'file',
      size: entry.size,
      revision: entry.revision,
      displayName: entry.displayName || undefined,
      originalName: entry.originalName || undefined,
      tags: entry.tags.length ? entry.tags : undefined,
      nameRevision: entry.nameRevision || undefined,
      tagRevision: entry.mime === FOLDER_MIME ? undefined : entry.tagRevision,
    }))
    return { ...page, entries: described }
  }

  // A folder is handled together with what lies under it: the paths and revisions of all entries
  // within path are sent along. revision is null when the listing has no entry for path itself.
  async function mutate(operation: 'copy' | 'rename' | 'remove', path: string, target?: string) {
    const sourceEntries = (await files.list())
      .filter(entry => isWithin(entry.path, path))
      .map(({ path, revision }) => ({ path, revision }))
    const revision = sourceEntries.find(entry => entry.path === path)?.revision ?? null
    await files.mutate({ operation, path, target, revision, sourceEntries })
    return operation === 'remove' ? { path, removed: true } : { path, target }
  }

  // The keys must match the action names in the tool's schema. Text actions pass the raw arguments
  // on to the core, while the others work with the resolved path.
  const actions: Record<string, (path: string, args: JsonRecord) => Promise<unknown>> = {
    async readText(_, args) {
      const page = await core.read(args)
      if (page.encoding !== 'utf8') throw failure('这个文件需要二进制读取，请使用 readBinary')
      return page
    },

    async writeText(path, args) {
      // without it, a slip would empty the file
      if (typeof args.content !== 'string') throw failure('写入文本需要 content 内容')
      if (args.exclusive === true) await assertFree(path)
      return core.write(args)
    },

    async readBinary(path) {
      const file = await files.locate(path)
      // Tested on the located file before reading, so an oversized one isn't loaded.
      if (file.size > MOST_BINARY_BYTES) throw failure('文件超过 20MB，无法通过 MCP 传输', 413)
      const { bytes } = await readWorkspaceRange(file, { limit: MOST_BINARY_BYTES })
      return {
        path,
        mime: file.mime,
        size: bytes.length,
        revision: file.revision,
        base64: bytes.toString('base64'),
      }
    },

    async writeBinary(path, args) {
      const bytes = decodeBase64(String(args.base64 ?? ''))
      if (bytes.length > MOST_BINARY_BYTES) throw failure('文件不能超过 20MB', 413)
      // Only an explicit false looks up the existing revision, which permits replacing. Otherwise
      // null is sent, as for a path that holds nothing yet.
      const replaced = args.exclusive === false ? await entryAt(path) : undefined
      const { revision } = await files.writeBytes({
        path,
        mime: cleanMime(args.mime),
        bytes,
        revision: replaced?.revision ?? null,
      })
      return { path, bytes: bytes.length, revision }
    },

    async mkdir(path) {
      await assertFree(path)
      // A folder is stored as an entry of its own, with no bytes and the folder type, which is how
      // list recognises it.
      await files.upsert(path, FOLDER_MIME, Buffer.alloc(0))
      return { path, created: true }
    },

    async copy(path, { target }) {
      // The entry is needed before the canvas test, which takes the entry and not the path.
      // Folders and missing paths are refused first.
      const entry = await entryAt(path)
      if (!entry || entry.mime === FOLDER_MIME)
        throw failure('copy 只支持单个文件；画布请使用 duplicateCanvas')
      if (await toolFiles.isCanvasFile(entry)) throw failure('画布副本必须独立，请使用 duplicateCanvas', 409)
      return mutate('copy', path, String(target ?? ''))
    },
    rename: (path, { target }) => mutate('rename', path, String(target ?? '')),
    remove: path => mutate('remove', path),
  }

  return {
    ...WORKSPACE_FILES_TOOL,
    async execute(args) {
      if (args.action === 'list') return list(args)
      // hasOwn matters: a plain lookup would also find inherited names such as "toString".
      if (!Object.hasOwn(actions, String(args.action)))
        throw failure(
          '不支持的文件操作；可用动作：list、readText、writeText、readBinary、writeBinary、mkdir、copy、rename、remove',
        )
      // list has already returned by now, since it alone may go without a path.
      if (!String(args.path ?? '').trim()) throw missingPath()
      // Applies to the writing actions as well, and sees the path as the agent sent it, before
      // files.path resolves it.
      assertToolMayRead(args.path)
      return actions[String(args.action)]!(files.path(args.path), args)
    },
  }
}

/**
 * Buffer.from skips characters that aren't base64 instead of throwing, so the result is encoded
 * again and compared. "QQ==" comes back the same and passes; "QQ" comes back as "QQ==" and is
 * refused. Empty text is refused too.
 */
function decodeBase64(text: string) {
  const bytes = Buffer.from(text, 'base64')
  if (text && bytes.toString('base64') === text) return bytes
  // Chooses the message only. "QR==" has the right form but re-encodes as "QQ==", so it gets the
  // first text; wrong length or foreign characters get the second.
  const isWellFormed = text && text.length % 4 === 0 && !/[^A-Za-z\d+/]/.test(text.replace(/==?$/, ''))
  throw failure(isWellFormed ? 'base64 内容不完整或格式无效' : '二进制内容须为完整的标准 base64')
}
