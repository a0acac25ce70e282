import type { IncomingMessage } from 'node:http'
import type { DesktopListSnapshot } from '#adapters/workspace/workspace-files'
import { filesApi, type WorkspaceMutation } from '#contracts/api/files'
import { failure, statusOf } from '#contracts/errors'
import { knownMimeType } from '#contracts/media/file-extensions'
import { WORKSPACE_FILE_ROUTE } from '#contracts/workspace/workspace-reference'
import type { MediaCopy, MediaFile, MediaRequest, SilenceAnalysis } from '#media-core/media-files'
import { incomingRequestSignal } from '#runtime-core/http/http-incoming-requests'
import { withRequestSignal } from '#runtime-core/http/request-signal'
import type { Area } from '#runtime-core/http/routes'
import { serveFileContent } from '#runtime-core/http/serve-file'
import { passedOn } from '#runtime/api-routes'
import { type RouteCall, routeTable } from '#runtime/route-table'
import type { RuntimeServices } from '#runtime/services'
import { WORKSPACE_FILE_MAX_BYTES } from '#workspace-core/file-types'

/** Plug-ins may read in the list what this server can do. */
const CAPABILITIES = {
  copyFiles: true,
  markdownFileLinks: true,
  treeSourceEntries: true,
  guardedCanvasRemove: true,
  copyFilesBatch: true,
  nonRecursiveRemove: true,
  copyCanvasSnapshots: true,
}

/** A canvas comes with the one it was made from, and a file's bytes in Base64. */
const MUTATION_BYTES = 2 * WORKSPACE_FILE_MAX_BYTES

const UNTYPED = 'application/octet-stream'

type Derived = MediaCopy | SilenceAnalysis | { peaks: number[] }
type Derive = (file: MediaFile, request: MediaRequest, query: URLSearchParams) => Promise<Derived | undefined>

/** The files of the request's project: listed, read, written and changed. */
export function createFilesArea({ files, media }: RuntimeServices): Area {
  /** What a query key asks for in place of the file: a copy to serve, or a record. */
  const derived: Record<string, Derive> = {
    preview: (file, request, query) =>
      media.preview(file, { ...request, size: query.get('previewSize') === '320' ? 320 : 1024 }),
    playback: (file, request, query) =>
      media.playback(file, {
        ...request,
        quality: query.get('playbackQuality') === 'source' ? 'source' : 'standard',
      }),
    waveform: (file, request) => media.waveform(file, request),
    silence: async (file, request, query) => ({
      ...(await media.silence(file, { ...request, options: silenceOptionsOf(query) })),
      revision: file.revision,
    }),
  }

  const lists = new WeakMap<DesktopListSnapshot, Buffer>()
  async function list({ request, response }: RouteCall) {
    const snapshot = await files.listSnapshot()
    let bytes = lists.get(snapshot)
    if (!bytes) {
      const { entries, filesRevision } = snapshot
      bytes = Buffer.from(JSON.stringify({ entries, filesRevision, capabilities: CAPABILITIES }))
      lists.set(snapshot, bytes)
    }
    const file = { bytes, mime: 'application/json; charset=utf-8' }
    await serveFileContent(request, response, file, { headers: { 'cache-control': 'no-store' } })
  }

  /** A writer may replace a file between our finding and opening it; the next look finds the new one. */
  async function read(call: RouteCall) {
    const path = call.url.searchParams.get('path')
    if (path === null) return list(call)
    for (let attempt = 1; ; attempt++) {
      try {
        return await readOnce(call, path)
      } catch (error) {
        if (statusOf(error) !== 404 || attempt === 3) throw error
      }
    }
  }

  async function readOnce(call: RouteCall, path: string) {
    const { request, response, url } = call
    const file = typed(await files.locate(path))
    const wanted = Object.keys(derived).find(key => url.searchParams.get(key) === '1')
    const made = wanted && (await derive(call, file, derived[wanted]!))
    if (made && !('diskPath' in made)) return made
    const served = { ...file, ...made }
    const found = await serveFileContent(request, response, served, {
      etag: `"${served.revision}"`,
      headers: { 'x-workspace-revision': file.revision, 'cache-control': 'no-cache' },
    })
    if (!found) throw failure('文件不存在', 404)
  }

  function derive(
    { request, response, url }: RouteCall,
    file: MediaFile & { project: string },
    make: Derive,
  ) {
    const check = async () => {
      const { revision } = await files.stat(file.path, file.project)
      if (revision !== file.revision) throw failure('文件已更新，请刷新后重试', 409)
    }
    return withRequestSignal(request, response, incomingRequestSignal(request), signal =>
      make(file, { signal, check }, url.searchParams),
    )
  }

  return {
    handle: routeTable({
      ...passedOn(filesApi, {
        list: read,
        change: async ({ request, helpers }) =>
          files.mutate((await helpers.readJson(request, MUTATION_BYTES)) as WorkspaceMutation),
      }),
      [`HEAD ${WORKSPACE_FILE_ROUTE}`]: async ({ response, url }) => {
        const path = url.searchParams.get('path') ?? ''
        const file = typed(await files.stat(path))
        response
          .writeHead(200, {
            'content-type': file.mime,
            'content-length': file.size,
            'cache-control': 'no-cache',
            'x-workspace-revision': file.revision,
            'x-quor-display-name': encodeURIComponent(file.displayName),
            'x-quor-original-name': encodeURIComponent(file.originalName),
            'x-quor-name-revision': file.nameRevision,
          })
          .end()
      },
      [`PUT ${WORKSPACE_FILE_ROUTE}`]: async ({ request, url: { searchParams: query } }) =>
        files.writeStream({
          path: query.get('path') ?? '',
          mime: request.headers['content-type'] ?? '',
          stream: request,
          signal: incomingRequestSignal(request),
          revision: query.get('exclusive') === '1' ? null : query.get('revision') || null,
          originalName: nameIn(request, 'x-quor-original-name'),
          displayName: nameIn(request, 'x-quor-display-name'),
          sourceKind: 'upload',
        }),
    }),
  }
}

/** What was stored without its type gets it from its name: no page shows a drawing that comes as plain bytes. */
const typed = <File extends { path: string; mime: string }>(file: File) =>
  file.mime === UNTYPED ? { ...file, mime: knownMimeType(file.path) ?? UNTYPED } : file

function nameIn({ headers }: IncomingMessage, header: string) {
  try {
    return decodeURIComponent(String(headers[header] ?? ''))
  } catch (cause) {
    throw failure('请求格式无效', 400, { cause })
  }
}

function silenceOptionsOf(query: URLSearchParams) {
  const given = ['thresholdDb', 'minSilence', 'padding'].filter(key => query.has(key))
  return Object.fromEntries(given.map(key => [key, Number(query.get(key))]))
}
