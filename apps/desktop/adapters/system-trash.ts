import { constants } from 'node:fs'
import { copyFile, mkdir, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { failure } from '#contracts/errors'
import { FOLDER_MIME } from '#contracts/workspace-tree'
import type { TrashAssetMetadata } from './asset-metadata.ts'
import type { BackupContent } from './trash-backups.ts'

export type TrashedItem = { path: string; mime: string }
export type TrashedContent = BackupContent & { assetMetadata?: TrashAssetMetadata }

/** A copy on its way to the system's trash: `target` goes there, `holder` is the folder around it. */
export type StagedTrashItem = { holder: string; target: string }

/**
 * Hands removed files over to the operating system's trash. It gets copies, under readable names, and what is
 * removed stays in the project until they have arrived.
 */
export class SystemTrash {
  readonly #root: string
  readonly #trashItem: (path: string) => Promise<void>

  constructor(directory: string, trashItem: (path: string) => Promise<void>) {
    this.#root = join(directory, 'system-trash')
    this.#trashItem = trashItem
  }

  async put(name: string, items: readonly TrashedItem[], read: (path: string) => Promise<TrashedContent>) {
    const staged = await this.stage(name, items, read)
    try {
      await this.#trashItem(staged.target)
    } catch (cause) {
      throw failure('当前环境无法使用系统废纸篓', 503, { cause })
    } finally {
      await rm(staged.holder, { recursive: true, force: true })
    }
  }

  async stage(
    name: string,
    items: readonly TrashedItem[],
    read: (path: string) => Promise<TrashedContent>,
  ): Promise<StagedTrashItem> {
    const holder = join(this.#root, crypto.randomUUID())
    const target = join(holder, safeItemName(name))
    const metadata: Record<string, TrashAssetMetadata> = {}
    try {
      await mkdir(target, { recursive: true, mode: 0o700 })
      for (const { path, mime } of items) {
        const place = join(target, ...path.split('/'))
        await mkdir(mime === FOLDER_MIME ? place : dirname(place), { recursive: true })
        if (mime === FOLDER_MIME) continue
        try {
          const { diskPath, bytes, assetMetadata } = await read(path)
          if (diskPath) await copyFile(diskPath, place, constants.COPYFILE_FICLONE)
          else await writeFile(place, bytes ?? '')
          if (assetMetadata) metadata[path] = assetMetadata
        } catch (error) {
          const { code, status } = error as { code?: string; status?: number }
          if (code !== 'ENOENT' && status !== 404) throw error
          console.warn('[system-trash] MISSING_SOURCE_SKIPPED', path)
        }
      }
      if (Object.keys(metadata).length) {
        const file = join(target, `.quorvex-asset-metadata-${crypto.randomUUID()}.json`)
        await writeFile(file, JSON.stringify({ version: 1, files: metadata }), { flag: 'wx', mode: 0o600 })
      }
      return { holder, target }
    } catch (error) {
      await rm(holder, { recursive: true, force: true })
      throw error
    }
  }

  /** Removes what a crash left here: copies of files that are still in their projects. */
  async sweep() {
    await rm(this.#root, { recursive: true, force: true })
  }
}

/** A name that every file system takes. */
export function safeItemName(name: string) {
  const safe = name
    .replace(/[\\/:*?"<>|\0-\x1f]/g, '_')
    .slice(0, 80)
    .replace(/^[.\s]+|[.\s]+$/g, '')
  return safe || 'Quorvex'
}
