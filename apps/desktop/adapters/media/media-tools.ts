/*
 * Fetches a platform's listed media tools as gzip files, unpacks them and keeps those whose size
 * and SHA-256 match the list. Callers of ensure() share one install run, which takes the entries
 * in order, skips files that already match and downloads the rest. That run reports its state and
 * byte count through one object, of which view() hands out copies. stop() aborts a signal that
 * isn't renewed, so an instance can't download after it.
 */
import { createHash } from 'node:crypto'
import { createWriteStream, readFileSync } from 'node:fs'
import { chmod, mkdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { createGunzip } from 'node:zlib'
import { failure, messageOf } from '#contracts/errors'
import { FFMPEG_RELEASE } from '#runtime-core/environment'
import { fileDigest } from '#runtime-core/file-digest'
import { bodyStream } from '#runtime-core/http/response-body'
import { statusOf } from '#workspace-core/media-root'

/** `size` and `sha256` are those of the installed file; the download is its gzip. */
export type MediaToolEntry = { name: string; url: string; size: number; sha256: string }
export type MediaToolList = { origin: string; platforms: Record<string, MediaToolEntry[]> }

export type MediaToolsOptions = {
  /** The cache folder of the data directory. */
  directory: string
  platform?: string
  arch?: string
  list?: MediaToolList
}

const shippedList: MediaToolList = JSON.parse(
  readFileSync(new URL('./media-tools.json', import.meta.url), 'utf8'),
)

const DOWNLOAD_TIME = 300_000

/** Installs ffmpeg and ffprobe when they are first needed: nothing runs whose content isn't the listed one. */
export class MediaTools {
  readonly #origin: string
  readonly #entries: MediaToolEntry[]
  readonly #folder: string
  readonly #lifetime = new AbortController()
  #installing?: Promise<void>
  #view = { state: 'available', received: 0, error: '' }

  constructor({
    directory,
    platform = process.platform,
    arch = process.arch,
    list = shippedList,
  }: MediaToolsOptions) {
    const key = `${platform}-${arch}`
    const entries = list.platforms[key]
    if (!entries) throw failure('当前系统尚无媒体工具包')
    this.#origin = list.origin
    this.#entries = entries
    // The release is part of the path, so a different FFMPEG_RELEASE gets a folder of its own
    // instead of replacing these files.
    this.#folder = join(directory, 'tools', key, FFMPEG_RELEASE)
  }

  view() {
    return { ...this.#view }
  }

  async ensure() {
    if (this.#view.state === 'ready') return
    // Cleared once the run settles: after a failure the state isn't 'ready', so the next ensure()
    // starts a new run instead of getting the old rejection.
    this.#installing ??= this.#install().finally(() => {
      this.#installing = undefined
    })
    await this.#installing
  }

  stop() {
    this.#lifetime.abort()
  }

  async #install() {
    this.#view = { state: 'checking', received: 0, error: '' }
    try {
      await mkdir(this.#folder, { recursive: true, mode: 0o700 })
      for (const entry of this.#entries) {
        const path = join(this.#folder, entry.name)
        if (!(await isInstalled(path, entry))) await this.#download(path, entry)
      }
      this.#view.state = 'ready'
    } catch (error) {
      this.#view.state = 'error'
      this.#view.error = messageOf(error)
      throw error
    }
  }

  async #download(path: string, { url, size, sha256 }: MediaToolEntry) {
    this.#view.state = 'downloading'
    // The time limit starts anew for each entry and covers both the request and the unpacking,
    // since the same signal goes to fetch and pipeline.
    const signal = AbortSignal.any([this.#lifetime.signal, AbortSignal.timeout(DOWNLOAD_TIME)])
    const unavailable = (cause?: unknown) => failure('媒体工具暂时无法下载，请稍后重试', 503, { cause })
    const reply = await fetch(this.#origin + url, { redirect: 'error', signal }).catch(error => {
      throw unavailable(error)
    })
    if (!reply.ok || !reply.body) throw unavailable()

    const hash = createHash('sha256')
    let received = 0
    const meter = new Transform({
      transform: (chunk: Buffer, _encoding, done) => {
        received += chunk.length
        this.#view.received += chunk.length
        hash.update(chunk)
        // Stops at the first chunk beyond the listed size, so a gzip that unpacks to far more
        // can't fill the disk. With size 100 and chunks of 64 bytes, the second makes 128 and
        // fails.
        done(received > size ? failure('媒体工具包大小异常') : null, chunk)
      },
    })
    const temporary = `${path}.download`
    try {
      const file = createWriteStream(temporary, { mode: 0o700, flush: true })
      // The meter sits behind gunzip because size and digest are those of the unpacked file.
      await pipeline(bodyStream(reply), createGunzip(), meter, file, { signal })
      if (received !== size || hash.digest('hex') !== sha256) throw failure('媒体工具包校验失败，未安装')
      await chmod(temporary, 0o700)
      // The final name appears only after the checks, within the same folder, so an interrupted
      // download can't leave half a tool there. After the rename, the forced rm below finds
      // nothing to remove.
      await rename(temporary, path)
    } finally {
      await rm(temporary, { force: true })
    }
  }
}

async function isInstalled(path: string, { size, sha256 }: MediaToolEntry) {
  const status = await statusOf(path)
  return status?.isFile() && status.size === size && (await fileDigest(path, 'sha256', 'hex')) === sha256
}
