import { EventSourceParserStream } from 'eventsource-parser/stream'
import pLimit from 'p-limit'
import { ffmpegApi } from '#contracts/api/ffmpeg'
import { failure } from '#contracts/errors'
import { recordOf } from '#contracts/json'
import { isLastEvent, type FfmpegExecuteRequest, type FfmpegStreamEvent } from '#contracts/media/ffmpeg'
import { pause } from '#contracts/pause'
import { fetchStream, withStreamSlot } from '#renderer/requests'

/** The server runs three tasks at once and refuses a fourth; here it waits its turn. */
const places = pLimit(3)
const CANCEL_MS = 5000
const BUSY_MS = 500

/** Fails unless the directory is this account's and this project's. */
export async function prepareFfmpeg(directory: string, signal?: AbortSignal) {
  const reply = await postFfmpegExecute(control('prepare', directory, crypto.randomUUID()), signal)
  const answer = await reply.json()
  if (answer.code !== 200) throw ffmpegError(answer)
}

/**
 * Runs one request, tells what it does, and gives its last event. After an abort it fails only when the server has let
 * go of the task, so that whoever cleans up then finds all there is.
 */
export function executeFfmpeg(
  request: FfmpegExecuteRequest,
  signal: AbortSignal,
  tell: (event: FfmpegStreamEvent) => void,
) {
  return new Promise<FfmpegStreamEvent>((resolve, reject) => {
    signal.throwIfAborted()
    const stopWaiting = () => reject(signal.reason)
    signal.addEventListener('abort', stopWaiting)
    const run = () => {
      signal.removeEventListener('abort', stopWaiting)
      return follow(request, signal, tell)
    }
    places(() => whenFree(() => withStreamSlot(run, signal), signal)).then(resolve, reject)
  })
}

/** The server may still be busy with a run that was stopped while it copied a long film, or with another window's. */
async function whenFree<Result>(run: () => Promise<Result>, signal: AbortSignal): Promise<Result> {
  for (;;)
    try {
      return await run()
    } catch (error) {
      if (signal.aborted || recordOf(error).code !== 429) throw error
      await pause(BUSY_MS, signal)
    }
}

async function follow(
  request: FfmpegExecuteRequest,
  signal: AbortSignal,
  tell: (event: FfmpegStreamEvent) => void,
) {
  signal.throwIfAborted()
  const transport = new AbortController()
  let cancelled: Promise<void> | undefined
  const cancel = () => (cancelled = cancelRun(request).then(() => transport.abort(signal.reason)))
  try {
    const { body, headers } = await postFfmpegExecute(request, transport.signal, fetchStream)
    // only now does the server know the run that a cancel would name
    if (signal.aborted) void cancel()
    else signal.addEventListener('abort', cancel)
    if (!body || !headers.get('content-type')?.includes('text/event-stream'))
      throw failure('FFmpeg 响应不是事件流', 502)
    for await (const data of readEventStreamData(body)) {
      signal.throwIfAborted()
      const event: FfmpegStreamEvent = JSON.parse(data)
      if (isLastEvent(event)) return event
      tell(event)
    }
    throw failure('FFmpeg 连接已断开，未收到完成结果', 502)
  } catch (error) {
    await cancelled
    throw signal.aborted ? signal.reason : error
  } finally {
    signal.removeEventListener('abort', cancel)
  }
}

async function cancelRun({ directory, requestId }: FfmpegExecuteRequest) {
  try {
    await postFfmpegExecute(control('cancel', directory, requestId), AbortSignal.timeout(CANCEL_MS))
  } catch (error) {
    console.error('FFmpeg 取消请求失败', error) // the closed connection stops the task too
  }
}

const control = (method: string, directory: string, requestId: string): FfmpegExecuteRequest => ({
  directory,
  requestId,
  options: {},
  calls: [],
  operation: { method, args: [] },
})

async function postFfmpegExecute(
  request: FfmpegExecuteRequest,
  signal?: AbortSignal,
  send: typeof fetchStream = fetch,
) {
  const reply = await send(ffmpegApi.execute.path, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', 'x-quorvex-workspace': '1' },
    body: JSON.stringify(request),
    signal,
  })
  if (!reply.ok) throw ffmpegError(await reply.json().catch(() => ({})))
  return reply
}

/** What the server said of a failure, with all its fields. */
export function ffmpegError(told: unknown): Error {
  const fields = recordOf(told)
  return Object.assign(new Error(), fields, { message: fields.message || 'FFmpeg 执行失败' })
}

async function* readEventStreamData(body: NonNullable<Response['body']>) {
  const events = body.pipeThrough(new TextDecoderStream()).pipeThrough(new EventSourceParserStream())
  for await (const { data } of events) if (data) yield data
}
