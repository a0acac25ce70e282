import { createReadStream } from 'node:fs'
import { Readable } from 'node:stream'
import { failure, messageOf, statusOf } from '#contracts/errors'
import { underFreeName } from '#contracts/workspace/under-free-name'
import { FOLDER_MIME } from '#contracts/workspace/workspace-tree'
import { LOCAL_USER } from '#runtime-core/local-user'
import type { StreamedWrite } from '#workspace-core/file-types'
import { inParallel } from '#workspace-core/in-parallel'
import { readAssetMetadata, type TrashAssetMetadata } from '#adapters/workspace/asset-metadata'
import type { LocalStore } from '#adapters/store/local-store'
import { TrashBackups, type SweepGuard } from './trash-backups.ts'
import type { DesktopWorkspaceFiles } from '#adapters/workspace/workspace-files'

type TrashRow = {
  id: string
  project_id: string
  path: string
  mime: string
  account: string
  /** Early versions kept the content in the row, and have no path. */
  disk_path: string | null
  bytes: Uint8Array
  asset_metadata: string
}
type KeptFile = { id: string; path: string; mime: string; backup: string }

/** How long removed files can be brought back. */
const KEPT_MS = 30 * 24 * 3_600_000

/** The app's own trash: what an agent or a plug-in has removed from a project, with its name and tags. */
export class DesktopTrash {
  #store: LocalStore
  #files: DesktopWorkspaceFiles
  #backups: TrashBackups

  constructor(store: LocalStore, files: DesktopWorkspaceFiles) {
    this.#store = store
    this.#files = files
    this.#backups = new TrashBackups(store.directory)
  }

  /** Keeps copies of files that are about to be removed: all of them or none. Gives the function that drops them. */
  async keep(project: string, files: readonly { path: string; mime: string }[]) {
    const kept: KeptFile[] = []
    const releases: (() => void)[] = []
    try {
      await inParallel(
        files.filter(file => file.mime !== FOLDER_MIME),
        async ({ path, mime }) => {
          const content = await this.#locate(path, project)
          if (!content) return
          const id = crypto.randomUUID()
          const backup = this.#backups.path(id)
          releases.push(this.#backups.hold(backup))
          kept.push({ id, path, mime, backup })
          await this.#backups.create(id, content)
        },
      )
      await this.#backups.flush(kept.map(file => file.backup))
      await this.#store.transaction(async () => {
        const metadata = await readAssetMetadata(
          this.#store,
          { project },
          kept.map(({ path }) => path),
        )
        for (const file of kept) await this.#add(project, file, metadata.get(file.path))
      })
    } catch (error) {
      for (const release of releases) release()
      await this.#sweep(kept.map(file => file.backup))
      throw error
    }
    for (const release of releases) release()
    return () => this.#drop(kept)
  }

  /** What the signed-in account can bring back, the newest first. */
  list() {
    return this.#store.all<{ id: string; projectId: string; path: string; mime: string; deletedAt: string }>(
      `SELECT id, project_id AS projectId, path, mime, deleted_at AS deletedAt FROM desktop_trash
       WHERE account IN ('', ?) ORDER BY deleted_at DESC`,
      this.#store.activeAccount,
    )
  }

  /** Puts a file back where it was, under another name when that place is taken. */
  async restore(id: string, signal?: AbortSignal) {
    const row = await this.#store.get<TrashRow>('SELECT * FROM desktop_trash WHERE id = ?', id)
    if (!row) throw failure('文件不存在', 404)
    const backup = row.disk_path && this.#backups.current(id, row.disk_path)
    const release = backup ? await this.#backups.retain(id, backup) : undefined
    try {
      const { id: project } = await this.#store.ensureTrashProject(row.project_id, row.account)
      const metadata: TrashAssetMetadata = JSON.parse(row.asset_metadata)
      const writeAt = (path: string): StreamedWrite => ({
        path,
        project,
        mime: row.mime,
        stream: backup ? createReadStream(backup) : Readable.from([row.bytes], { objectMode: false }),
        signal,
        onFileCommit: async file => {
          await this.#files.restoreAssetMetadata(project, file, metadata)
          await this.#store.run('DELETE FROM desktop_trash WHERE id = ?', id)
        },
      })
      const findFree = () => this.#freePath(project, row.path)
      return await underFreeName(findFree, async path => {
        // also a plug-in comes back; its script runs if it ever did
        await this.#files.withPluginAccess(() => this.#files.writeStream(writeAt(path)))
        return { project, path }
      })
    } finally {
      release?.()
      if (backup) await this.#sweep([backup])
    }
  }

  /** Drops what is too old, and the copies that interrupted work left behind. Those that rows name aren't looked at. */
  async sweep(signal?: AbortSignal) {
    const oldest = new Date(Date.now() - KEPT_MS).toISOString()
    await this.#store.run("DELETE FROM desktop_trash WHERE deleted_at < ? AND deleted_at <> ''", oldest)
    const rows = await this.#store.all<{ id: string }>('SELECT id FROM desktop_trash')
    await this.#sweep(await this.#backups.paths(new Set(rows.map(row => row.id))), signal)
  }

  async #drop(kept: readonly KeptFile[]) {
    await this.#store.transaction(async () => {
      for (const { id } of kept) await this.#store.run('DELETE FROM desktop_trash WHERE id = ?', id)
    })
    await this.#sweep(kept.map(file => file.backup))
  }

  async #add(project: string, { id, path, mime, backup }: KeptFile, metadata: TrashAssetMetadata = {}) {
    await this.#store.run(
      `INSERT INTO desktop_trash (id, project_id, path, mime, bytes, deleted_at, account, disk_path, asset_metadata)
       VALUES (?, ?, ?, ?, x'', ?, coalesce((SELECT account FROM desktop_sync WHERE project_id = ?), ''), ?, ?)`,
      id,
      project,
      path,
      mime,
      new Date().toISOString(),
      project,
      backup,
      JSON.stringify(metadata),
    )
  }

  /** A file whose bytes are gone can't be kept, and must not be impossible to remove for that. */
  async #locate(path: string, project: string) {
    try {
      return await this.#files.locate(path, project)
    } catch (error) {
      if (statusOf(error) !== 404) throw error
      console.warn('[desktop-trash] MISSING_SOURCE_SKIPPED', path, messageOf(error))
      return undefined
    }
  }

  async #freePath(project: string, path: string) {
    const [, stem = path, extension = ''] = /^(.*[^/])(\.[^./]+)$/.exec(path) ?? []
    const taken =
      'SELECT 1 FROM workspace_files WHERE user_id = ? AND project_id = ? AND lower(path) = lower(?)'
    let free = path
    for (let number = 2; await this.#store.get(taken, LOCAL_USER, project, free); number++)
      free = `${stem}-${number}${extension}`
    return free
  }

  #sweep(paths: readonly string[], signal?: AbortSignal) {
    const guard: SweepGuard = {
      referenced: async id => Boolean(await this.#store.get('SELECT 1 FROM desktop_trash WHERE id = ?', id)),
      locked: work => this.#store.transaction(work),
    }
    return this.#backups.sweep(guard, paths, signal)
  }
}
