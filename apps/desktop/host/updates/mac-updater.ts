/*
 * Finds a newer release in the feed, downloads its archive and hands it to a shell script that
 * replaces the app. A check reads the release description, compares it with the running release
 * and, if the app's folder is writable, starts a download. The download counts as ready only when
 * its SHA-512 digest matches the description. Progress and outcome go through the shared state
 * object, while pending and downloading carry the work from one check to the next. Installing
 * writes the script first and starts it in the callback given to quit.
 */
import { spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { failure } from '#contracts/errors'
import { fileDigest } from '#runtime-core/file-digest'
import { writableAppBundle } from './app-bundle.ts'
import { type FeedAccess, fetchFeedText, openUpdateStream } from './feed.ts'
import { manualDownloadUrl, parseReleaseDescription, pickUpdateZip } from './release-description.ts'
import { newerDesktopRelease, type Release } from './release-order.ts'
import { macReplaceScript } from './replace-script.ts'
import type { SystemUpdater, UpdateState } from './update-state.ts'

export type MacUpdaterOptions = {
  feed: string
  access: FeedAccess
  arch: string
  running: Release
  executable: string
  /** Where the next version waits. */
  folder: string
  state: UpdateState
  /** Saves, and ends the app by `then`. */
  quit(then: () => void): Promise<void>
  /** Ends the desktop side. */
  end(): void
}

/**
 * The digest is in base64, as hashing below yields it. The verified flag turns true once the
 * archive on disk matches it.
 */
type PendingUpdate = { version: string; url: string; sha512: string; size: number | null; verified: boolean }

/** Updates on macOS: the app fetches the archive of a release, and a script puts it in its place once it has ended. */
export function createMacUpdater(options: MacUpdaterOptions): SystemUpdater {
  const { feed, access, arch, running, executable, folder, state } = options
  const archive = join(folder, 'update.zip')
  const partial = `${archive}.part`
  // Until a description has been read, the feed's own address stands in.
  let manualAddress = feed
  let pending: PendingUpdate | null = null
  let downloading: Promise<void> | null = null

  async function lookForRelease() {
    state.change({ state: 'checking', version: null, percent: null })
    const { version, build, files } = parseReleaseDescription(
      await fetchFeedText(access, `${feed}latest-mac.yml`),
    )
    if (!version) throw failure('更新源缺少版本号', 502)
    manualAddress = manualDownloadUrl(files, arch, feed)
    if (!newerDesktopRelease({ version, build }, running)) return forget()

    // Without a writable bundle the release is still announced, but nothing is downloaded and
    // canInstall is false.
    const zip = (await writableAppBundle(executable)) ? pickUpdateZip(files, arch) : undefined
    // The digest is compared as well as the version, so an archive republished under the same
    // version is fetched again.
    if (zip && pending?.verified && pending.version === version && pending.sha512 === zip.sha512)
      return state.change({ canInstall: true, state: 'ready', version, percent: 100 })
    pending = zip
      ? {
          version,
          url: URL.parse(zip.url, feed)?.href ?? '',
          sha512: zip.sha512!,
          size: zip.size,
          verified: false,
        }
      : null
    state.change({ canInstall: Boolean(pending), state: 'available', version, percent: null })
    // Not awaited here; check() waits for it. The field is cleared however the download ends, so
    // that a later check can look again.
    if (pending) downloading = download(pending).finally(() => (downloading = null))
  }

  async function forget() {
    pending = null
    try {
      for (const file of [archive, partial]) await rm(file, { force: true })
    } catch (error) {
      // Leftover files don't change the result: the app is still the latest.
      console.error(`清理旧更新包失败：${(error as Error).message}`)
    }
    state.change({ canInstall: false, state: 'latest', version: null, percent: null })
  }

  async function download(update: PendingUpdate) {
    const { version, sha512 } = update
    try {
      await mkdir(folder, { recursive: true, mode: 0o700 })
      state.change({ state: 'downloading', version, percent: 0 })
      // An archive from an earlier run is used again if its digest fits, which saves the download
      // after a restart.
      const fetched = await fileDigest(archive, 'sha512', 'base64').catch(() => null) // there may be none
      if (fetched !== sha512) await fetchArchive(update)
      // This is the same object as pending, so the next check sees the flag and goes straight to
      // ready.
      update.verified = true
      state.change({ state: 'ready', version, percent: 100 })
    } catch (error) {
      console.error(`Quorvex更新下载失败：${(error as Error).message}`)
      // The error ends here and check() doesn't reject for it. The update stays unverified, so the
      // next check tries the download again.
      state.change({ state: 'failed', version, percent: null })
    }
  }

  /** The archive gets its name only once its digest is right, so a download that breaks off leaves nothing behind. */
  async function fetchArchive({ url, sha512, size }: PendingUpdate) {
    await rm(partial, { force: true })
    try {
      const { length, chunks } = await openUpdateStream(access, url)
      // The server's length comes first, then the size in the description; with neither, the
      // percentage stays at 0.
      const total = length ?? size ?? 0
      const hash = createHash('sha512')
      let received = 0
      await pipeline(
        chunks(60_000, '更新包下载超时'),
        async function* (source) {
          for await (const chunk of source) {
            hash.update(chunk)
            received += chunk.length
            // 50 of 200 bytes give 25. The cap holds the figure at 100 if more arrives than was
            // announced.
            const percent = total ? Math.min(Math.round((received / total) * 100), 100) : 0
            // Chunks are far more frequent than whole percents, so listeners hear only of a
            // changed figure.
            if (percent !== state.status.percent) state.change({ percent })
            yield chunk
          }
        },
        createWriteStream(partial, { mode: 0o600, flush: true }),
      )
      // Compared after the pipeline has ended, when every chunk has been hashed and written.
      if (hash.digest('base64') !== sha512) throw failure('更新包校验不通过', 502)
      await rename(partial, archive)
    } finally {
      // After a successful rename there is nothing left by this name, which force accepts.
      await rm(partial, { force: true })
    }
  }

  async function install() {
    // Asked again because the app may have been moved or its rights changed since the check; the
    // user is then left with the manual download.
    const bundle = await writableAppBundle(executable)
    if (!bundle) {
      state.change({ canInstall: false, state: 'available', percent: null })
      return false
    }
    const script = join(folder, 'replace.sh')
    // The label keeps only word characters, dots and hyphens: "1.2 b/3" becomes "1.2b3", and a
    // missing or emptied version becomes "previous".
    const text = macReplaceScript({
      pid: process.pid,
      bundle,
      label: running.version?.replace(/[^\w.-]/g, '') || 'previous',
      archive,
      work: join(folder, 'unpacked'),
      log: join(folder, 'replace.log'),
    })
    await writeFile(script, text, { mode: 0o700 })
    await options.quit(() => {
      // Detached, without shared streams and unreferenced, the script can outlive the app it
      // replaces.
      const replacing = spawn('/bin/sh', [script], { detached: true, stdio: 'ignore' })
      replacing.on('error', error => console.error(`Quorvex更新失败：${error.message}`))
      replacing.unref()
      options.end()
    })
    return true
  }

  return {
    async check() {
      // A check during a download joins it instead of reading the feed again, so two downloads
      // don't write the same partial file.
      if (!downloading) await lookForRelease()
      await downloading
    },
    install,
    manualAddress: () => manualAddress,
  }
}
