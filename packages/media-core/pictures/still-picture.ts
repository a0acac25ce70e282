import { createReadStream } from 'node:fs'
import { mkdtempDisposable, open } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { failure } from '#contracts/errors'
import { localMediaInputOptions } from '#media-core/media-input'
import { ffmpegPath, runTool } from '#media-core/run-tool'
import { isAnimatedWebp, still, WEBP_HEAD } from './animated-webp.ts'

/** Lends a picture in a file that ffmpeg can read: for an animated WebP, which it can't, a copy of its first picture. */
export async function withStill<Result>(
  path: string,
  use: (path: string) => Promise<Result>,
  signal?: AbortSignal,
): Promise<Result> {
  if (!isAnimatedWebp((await readHead(path, WEBP_HEAD)).head)) return use(path)
  await using folder = await mkdtempDisposable(join(tmpdir(), 'quor-still-'))
  const copy = join(folder.path, 'still.png')
  await copyStill(path, copy, signal)
  return await use(copy) // before the copy goes
}

/** A model that takes no GIF takes no animated WebP either, whatever it says of still ones. */
export async function typeForModels(path: string, mime: string) {
  return isAnimatedWebp((await readHead(path, WEBP_HEAD)).head) ? 'image/gif' : mime
}

const TIMEOUT = 60_000
const UNREADABLE = '无法读取有效原图片'
/** Before the first picture stands a colour profile at most. */
const MOST_BEFORE = 1024 * 1024

async function copyStill(path: string, copy: string, signal?: AbortSignal) {
  const { head, size } = await readHead(path, MOST_BEFORE)
  const first = still(head, size)
  if (!first) throw failure(UNREADABLE)
  async function* file() {
    yield first!.head
    yield* createReadStream(path, { start: first!.start, end: first!.end - 1 })
  }
  const args = [
    ...['-v', 'error', '-threads', '1', ...localMediaInputOptions('picture'), '-i', 'pipe:0'],
    ...['-vf', first.filter, '-frames:v', '1', '-compression_level', '1', copy],
  ]
  const input = Readable.from(file())
  const { code, stderr } = await runTool(ffmpegPath(), args, { signal, input, timeout: TIMEOUT })
  if (code !== 0) throw failure(UNREADABLE, 422, { cause: stderr.trim().slice(0, 240) })
}

async function readHead(path: string, length: number) {
  await using file = await open(path)
  const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, 0)
  return { head: buffer.subarray(0, bytesRead), size: (await file.stat()).size }
}
