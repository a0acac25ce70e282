/** What one request to the ffmpeg executor may ask for. Local files and runs have no limits but the disk's. */
export const FFMPEG_LIMITS = {
  requestBytes: 512 * 1024,
  maxCalls: 2048,
  maxArgs: 128,
  maxMethodLength: 64,
  maxConcurrentTasks: 3,
  maxOutputFiles: 64,
  queryTimeoutMs: 30_000,
}
