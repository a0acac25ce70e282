/*
 * Reads a project's files, their names and their addresses, and keeps the revisions and names
 * shared by the project's clients up to date. A request for a project file calls `startReading`
 * first and notes the revision only after the reply has proved good, so what this page changed
 * meanwhile stands. Names follow the same rule by comparing what was known before and after.
 * Addresses carry the known revision, so they change along with the file.
 */
import { assetNamesApi } from '#contracts/api/assets'
import { assetDisplayName } from '#contracts/workspace/asset-name'
import { msg } from '#contracts/i18n/message'
import { parseJson } from '#contracts/json'
import { bareType } from '#contracts/media/media-formats'
import { lastSegment } from '#contracts/workspace/workspace-path'
import { FOLDER_MIME } from '#contracts/workspace/workspace-tree'
import { validCanvas } from '#creative-core/canvas-document'
import { loadImage, previewUrl } from '#renderer/media'
import type { AcquiredUrl, FileNames, WorkspaceFileClient } from './file-client-types.ts'
import { fileAddress, type FileConnection } from './file-connection.ts'
import { workspaceFileError } from './file-error.ts'
import { isPlainWorkspacePath } from './file-references.ts'
import { readReply, revisionOf, unconfirmed } from './file-reply.ts'
import { namesIn } from './known-files.ts'
import { announceNameChange } from './name-changes.ts'

type ReadOperations = Pick<
  WorkspaceFileClient,
  | 'list'
  | 'stat'
  | 'read'
  | 'readText'
  | 'readTextSnapshot'
  | 'readBytesSnapshot'
  | 'readJson'
  | 'readSnapshot'
  | 'readImageSize'
  | 'fileName'
  | 'watchName'
  | 'renameDisplayName'
  | 'url'
  | 'watchUrl'
  | 'acquireUrl'
  | 'acquirePreviewUrl'
>

