import { link, mkdir, rm, stat, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { failure, messageOf, statusOf } from '#contracts/errors'
import { FOLDER_MIME } from '#contracts/workspace/workspace-tree'
import { isDiskFull } from '#runtime-core/disk-trouble'
import { readAssetMetadata } from '#adapters/workspace/asset-metadata'
import type { LocalStore } from '#adapters/store/local-store'
import type { DesktopWorkspaceFiles } from '#adapters/workspace/workspace-files'
import { inParallel } from '#workspace-core/in-parallel'
import { portableName, portablePlaces } from './portable-places.ts'

export type SystemTrashOptions = {
  store: LocalStore
  files: DesktopWorkspaceFiles
  /** Moves something on this device into the operating system's trash. */
  trashItem(path: string): Promise<void>
}

type Item = { path: string; mime: string }

/**
 * Hands removed files over to the operating system's trash. It gets copies, in one folder with a readable name; the
 * files themselves stay in their project until those have arrived.
 */
export class SystemTrash {
  readonly #root: string
  readonly #options: SystemTrashOptions
  #swept?: Promise<void>

  constructor(options: SystemTrashOptions) {
    this.#root = join(options.store.directory, 'system-trash')
    this.#options = options
  }

  async put(name: string, project: string, items: readonly Item[]) {
    await this.sweep()
    const holder = join(this.#root, crypto.randomUUID())
    const target = join(holder, itemName(name))
    try {
      await this.#stage(target, project, items)
      await this.#options.trashItem(target).catch(cause => {
        throw failure('当前环境无法使用系统废纸篓', 503, { cause })
      })
    } finally {
      await rm(holder, { recursive: true, force: true })
    }
  }

  /** Removes what a crash left here, copies of files that are still in their projects. Removals wait for it. */
  sweep() {
    return (this.#swept ??= rm(this.#root, { recursive: true, force: true }).catch(error =>
      console.warn('[system-trash]', messageOf(error)),
    ))
  }

  /** Without room for a copy a second name has to do. The user can edit that, so nothing else may share its content. */
  async #lend(path: string, place: string, project: string) {
    const { store, files } = this.#options
    const { diskPath, blob = null } = await files.locate(path, project)
    const sharing = await store.all('SELECT 1 FROM workspace_files WHERE blob = ? LIMIT 2', blob)
    if (!diskPath || sharing.length > 1 || (await stat(diskPath)).nlink > 1) return false
    await rm(place, { force: true })
    return link(diskPath, place).then(
      () => true,
      () => false,
    )
  }

  async #stage(target: string, project: string, items: readonly Item[]) {
    const { store, files } = this.#options
    const placeOf = portablePlaces()
    const places = new Map(items.map(({ path }) => [path, join(target, ...placeOf(path).split('/'))]))
    const isFile = ({ mime }: Item) => mime !== FOLDER_MIME
    const folders = items.map(item =>
      isFile(item) ? dirname(places.get(item.path)!) : places.get(item.path)!,
    )
    for (const folder of new Set([target, ...folders])) await mkdir(folder, { recursive: true, mode: 0o700 })

    const staged: string[] = []
    await inParallel(items.filter(isFile), async ({ path }) => {
      const place = places.get(path)!
      try {
        await files.copyTo(path, place, project)
      } catch (error) {
        // only what the store itself doesn't find is missing; any other failure keeps the files in their project
        if (statusOf(error) === 404) return console.warn('[system-trash] MISSING_SOURCE_SKIPPED', path)
        if (!isDiskFull(error) || !(await this.#lend(path, place, project))) throw error
      }
      staged.push(path)
    })
    if (!staged.length) return
    const metadata = await readAssetMetadata(store, { project }, staged)
    const file = join(target, `.quorvex-asset-metadata-${crypto.randomUUID()}.json`)
    const record = { version: 1, files: Object.fromEntries(metadata) }
    await writeFile(file, JSON.stringify(record), { flag: 'wx', mode: 0o600 })
  }
}

/** Short, and not hidden from the user, who looks for it in the trash. */
const itemName = (name: string) =>
  portableName(name.slice(0, 80).replace(/^[.\s]+|[.\s]+$/g, '') || 'Quorvex')
