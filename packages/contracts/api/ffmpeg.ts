import type { FfmpegExecuteRequest } from '#contracts/media/ffmpeg'
import { post } from './endpoint.ts'

export const ffmpegApi = {
  /** Streams what the run does, up to its last event. */
  execute: post('/api/ffmpeg/execute').takes<FfmpegExecuteRequest>().gives(),
}
