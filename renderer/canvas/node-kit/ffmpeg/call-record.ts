import { failure } from '#contracts/errors'
import type { FfmpegCallRecord } from '#contracts/media/ffmpeg'

/** A call as plain data. JSON has no unset value in a list, so their positions go along. */
export function recordFfmpegCall(method: string, args: unknown[]): FfmpegCallRecord {
  const undefinedArgs = args.flatMap((value, index) => (value === undefined ? [index] : []))
  return serializableCopy({ method, args, undefinedArgs })
}

/** A copy through JSON, which refuses what JSON would silently turn into something else. */
export function serializableCopy<Value>(value: Value): Value {
  const text = JSON.stringify(value, (_, member: unknown) => {
    const lost =
      typeof member === 'number'
        ? !Number.isFinite(member)
        : ['function', 'symbol', 'bigint'].includes(typeof member)
    if (lost) throw failure('浏览器 FFmpeg 参数必须可序列化；请传入工作区文件路径')
    return member
  })
  return JSON.parse(text)
}
