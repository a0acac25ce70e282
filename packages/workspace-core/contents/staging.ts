import { constants } from 'node:fs'
import { chmod, copyFile, link, lstat, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { failure } from '#contracts/errors'
import { flushFile } from '#runtime-core/atomic-file'
import { alignMediaOwner, mediaPermissions } from '#workspace-core/media-root'
import { hashFile } from './file-hash.ts'
import { receiveFile, type StagedFile, type StreamOptions } from './streamed-media.ts'

/** Names of files on their way into the store. */
export const STAGED_FILE = /^import\.tmp-[\da-f-]{36}$/

/**
 * Contents on their way into the store. Copying, hashing and flushing happen here, before a transaction that only
 * gives them their names; what it didn't take is removed at the end, so that transaction must be awaited before.
 */
export class Staging implements AsyncDisposable {
  #folder: string
  #temporary: string[] = []

  constructor(folder: string) {
    this.#folder = folder
  }

  bytes(content: Uint8Array) {
    return this.stream(Readable.from([content], { objectMode: false }))
  }

  async stream(stream: Readable, options: StreamOptions = {}): Promise<StagedFile> {
    const path = this.#path()
    const staged = await receiveFile(stream, path, { ...options, mode: mediaPermissions().file })
    await alignMediaOwner(path)
    return staged
  }

  /** A copy, which costs nothing where the file system clones. */
  copy(source: string) {
    return this.#adopt(source, path => copyFile(source, path, constants.COPYFILE_FICLONE))
  }

  /** For a file whose own name goes away afterwards: a second name is enough where the file system has links. */
  move(source: string) {
    return this.#adopt(source, path => link(source, path).catch(() => copyFile(source, path)))
  }

  async [Symbol.asyncDispose]() {
    await Promise.all(this.#temporary.map(path => rm(path, { force: true })))
  }

  #path() {
    const path = join(this.#folder, `import.tmp-${crypto.randomUUID()}`)
    this.#temporary.push(path)
    return path
  }

  /** A file that changes while it is read would be stored under another content's hash. */
  async #adopt(source: string, take: (path: string) => Promise<void>): Promise<StagedFile> {
    const before = await lstat(source)
    if (!before.isFile()) throw failure('来源不是普通文件', 409)
    const path = this.#path()
    await take(path)
    await chmod(path, mediaPermissions().file)
    await alignMediaOwner(path)
    await flushFile(path)
    const staged = await hashFile(path)
    const after = await lstat(source)
    const same = before.ino === after.ino && before.mtimeMs === after.mtimeMs && before.size === after.size
    if (!same || staged.size !== before.size) throw failure('来源文件已改变，请重新操作', 409)
    return { path, ...staged }
  }
}
