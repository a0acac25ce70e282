/*
 * Converts project videos to MP4 with ffmpeg and answers requests with the cached result. A
 * request first looks for a finished copy; without one, a job keyed by the copy's path converts
 * into a temporary file and renames it into place. Sweeps of the same folder run regularly and
 * before each conversion. An undefined answer means there is no copy to offer, and most failed
 * conversions end that way instead of throwing.
 */
import { hash } from 'node:crypto'
import { chmod, rename, rm, statfs, utimes } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { colourFilter } from '#media-core/colour-filter'
import { watchFreeSpace } from '#media-core/free-space'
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
/** Enough for a long film. It ends as soon as nobody waits for it. */
const CONVERSION_TIME = 3_600_000
/** All copies together may take this much, or a quarter of what the disk has left. */
const LEAST_ROOM = 512 * 1024 * 1024
/**
 * Copies whose name doesn't match are left alone by the sweep, so this pattern must cover the
 * MEDIA_INPUT_VERSION that copyName writes.
 */
const limits = {
  names: /^playback-v[12]-[\da-f]{64}\.mp4$/,
  maxAge: 24 * 3_600_000,
  temporaryAge: 10 * 60_000,
}

/** Copies of project videos that every page can play, made once for each content and kept for a day. */
export function createVideoPlayback(ensureTools: () => Promise<void>) {
  const jobs = new MediaJobs(2) // so that a clip needn't wait for a film
  /** The copies of what ffmpeg can't read: trying again would end the same. */
  const impossible = new Set<string>()
  const folder = () => join(filesRoot(), '_previews')
  async function sweep() {
    const { bavail, bsize } = await statfs(folder()).catch(() => ({ bavail: 0, bsize: 0 })) // no copy yet
    // With 100 GiB free the copies may take 25 GiB; with 1 GiB free the quarter is 256 MiB, so the
    // 512 MiB floor holds. A failed statfs counts as 0 and gives the floor too.
    const maxBytes = Math.max(LEAST_ROOM, (bavail * bsize) / 4)
    await sweepCache(folder(), { ...limits, maxBytes, active: path => jobs.has(path) })
  }
  const sweeps = sweepRegularly(sweep, '[video-playback]')

  const playback: MediaFiles['playback'] = async (file, { quality = 'standard', ...request }) => {
    request.signal?.throwIfAborted()
    const { diskPath, mime } = file
    if (jobs.signal.aborted || !diskPath || !/^video\//i.test(mime)) return undefined
    const path = join(await ensureMediaDirectory(folder()), copyName(file, quality))

    // Comes before the lookup, so that a check that throws also withholds a copy that is already
    // there.
    await request.check?.()
    const ready = await usableCopy(path, file, quality)
    // The limit holds back new conversions only: with eight jobs present, a ninth film gets
    // undefined, while a request for one of the eight goes on to its job.
    if (ready || impossible.has(path) || (!jobs.has(path) && jobs.size >= MOST_WAITING)) return ready

    const made = await jobs.run(
      path,
      async (signal, confirm) => {
        try {
          // The copy may have been finished between the first look and the start of this job.
          if (await usableCopy(path, file, quality)) return true
          await untilAborted(ensureTools(), signal)
          await sweeps.now() // old copies make room
          await convert(diskPath, path, quality, signal, confirm)
          sweeps.soon()
          return true
        } catch (error) {
          const { status } = error as { status?: number }
          if (signal.aborted || [403, 409, 410].includes(status ?? 0)) throw error
          // The path contains a hash of the content or revision, so a changed film gets a new path
          // and another try. The set lives in memory and is empty after a restart.
          if (error instanceof UnreadableFilm) impossible.add(path)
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
  // The modification time serves as the time of last use: sweepCache orders and ages files by it,
  // and spares one whose time changed after listing.
  await utimes(path, new Date(), new Date())
  const suffix = `-playback-v${MEDIA_INPUT_VERSION}${qualitySuffix[quality]}`
  return { diskPath: path, mime: 'video/mp4', size: status.size, revision: revision + suffix }
}

const qualitySuffix: Record<Quality, string> = { standard: '', source: '-source-v1' }

/**
 * With a blob, equal content at two paths shares one copy; otherwise path and revision identify
 * it. The quality suffix keeps both qualities apart.
 */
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
  // sweepCache recognises unfinished files by `.tmp-`, and the last extension tells ffmpeg to
  // write MP4.
  const temporary = `${path}.tmp-${crypto.randomUUID()}.mp4`
  // The question mark in `0:a:0?` lets films without sound through, and faststart puts the index
  // at the front, so playback can begin before the whole file has loaded.
  const args = [
    ...['-v', 'error', '-threads', '2', ...localMediaInputOptions('video'), '-i', source],
    ...['-vf', `${await colourFilter(source, signal, { keepHdr: true })},${sizes[quality]}`],
    ...['-map', '0:v:0', '-map', '0:a:0?', ...encodings[quality], '-pix_fmt', 'yuv420p', '-c:a', 'aac'],
    ...['-movflags', '+faststart', '-y', temporary],
  ]
  using space = watchFreeSpace(dirname(path))
  const ends = AbortSignal.any([signal, space.signal])
  try {
    // If the job or the free-space watch ended ffmpeg, the film isn't to blame: the plain error
    // keeps it out of `impossible`, and a later request may try again.
    await execMedia(ffmpegPath(), args, { signal: ends, timeout: CONVERSION_TIME }).catch(error => {
      throw ends.aborted ? error : new UnreadableFilm(messageOf(error))
    })
    // A conversion can take long, so this runs again right before publishing; if it throws, the
    // temporary file is removed and no copy appears.
    await confirm()
    await chmod(temporary, mediaPermissions().file)
    await alignMediaOwner(temporary)
    await rename(temporary, path)
  } finally {
    await rm(temporary, { force: true })
  }
}

class UnreadableFilm extends Error {}

const encoder = (crf: string) => ['-c:v', 'libx264', '-threads', '2', '-preset', 'veryfast', '-crf', crf]

/** The encoder wants even sides, and films of any size come in. */
const even = (side: string) => `trunc(${side}/2)*2`
/**
 * Standard caps the longer side at 720: 1280x960 becomes 720x540, and 960x1280 becomes 540x720.
 * Smaller films aren't enlarged, and -2 lets ffmpeg choose an even other side. Source only trims
 * odd sides, 1921x1081 to 1920x1080. The single quotes keep the commas from separating filters.
 */
const sizes: Record<Quality, string> = {
  standard: `scale='if(gt(iw,ih),${even('min(iw,720)')},-2)':'if(gt(iw,ih),-2,${even('min(ih,720)')})'`,
  source: `scale='${even('iw')}':'${even('ih')}'`,
}
const encodings: Record<Quality, string[]> = {
  standard: [...['-fpsmax', '30', ...encoder('26'), '-maxrate', '1200k', '-bufsize', '2400k', '-b:a', '96k']],
  source: [...['-fps_mode', 'passthrough', ...encoder('18'), '-b:a', '192k']],
}
