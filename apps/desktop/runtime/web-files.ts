import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { extname, join, resolve, sep } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { failure } from '#contracts/errors'
import { createDesktopEntryHtml } from './entry-page.ts'

const types: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.txt': 'text/plain; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.avif': 'image/avif',
  '.gif': 'image/gif',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
  '.mp3': 'audio/mpeg',
  '.mp4': 'video/mp4',
  '.glb': 'model/gltf-binary',
}

/** Node's own 64 KiB take twice the time for a large script. */
const PIECE = 512 * 1024

/**
 * Serves the built page. Files below `assets` carry a digest in their names, so browsers keep them for ever. They
 * go out plain: on one machine, unpacking takes longer than the bytes saved (3.8 MB: 21 ms plain, 32 ms packed).
 */
export function createWebFiles(webRoot: string) {
  const root = resolve(webRoot)
  const entryHtml = createDesktopEntryHtml(root)

  return async (request: IncomingMessage, response: ServerResponse, pathname: string) => {
    const reads = request.method === 'GET' || request.method === 'HEAD'
    const file = join(root, decode(pathname === '/' ? '/index.html' : pathname))
    const status = reads && file.startsWith(root + sep) ? await stat(file).catch(() => undefined) : undefined
    if (!status?.isFile()) throw failure('文件不存在', 404)

    const entry = await entryHtml(file)
    const etag = `"${status.size.toString(36)}-${status.mtimeMs.toString(36)}"`
    const headers = {
      'content-type': types[extname(file).toLowerCase()] ?? 'application/octet-stream',
      'x-content-type-options': 'nosniff',
      'cache-control': pathname.startsWith('/assets/') ? 'public, max-age=31536000, immutable' : 'no-cache',
      etag,
      ...(entry && { 'content-security-policy': entry.policy }),
    }
    if (request.headers['if-none-match'] === etag) return void response.writeHead(304, headers).end()
    response.writeHead(200, { ...headers, 'content-length': entry?.body.length ?? status.size })
    if (request.method === 'HEAD') response.end()
    else if (entry) response.end(entry.body)
    else await pipeline(createReadStream(file, { highWaterMark: PIECE }), response)
  }
}

function decode(pathname: string) {
  try {
    return decodeURIComponent(pathname)
  } catch {
    return '' // no file has this name
  }
}
