/*
 * A library video is fetched from the first source that delivers it, staged in a temporary file,
 * probed, and stored in the project under its SHA-256. The sources are validated before anything
 * is fetched. One check, for cancellation and a changed account or project, is repeated after the
 * slow steps and handed to the final write, so that a late result doesn't land in the wrong place.
 */
import { createReadStream } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ArchiveVideo } from '#cloud-client/archive-video'
import type { CloudGateway } from '#cloud-client/cloud-gateway'
import { failure, onStatus } from '#contracts/errors'
import { probeImportedVideo } from '#media-core/imported-video'
import { bodyStream, discardBody } from '#runtime-core/http/response-body'
import { withStreamedMedia, type StagedFile } from '#workspace-core/contents/streamed-media'
import { WORKSPACE_FILE_MAX_BYTES, type WorkspaceFiles } from '#workspace-core/file-types'

export type VideoImport = {
  /** Addresses of one and the same video, as the page sent them. */
  sources: unknown
  project: string
  files: Pick<WorkspaceFiles, 'locate' | 'writeStream'>
  cloud: Pick<CloudGateway, 'publicFile'> & { archiveVideo: ArchiveVideo }
  ensureTools: () => Promise<unknown>
  signal: AbortSignal
  /** Fails when the account or the project is another by now. */
  assertCurrent: () => void
}

const ARCHIVE_VIDEO = /^\/api\/library\/videos\/(\d{10,24})\/(\d{1,2})$/
const SHOWCASE_VIDEO = /^\/showcase\/[\w./-]+\.(mp4|mov|webm)$/i

/** Stores a video of the library in a project, named by its content: taken twice, it is one file. */
export async function importLibraryVideo(work: VideoImport) {
  const { signal } = work
  const check = () => {
    signal.throwIfAborted()
    work.assertCurrent()
  }
  const stream = bodyStream(await firstReadable(work, readSources(work.sources), check))
  const place = { path: join(tmpdir(), 'quor-library-video'), signal, maxBytes: WORKSPACE_FILE_MAX_BYTES }
  return withStreamedMedia(stream, place, file => storeVideo(work, file, check))
}

async function storeVideo(work: VideoImport, file: StagedFile, check: () => void) {
  const { project, files, signal } = work
  check()
  await work.ensureTools()
  check()
  const { extension, ...video } = await probeImportedVideo(file.path, signal)
  check()

  const path = `assets/library-${file.sha256}.${extension}`
  const mime = video.mimeType
  async function verify() {
    const stored = await files.locate(path, project)
    // The name alone proves nothing: the stored bytes, size and type must match too.
    if (stored.blob !== file.sha256 || stored.size !== file.size || stored.mime !== mime)
      throw failure('文件已更新，请重新打开后再保存。', 409)
  }
  const write = () =>
    files.writeStream({
      ...{ path, project, mime, signal },
      stream: createReadStream(file.path),
      revision: null,
      sourceKind: 'import',
      beforeCommit: check,
    })
  // A file already there is reused, and 404 leads to a write. If that meets a 409, another import
  // may have stored the same video meanwhile, so the file is verified once more.
  await verify().catch(onStatus(404, () => write().catch(onStatus(409, verify))))
  check()
  return { path, ...video }
}

function readSources(sources: unknown) {
  if (!Array.isArray(sources) || sources.length < 1 || sources.length > 4) throw failure('视频读取失败')
  // Duplicates go after the count, so five equal addresses are still refused.
  return [...new Set(sources)].map(source => {
    // One leading slash and no backslash, which URL parsers read as a slash: either could
    // otherwise name another host.
    const own = typeof source === 'string' && /^\/(?!\/)[^\\]*$/.test(source)
    const url = own ? URL.parse(source, 'https://library.invalid') : null
    const known = url && [ARCHIVE_VIDEO, SHOWCASE_VIDEO].some(form => form.test(url.pathname))
    if (!known || url.host !== 'library.invalid') throw failure('视频读取失败')
    return url
  })
}

async function firstReadable({ cloud, signal }: VideoImport, sources: URL[], check: () => void) {
  for (const { pathname, search } of sources) {
    check()
    // '/api/library/videos/1234567890/2' gives that id and index 2; a showcase path matches
    // nothing and leaves both undefined.
    const [, id, index] = ARCHIVE_VIDEO.exec(pathname) ?? []
    const asked = id
      ? cloud.archiveVideo(id, Number(index), { signal })
      : cloud.publicFile(pathname + search, { signal })
    const reply = await asked.catch(() => undefined) // the next source may have it
    // A 206 holds only part of the video, which would be stored as if it were whole.
    if (reply?.ok && reply.status !== 206 && reply.body) return reply
    if (reply) await discardBody(reply)
  }
  // The loop swallows an abort like any other failure; here it surfaces instead of the 502.
  check()
  throw failure('视频读取失败', 502)
}
