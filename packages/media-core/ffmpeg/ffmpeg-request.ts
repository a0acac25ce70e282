/*
 * Checks a request body and gives back a request of known shape, or throws on the first part that
 * is wrong. Calls and the operation go through the same reader; the contents of arguments are not
 * judged here, just their number.
 */
import { failure } from '#contracts/errors'
import { isRecord, recordOf } from '#contracts/json'
import type { FfmpegCallRecord, FfmpegExecuteRequest } from '#contracts/media/ffmpeg'
import { FFMPEG_LIMITS } from './ffmpeg-limits.ts'

/** A checked request. Arguments that the caller marked as not given are undefined. */
export type FfmpegRequest = Required<FfmpegExecuteRequest>

export function readFfmpegRequest(body: unknown): FfmpegRequest {
  if (!isRecord(body)) throw failure('FFmpeg 请求格式无效')
  const { requestId, directory, options, calls, operation } = body
  if (typeof requestId !== 'string' || !/^[\w-]{8,64}$/.test(requestId)) throw failure('FFmpeg 请求标识无效')
  if (typeof directory !== 'string' || !directory || directory.length > 4096)
    throw failure('FFmpeg 工作区无效')
  // Anything but a list counts as no calls, and a missing operation as `run`.
  const list = Array.isArray(calls) ? calls : []
  if (list.length > FFMPEG_LIMITS.maxCalls) throw failure('FFmpeg 调用条数超过上限', 413)
  return {
    requestId,
    directory,
    options: recordOf(options),
    calls: list.map(readFfmpegCall),
    operation: readFfmpegCall(operation ?? { method: 'run' }),
  }
}

export function readFfmpegCall(record: unknown): FfmpegCallRecord {
  if (!isRecord(record)) throw failure('FFmpeg 调用格式无效')
  const { method, args, undefinedArgs } = record
  if (typeof method !== 'string' || !method || method.length > FFMPEG_LIMITS.maxMethodLength)
    throw failure('FFmpeg 方法名无效')
  const given = Array.isArray(args) ? args : []
  if (given.length > FFMPEG_LIMITS.maxArgs) throw failure('FFmpeg 单条调用的参数过多', 413)
  const missing = Array.isArray(undefinedArgs) ? undefinedArgs : []
  // JSON cannot carry undefined, so the caller sends positions: `args` of `["a", null]` with
  // `undefinedArgs` of `[1]` gives `a` and undefined.
  return { method, args: given.map((value, index) => (missing.includes(index) ? undefined : value)) }
}
