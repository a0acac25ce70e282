import { hash } from 'node:crypto'
import { mkdir, stat, utimes } from 'node:fs/promises'
import { join } from 'node:path'
import { createMediaPreview, MEDIA_PREVIEW_MIME, MEDIA_PREVIEW_VERSION } from '#media-core/media-preview'
import type { MediaCopy, MediaFile, MediaFiles } from '#media-core/media-files'
import { MediaJobs } from '#media-core/media-jobs'
import { writeFileAtomic } from '#runtime-core/atomic-file'
import { untilAborted } from '#contracts/until-aborted'
import { statusOf } from '#workspace-core/media-root'
import { sweepCache, sweepRegularly } from './sweep-cache.ts'

const DAY = 24 * 3_600_000
const limits = {
  names: /^(v\d+-(p\d{1,3}-)?)?[\da-f]{64}\.jpg$/,
  maxBytes: 256 * 1024 * 1024,
  maxAge: 30 * DAY,
  temporaryAge: 5 * 60_000,
}

/** Small pictures of project files, made once for each content and kept in a folder of the cache. */
export function createMediaPreviews(folder: string, ensureTools: () => Promise<void>) {
  const jobs = new MediaJobs(2)
  const sweep = () => sweepCache(folder, { ...limits, signal: jobs.signal, active: path => jobs.has(path) })
  const sweeps = sweepRegularly(sweep, '[preview]')

  const read: MediaFiles['preview'] = async (file, { size, ...request }) => {
    const { diskPath, revision, mime } = file
    if (!diskPath) throw new Error('当前文件没有可用的预览')
    // a drawing is small and sharp at every size, and not every ffmpeg reads it
    if (mime === 'image/svg+xml') return { diskPath, mime, revision, size: (await stat(diskPath)).size }
    const path = join(folder, previewName(file, size))
    const copy = async (): Promise<MediaCopy | undefined> => {
      const status = await statusOf(path)
      if (!status?.isFile() || !status.size) return undefined
      // the sweep goes by the last use; a minute more or less doesn't matter
      if (Date.now() - status.mtimeMs > 60_000) await utimes(path, new Date(), new Date())
      const suffix = `-preview-v${MEDIA_PREVIEW_VERSION}-${size}`
      return { diskPath: path, mime: MEDIA_PREVIEW_MIME, size: status.size, revision: revision + suffix }
    }

    request.signal?.throwIfAborted()
    jobs.signal.throwIfAborted()
    const ready = await copy()
    if (ready) {
      await request.check?.()
      return ready
    }
    await jobs.run(
      path,
      async (signal, confirm) => {
        if (await copy()) return
        await untilAborted(ensureTools(), signal)
        const video = /^video\//i.test(mime)
        const preview = await createMediaPreview(diskPath, { video, maxDimension: size, signal })
        await confirm()
        await mkdir(folder, { recursive: true, mode: 0o700 })
        await writeFileAtomic(path, preview)
        sweeps.soon()
      },
      request,
    )
    return (await copy())!
  }

  return {
    read,
    async stop() {
      await Promise.all([jobs.stop(), sweeps.stop()])
    },
  }
}

/** The same content has one preview of each size, wherever it lies. */
function previewName({ blob, path, revision }: MediaFile, size: 320 | 1024) {
  const content = hash('sha256', blob ?? `${path}:${revision}`)
  return `v${MEDIA_PREVIEW_VERSION}-${size === 320 ? 'p320-' : ''}${content}.jpg`
}
