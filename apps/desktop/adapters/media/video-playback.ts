import { hash } from 'node:crypto'
import { chmod, rename, rm, stat, utimes } from 'node:fs/promises'
import { join } from 'node:path'
import type { MediaCopy, MediaFile, MediaFiles } from '#media-core/media-files'
import { localMediaInputOptions, MEDIA_INPUT_VERSION } from '#media-core/media-input'
import { MediaJobs } from '#media-core/media-jobs'
import { execMedia, ffmpegPath } from '#media-core/run-tool'
import { untilAborted } from '#contracts/until-aborted'
import {
  alignMediaOwner,
  ensureMediaDirectory,
  filesRoot,
  mediaPermissions,
  statusOf,
} from '#workspace-core/media-root'
import { messageOf } from '#contracts/errors'
import { sweepCache, sweepRegularly } from './sweep-cache.ts'

type Quality = 'standard' | 'source'

const MOST_WAITING = 8
const CONVERSION_TIME = 180_000
const MOST_BYTES = 64 * 1024 * 1024
const limits = {
  names: /^playback-v[12]-[\da-f]{64}\.mp4$/,
  maxBytes: 512 * 1024 * 1024,
  maxAge: 24 * 3_600_000,
  temporaryAge: 10 * 60_000,
}

/** Copies of project videos that every page can play, made once for each content and kept for a day. */
export function createVideoPlayback(ensureTools: () => Promise<void>) {
  const jobs = new MediaJobs(1)
  const folder = () => join(filesRoot(), '_previews')
  const sweep = () => sweepCache(folder(), { ...limits, active: path => jobs.has(path) })
  const sweeps = sweepRegularly(sweep, '[video-playback]')

  const playback: MediaFiles['playback'] = async (file, { quality = 'standard', ...request }) => {
    request.signal?.throwIfAborted()
    const { diskPath, mime } = file
    if (jobs.signal.aborted || !diskPath || !/^video\//i.test(mime)) return undefined
    const path = join(await ensureMediaDirectory(folder()), copyName(file, quality))

    await request.check?.()
    const ready = await usableCopy(path, file, quality)
    if (ready || (!jobs.has(path) && jobs.size >= MOST_WAITING)) return ready

    const made = await jobs.run(
      path,
      async (signal, confirm) => {
        try {
          if (await usableCopy(path, file, quality)) return true
          await untilAborted(ensureTools(), signal)
          await sweeps.now() // old copies make room
          await convert(diskPath, path, quality, signal, confirm)
          sweeps.soon()
          return true
        } catch (error) {
          const { status } = error as { status?: number }
          if (signal.aborted || [403, 409, 410].includes(status ?? 0)) throw error
          console.warn('[video-playback] 预览暂不可用：', messageOf(error))
          return false // the page gets the file itself
        }
      },
      request,
    )
    return made ? usableCopy(path, file, quality) : undefined
  }

  return {
    playback,
    async stop() {
      await Promise.all([jobs.stop(), sweeps.stop()])
    },
  }
}

async function usableCopy(
  path: string,
  { revision }: MediaFile,
  quality: Quality,
): Promise<MediaCopy | undefined> {
  const status = await statusOf(path)
  if (!status?.isFile() || !status.size) return undefined
  await utimes(path, new Date(), new Date())
  const suffix = `-playback-v${MEDIA_INPUT_VERSION}${qualitySuffix[quality]}`
  return { diskPath: path, mime: 'video/mp4', size: status.size, revision: revision + suffix }
}

const qualitySuffix: Record<Quality, string> = { standard: '', source: '-source-v1' }

function copyName({ blob, path, revision }: MediaFile, quality: Quality) {
  const content = (blob ?? `${path}:${revision}`) + qualitySuffix[quality]
  return `playback-v${MEDIA_INPUT_VERSION}-${hash('sha256', content)}.mp4`
}

async function convert(
  source: string,
  path: string,
  quality: Quality,
  signal: AbortSignal,
  confirm: () => Promise<void>,
) {
  const temporary = `${path}.tmp-${crypto.randomUUID()}.mp4`
  const args = [
    ...['-v', 'error', '-threads', '2', ...localMediaInputOptions('video'), '-i', source],
    ...['-map', '0:v:0', '-map', '0:a:0?', ...encodings[quality], '-pix_fmt', 'yuv420p', '-c:a', 'aac'],
    ...['-movflags', '+faststart', '-y', temporary],
  ]
  try {
    await execMedia(ffmpegPath(), args, { signal, timeout: CONVERSION_TIME })
    await confirm()
    if ((await stat(temporary)).size > MOST_BYTES) throw new Error('播放缓存过大')
    await chmod(temporary, mediaPermissions().file)
    await alignMediaOwner(temporary)
    await rename(temporary, path)
  } finally {
    await rm(temporary, { force: true })
  }
}

const encoder = (crf: string) => ['-c:v', 'libx264', '-threads', '2', '-preset', 'veryfast', '-crf', crf]

/** The encoder wants even sides, and films of any size come in. */
const even = (side: string) => `trunc(${side}/2)*2`
const encodings: Record<Quality, string[]> = {
  standard: [
    ...['-vf', `scale='if(gt(iw,ih),${even('min(iw,720)')},-2)':'if(gt(iw,ih),-2,${even('min(ih,720)')})'`],
    ...['-fpsmax', '30', ...encoder('26'), '-maxrate', '1200k', '-bufsize', '2400k', '-b:a', '96k'],
  ],
  source: [
    ...['-vf', `scale='${even('iw')}':'${even('ih')}'`],
    ...['-fps_mode', 'passthrough', ...encoder('18'), '-b:a', '192k'],
  ],
}
