/*
 * Keeps reference material on disk under the hash of its content, with its type in a table, and
 * answers the requests that upload, confirm and fetch it. Uploads and inline data both go through
 * `keep`, which writes a partial file, compares its hash with the name, moves it into place and
 * only then records it. Lookups go by that record, so half-received material is never found.
 */
import { createHash, randomUUID } from 'node:crypto'
import { createWriteStream, mkdirSync } from 'node:fs'
import { rename, rm, writeFile } from 'node:fs/promises'
import type { IncomingMessage } from 'node:http'
import { join } from 'node:path'
import { Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { failure } from '#contracts/errors'
import { sendFile } from '#tools/local-cloud/frame/files'
import type { Route } from '#tools/local-cloud/frame/route'
import { digest, type State } from '#tools/local-cloud/frame/state'

export type References = ReturnType<typeof createReferences>

export type Reference = { file: string; mime: string }

/**
 * Applies to streamed uploads, where `receive` counts the bytes as they pass.
 */
const maxBytes = 200 * 1024 * 1024
/**
 * The 64 hex digits are the SHA-256 that `keep` compares with the content. The pattern covers the
 * whole name and allows no slash, so a matching name stays inside the folder.
 */
const namePattern = /^([0-9a-f]{64})\.(png|jpg|webp|mp4|mov|webm|bin)$/

/** Material that users sent along, kept once for each content and named after it. */
export function createReferences(state: State) {
  const folder = join(state.directory, 'references')
  mkdirSync(folder, { recursive: true })
  state.layOut('CREATE TABLE IF NOT EXISTS transfers (name TEXT PRIMARY KEY, mime TEXT NOT NULL)')

  function find(name: string): Reference | null {
    const row = state.sql.get`SELECT mime FROM transfers WHERE name = ${name}` as { mime: string } | undefined
    return row ? { file: join(folder, name), mime: row.mime } : null
  }

  async function keep(name: string, mime: string, source: IncomingMessage | Buffer) {
    // A name that doesn't match leaves this undefined, which no hash equals, so the material is
    // refused.
    const expected = namePattern.exec(name)?.[1]
    // A random name keeps two simultaneous uploads of the same content from writing into one file.
    const partial = join(folder, `${randomUUID()}.partial`)
    try {
      const hash = Buffer.isBuffer(source) ? await store(source, partial) : await receive(source, partial)
      if (hash !== expected) throw failure('参考素材校验未通过，请重新上传', 422)
      await rename(partial, join(folder, name))
    } finally {
      // After a successful rename there is nothing left to remove, and `force` lets that pass.
      await rm(partial, { force: true })
    }
    state.sql
      .run`INSERT INTO transfers VALUES (${name}, ${mime}) ON CONFLICT DO UPDATE SET mime = excluded.mime`
  }

  return {
    find,
    keep,
    /** The material behind a path or an address that this service once gave out, or null for any other. */
    resolve(place: string) {
      // A path gives the name after its prefix, an address gives its `t` parameter. Text that is
      // neither parses to null and ends as null.
      const name = place.startsWith('desktop-transfers/')
        ? place.slice('desktop-transfers/'.length)
        : URL.parse(place)?.searchParams.get('t')
      return name ? find(name) : null
    },
    /** Keeps what came inside a request as a `data:` address. */
    async keepInline(address: string) {
      const [, mime, data] = /^data:([\w/+.-]+);base64,([A-Za-z0-9+/=]+)$/.exec(address) ?? []
      if (!mime || !data) throw failure('参考素材无法读取，请重新选择', 422)
      const bytes = Buffer.from(data, 'base64')
      // The ending is `.bin` for every type, as the real type is in the table.
      const name = `${digest(bytes)}.bin`
      // Content that is already there isn't written again and keeps the type it was first recorded
      // with.
      if (!find(name)) await keep(name, mime, bytes)
      return find(name)!
    },
  }
}

export function referenceRoutes(references: References): Route[] {
  const receipt = (name: string, url: URL) => ({
    path: `desktop-transfers/${name}`,
    revision: name.slice(0, 16),
    // the same for the same content: these addresses are part of what identifies a video request
    url: `${url.origin}/api/imagine/reference?t=${name}`,
  })

  return [
    {
      at: 'POST /api/imagine/desktop/references/:name',
      answer({ params, url }) {
        const name = params.name!
        // Lets a client ask whether a content is already here, and skip the upload if it is.
        if (!references.find(name)) throw failure('参考素材尚未上传', 404)
        return receipt(name, url)
      },
    },
    {
      at: 'PUT /api/imagine/desktop/references/:name',
      async answer({ request, params, url }) {
        const name = params.name!
        if (!namePattern.test(name)) throw failure('参考素材名称无效', 400)
        // A missing header becomes a type that the next check refuses.
        const mime = request.headers['content-type'] ?? 'application/octet-stream'
        if (!/^(image|video|audio)\//.test(mime)) throw failure('参考素材必须是图片、视频或音频文件', 422)
        await references.keep(name, mime, request)
        return receipt(name, url)
      },
    },
    {
      at: 'GET /api/imagine/reference',
      open: true, // whoever knows the hash of a content has seen it
      async answer({ request, response, url }) {
        const reference = references.find(url.searchParams.get('t') ?? '')
        if (!reference) throw failure('参考素材尚未上传', 404)
        await sendFile(request, response, reference)
      },
    },
  ]
}

async function store(bytes: Buffer, file: string) {
  await writeFile(file, bytes)
  return digest(bytes)
}

/**
 * Hashes and counts while the data flows to disk, so a large upload is never held in memory as a
 * whole.
 */
async function receive(source: IncomingMessage, file: string) {
  const hash = createHash('sha256')
  let size = 0
  const measure = new Transform({
    transform(chunk: Buffer, _encoding, next) {
      size += chunk.length
      hash.update(chunk)
      // Passing an error breaks off the pipeline at the first chunk beyond the limit, and `keep`
      // then removes the partial file. Exactly 200 MB still passes.
      next(size > maxBytes ? failure('参考素材不能超过 200MB', 413) : null, chunk)
    },
  })
  // The digest may only be taken after this, when every chunk has gone through.
  await pipeline(source, measure, createWriteStream(file))
  return hash.digest('hex')
}