export function createReadOperations(connection: FileConnection, directory: string): ReadOperations {
  const { owner, namedProject: project, known, headers, request, ownPath } = connection

  // Other addresses, such as `data:` or `https:`, come back as they are. A file not yet seen, or
  // removed by this page, gets no `v`.
  function url(path: string) {
    const own = ownPath(path)
    if (!isPlainWorkspacePath(own)) return own
    return fileAddress({ owner, project, path: own, v: known.revisions.get(own) || undefined })
  }

  /** Reads with `read`, and remembers the revision once all is there. */
  async function readFile<Content>(
    path: string,
    read: (reply: Response) => Promise<Content>,
    signal?: AbortSignal,
    extraHeaders?: Record<string, string>,
  ) {
    // Must precede the request. If the count of changes is 4 here and a save of this file makes it
    // 5, the revision read is dropped, as 5 is above 4.
    const saw = known.startReading()
    // `readReply` throws for a failed reply. A 416 passes only when extra headers were sent, and
    // `read` must then cope with it.
    const reply = await request(url(path), { signal, headers: extraHeaders })
    // the server can't cut a range out of an empty file
    if (!reply.ok && !(reply.status === 416 && extraHeaders)) await readReply(reply)
    const revision = revisionOf(reply)
    const content = await read(reply)
    // A read aborted while its body arrived notes nothing.
    signal?.throwIfAborted()
    saw(ownPath(path), revision)
    return { content, revision }
  }

  async function read(path: string, signal?: AbortSignal) {
    signal?.throwIfAborted()
    const own = ownPath(path)
    if (isPlainWorkspacePath(own)) return (await readFile(own, reply => reply.blob(), signal)).content
    // Addresses outside the project's files have no revision to remember.
    const reply = await fetch(own, { signal })
    if (!reply.ok) throw workspaceFileError('素材读取失败', reply.status)
    // Judged by the reply, since its address is the one reached after redirects.
    if (isOwnRecord(reply)) throw workspaceFileError('素材读取失败', 403)
    return reply.blob()
  }

  return {
    // The folder is ignored: the list covers the whole project.
    async list(_folder, signal) {
      const saw = known.startReading()
      const namesBefore = known.names.copy()
      const { entries, filesRevision } = await connection.listFiles(signal)
      signal?.throwIfAborted()
      return {
        directory,
        filesRevision,
        guardedCanvasRemove: true,
        entries: entries.map(entry => {
          const { path, revision, mime } = entry
          saw(path, revision)
          // a rename may have landed while the list was on its way
          if (known.names.get(path) === namesBefore.get(path)) known.names.set(path, namesIn(entry))
          // Known names come last, so a rename that landed meanwhile wins over the entry's older
          // names.
          const named = { ...entry, ...known.names.get(path) }
          return mime === FOLDER_MIME
            ? { ...named, name: lastSegment(path), type: 'directory' }
            : { ...named, name: assetDisplayName(named), type: 'file' }
        }),
      }
    },

    async stat(path, signal) {
      const saw = known.startReading()
      const namesBefore = known.names.get(path)
      const reply = await request(fileAddress({ path, project }), { method: 'HEAD', signal })
      // A reply to HEAD has no body, so there is no server text to show.
      if (!reply.ok) throw workspaceFileError(msg`素材不可读取：${path}`, reply.status)
      const revision = revisionOf(reply)
      const length = reply.headers.get('content-length') ?? ''
      // `Number('')` is 0, so without this test an absent length would pass for an empty file.
      if (!/^\d+$/.test(length)) throw unconfirmed()
      signal?.throwIfAborted()
      saw(path, revision)
      // Compares objects, not their contents: names stored since the request began count as newer,
      // even if they are equal.
      if (known.names.get(path) === namesBefore) known.names.set(path, namesOfReply(reply))
      const mime = bareType(reply.headers.get('content-type') ?? '')
      return { path, revision, size: Number(length), mime, ...known.names.get(path) }
    },

    read,

    async readText(path, byteLimit, signal) {
      if (byteLimit === undefined) return (await read(path, signal)).text()
      // The slice holds the limit even if the server ignores the range and sends the whole file. A
      // character cut in two at the end decodes to a replacement character.
      const start = async (reply: Response) =>
        reply.status === 416 ? '' : new TextDecoder().decode((await reply.arrayBuffer()).slice(0, byteLimit))
      // Both ends of a range are included, so a limit of 1024 asks for bytes 0 to 1023.
      return (await readFile(path, start, signal, { range: `bytes=0-${byteLimit - 1}` })).content
    },

    // Text and revision stem from the same reply, so the revision can be presented when this text
    // is changed and saved.
    async readTextSnapshot(path, signal) {
      const { content, revision } = await readFile(path, reply => reply.text(), signal)
      return { text: content, revision }
    },

    async readBytesSnapshot(path, signal) {
      const { content, revision } = await readFile(path, reply => reply.arrayBuffer(), signal)
      return { bytes: content, revision }
    },

    // Goes through `read`, so it takes other addresses too. Text that isn't JSON rejects with the
    // parser's error.
    async readJson(path, signal) {
      return JSON.parse(await (await read(path, signal)).text())
    },

    async readSnapshot(path, knownRevision, signal) {
      const saw = known.startReading()
      // The server compares entity tags, which are written in quotes.
      const condition = knownRevision ? { 'if-none-match': `"${knownRevision}"` } : undefined
      const reply = await request(fileAddress({ path, project }), { signal, headers: condition })
      // Null tells the caller that the copy it holds is still current.
      if (reply.status === 304 && knownRevision) return null
      if (!reply.ok) await readReply(reply)
      const revision = revisionOf(reply)
      const canvas = parseJson(await reply.text())
      // Checked before the revision is noted, so an invalid canvas leaves the known revision
      // alone.
      if (!validCanvas(canvas)) throw workspaceFileError('画布文件格式无效', 502)
      saw(path, revision)
      return { canvas, revision }
    },

    async readImageSize(path, signal) {
      signal?.throwIfAborted()
      headers()
      const address = url(path)
      // An abort keeps its own reason; any other failure to load becomes a 422.
      const loaded = await loadImage(address, signal).catch(() => {
        signal?.throwIfAborted()
        throw workspaceFileError('无法读取原图片尺寸', 422)
      })
      try {
        headers()
        // The address holds the known revision. If it differs by now, the size belongs to an older
        // picture.
        if (url(path) !== address) throw workspaceFileError('原图片已更新，请重新操作', 409)
        return { width: loaded.image.naturalWidth, height: loaded.image.naturalHeight }
      } finally {
        loaded.release()
      }
    },

    // Until names are known, the name is made from the path and type alone.
    fileName(path, mime = '') {
      const own = ownPath(path)
      return assetDisplayName({ path: own, mime, ...known.names.get(own) })
    },
    watchName: (path, changed) => known.names.watch(ownPath(path), changed),

    async renameDisplayName(path, displayName, { revision, nameRevision }, signal) {
      const change = { path, displayName, revision, nameRevision }
      const renamed = await connection.change(assetNamesApi.rename, change, signal)
      signal?.throwIfAborted()
      headers()
      // Noted before it is announced, so that whoever hears of the change finds the new name here.
      known.names.set(path, namesIn(renamed))
      announceNameChange({ directory, path })
      return renamed
    },

    url,
    watchUrl: (path, changed) => known.revisions.watch(ownPath(path), changed),
    // The async wrapper turns an error from `url` into a rejection of the promised address.
    acquireUrl: path => acquired(async () => url(path)),
    acquirePreviewUrl: (path, _mime, size) => acquired(async () => previewUrl(url(path), size)),
  }
}

/** An agent can give a node any address: what our server tells the page, its keys among it, is no material. */
const isOwnRecord = ({ url, headers }: Response) =>
  url.startsWith(`${location.origin}/`) && !/^(image|video|audio)\//.test(headers.get('content-type') ?? '')

/**
 * Names travel percent-encoded, as headers can't hold arbitrary Unicode. An absent header gives an
 * empty name.
 */
function namesOfReply({ headers }: Response): FileNames {
  const decoded = (name: string) => decodeURIComponent(headers.get(name) ?? '')
  return {
    displayName: decoded('x-quor-display-name'),
    originalName: decoded('x-quor-original-name'),
    nameRevision: headers.get('x-quor-name-revision') ?? '',
  }
}

/** Addresses cost nothing here; clients that make them for the moment free them on release. */
const acquired = (url: () => Promise<string>): AcquiredUrl => ({ url: url(), release() {} })
