import { hash } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { open, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { failure } from '#contracts/errors'
import type { GenerationMediaItem } from '#contracts/generation/generation-records'
import { imageMimeFromBytes } from '#contracts/media/image-type'
import { videoMimeFromBytes } from '#contracts/media/video-type'
import { pause } from '#contracts/pause'
import { isWholeMedia } from '#media-core/whole-media'
import { bodyStream, discardBody, openBody } from '#runtime-core/http/response-body'
import { ensureMediaDirectory, filesRoot, statusOf as fileStatus } from '#workspace-core/media-root'
import type { AccountWork } from './account-work.ts'
import { taskItemKey } from './task-media.ts'
import type { GenerationTaskRecord, TaskKind } from './task-record.ts'
import type { TaskServices } from './task-services.ts'

/** A result on this device, not yet in the project. Whoever takes it removes it. */
export type FetchedResult = { source: string; mime: string }

const folder = () => join(filesRoot(), '_results')
/** A place for what a task needs until it is saved. What stays there is removed after a while. */
export const resultFile = async (name: string) => join(await ensureMediaDirectory(folder()), name)
/** By then the cloud has dropped the rest. */
const STALE_MS = 2 * 24 * 3_600_000
const BROKEN_OFF = '生成原件尚未完整下载，将继续取回同一任务'

const SIGNATURE_BYTES = 64
const mimeFromBytes = { image: imageMimeFromBytes, video: videoMimeFromBytes }

/** One lost connection is no reason to tell the user that something waits at the cloud. */
const PAUSES_MS = [500, 2000]

/**
 * Fetches a result into a file of its own. However often it breaks off, the next try goes on where the last one ended.
 */
export async function fetchResult(
  cloud: TaskServices['cloud'],
  task: GenerationTaskRecord,
  item: GenerationMediaItem,
  work: AccountWork,
): Promise<FetchedResult> {
  for (const milliseconds of PAUSES_MS) {
    try {
      return await fetchFurther(cloud, task, item, work)
    } catch (error) {
      const { code } = error as { code?: unknown } // a full disk has one, and a silence that was long enough
      if (code || !work.isCurrent()) throw error
    }
    await pause(milliseconds, work.signal)
  }
  return fetchFurther(cloud, task, item, work)
}

async function fetchFurther(
  cloud: TaskServices['cloud'],
  { request_id, kind }: GenerationTaskRecord,
  item: GenerationMediaItem,
  { signal, keep }: AccountWork,
): Promise<FetchedResult> {
  const address = URL.parse(item.url!, cloud.origin)
  if (address?.origin !== cloud.origin || !address.pathname.startsWith('/api/imagine/'))
    throw failure('生成结果地址不可信，已拒绝保存')
  const source = await resultFile(`${request_id}-${hash('sha256', taskItemKey(item)).slice(0, 16)}`)
  const before = (await fileStatus(source))?.size ?? 0

  const headers = before ? { range: `bytes=${before}-` } : undefined
  const response = await keep(cloud.request(address.pathname + address.search, { headers, signal }))
  const isComplete = response.status === 416 && response.headers.get('content-range') === `bytes */${before}`
  if (isComplete) void discardBody(response)
  else await receive(response, { source, kind, before, signal })

  const size = (await fileStatus(source))?.size ?? 0
  const mime = size ? mimeFromBytes[kind](await beginningOf(source)) : ''
  if (!mime) {
    await rm(source, { force: true })
    throw failure(size ? '生成原件格式无效' : '生成原件为空', 422, { code: size ? 'NO_RESULT' : undefined })
  }
  // where a second try brings nothing more, this is all there is
  if (size !== before && !(await isWholeMedia(source, mime))) throw failure(BROKEN_OFF)
  return { source, mime }
}

type Reception = { source: string; kind: TaskKind; before: number; signal: AbortSignal }

async function receive(response: Response, { source, kind, before, signal }: Reception) {
  const { ok, status, headers } = response
  const range = /^bytes (\d+)-\d+\/(\d+)$/.exec(headers.get('content-range') ?? '')
  const goesOn = status === 206 && Number(range?.[1]) === before
  const isAnswer = ok && response.body && (goesOn || status !== 206)
  const body = isAnswer && (await openBody(response, SIGNATURE_BYTES))
  // services give results any type, but a proxy's page, or an error in the service's own words, is none
  const isResult = body && (goesOn || !body.beginning.length || mimeFromBytes[kind](body.beginning))
  if (!isResult) {
    void discardBody(body || response)
    if (status === 206 || status === 416) await rm(source, { force: true })
    throw failure('生成原件下载失败，将继续取回同一任务', 502, { answered: status })
  }
  const file = createWriteStream(source, { flags: goesOn ? 'a' : 'w', mode: 0o600 })
  await pipeline(bodyStream(body), file, { signal })
  const announced = goesOn
    ? Number(range![2])
    : headers.has('content-encoding')
      ? 0
      : Number(headers.get('content-length'))
  const { size } = (await fileStatus(source))!
  if (announced > 0 && size > announced) await rm(source, { force: true })
  if (announced > 0 && size !== announced) throw failure(BROKEN_OFF)
}

/** What is left of tasks that ended otherwise. */
export async function removeStaleDownloads() {
  for (const name of await readdir(folder()).catch(() => [])) {
    const path = join(folder(), name)
    const status = await fileStatus(path)
    if (status && Date.now() - status.mtimeMs > STALE_MS) await rm(path, { force: true })
  }
}

async function beginningOf(path: string) {
  await using file = await open(path)
  const { buffer, bytesRead } = await file.read(Buffer.alloc(SIGNATURE_BYTES), 0, SIGNATURE_BYTES, 0)
  return buffer.subarray(0, bytesRead)
}
