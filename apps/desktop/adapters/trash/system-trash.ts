import { link, lstat, mkdir, readdir, rm, rmdir, stat, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { failure, messageOf, statusOf } from '#contracts/errors'
import { FOLDER_MIME } from '#contracts/workspace/workspace-tree'
import { flushFile } from '#runtime-core/atomic-file'
import { readAssetMetadata } from '#adapters/workspace/asset-metadata'
import type { LocalStore } from '#adapters/store/local-store'
import type { DesktopWorkspaceFiles } from '#adapters/workspace/workspace-files'
import { inParallel } from '#workspace-core/in-parallel'
import { portableName, portablePlaces } from './portable-places.ts'
import type { RestoredItems } from './restored-items.ts'

export type SystemTrashOptions = {
  store: LocalStore
  files: DesktopWorkspaceFiles
  restored: RestoredItems
  /** Moves something on this device into the operating system's trash. */
  trashItem(path: string): Promise<void>
}

type Item = { path: string; mime: string }

/** Earlier versions handed things over from folders without this, and "Restore" brings them back there. */
const STAGED = 'staged-'
const METADATA = '.quorvex-asset-metadata-'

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

  /** `assertCurrent` is the last moment to refuse the removal: what is in the trash can't be taken back. */
  async put(name: string, project: string, items: readonly Item[], assertCurrent?: () => Promise<unknown>) {
    await this.sweep()
    const holder = join(this.#root, STAGED + crypto.randomUUID())
    const target = join(holder, itemName(name))
    try {
      await this.#stage(target, project, items)
      await assertCurrent?.()
      await this.#handOver(target)
    } finally {
      await rm(holder, { recursive: true, force: true })
    }
  }

  /** Clears away what a crash left here. Removals wait for it. */
  sweep() {
    return (this.#swept ??= this.#clearAway().catch(error =>
      console.warn('[system-trash]', messageOf(error)),
    ))
  }

  async #clearAway() {
    for (const holder of await namesIn(this.#root)) {
      const folder = join(this.#root, holder)
      const isStaged = holder.startsWith(STAGED)
      for (const name of await namesIn(folder)) {
        const item = join(folder, name)
        if (!isStaged) await this.#options.restored.passOn(item, async () => {})
        else if (await holdsCopies(item))
          await this.#handOver(item).catch(error =>
            console.warn('[system-trash] PENDING_ITEM_DROPPED', messageOf(error)),
          )
      }
      // all that was staged is still in its project
      await (isStaged ? rm(folder, { recursive: true, force: true }) : rmdir(folder))
    }
  }

  #handOver(item: string) {
    const { restored, trashItem } = this.#options
    return restored.passOn(item, async place => {
      try {
        await trashItem(place)
      } catch (cause) {
        await rm(place, { recursive: true, force: true })
        throw failure('当前环境无法使用系统废纸篓', 503, { cause })
      }
    })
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

    const shared = await this.#sharedContents()
    const staged: string[] = []
    await inParallel(items.filter(isFile), async ({ path }) => {
      const place = places.get(path)!
      try {
        const { diskPath, blob } = await files.locate(path, project)
        const isOnlyOne = diskPath && blob && !shared.has(blob) && (await stat(diskPath)).nlink === 1
        // its content goes with it, so a second name does, which takes neither time nor room
        if (!isOnlyOne || !(await linked(diskPath, place))) {
          await files.copyTo(path, place, project)
          await flushFile(place)
        }
      } catch (error) {
        // only what the store itself doesn't find is missing; any other failure keeps the files in their project
        if (statusOf(error) !== 404) throw error
        return console.warn('[system-trash] MISSING_SOURCE_SKIPPED', path)
      }
      staged.push(path)
    })
    if (!staged.length) return
    const metadata = await readAssetMetadata(store, { project }, staged)
    const file = join(target, `${METADATA}${crypto.randomUUID()}.json`)
    const record = { version: 1, files: Object.fromEntries(metadata) }
    await writeFile(file, JSON.stringify(record), { flag: 'wx', mode: 0o600 })
  }

  /** The user can edit what is in the trash, which must not reach another file of the app. */
  async #sharedContents() {
    const rows = await this.#options.store.all<{ blob: string }>(
      'SELECT blob FROM workspace_files WHERE blob IS NOT NULL GROUP BY blob HAVING count(*) > 1',
    )
    return new Set(rows.map(row => row.blob))
  }
}

const namesIn = (folder: string) => readdir(folder).catch(() => [])

const linked = (source: string, place: string) =>
  link(source, place).then(
    () => true,
    () => false, // another disk, or one without links
  )

/** Whether anything is left without the second names of contents that are still in their projects. */
async function holdsCopies(item: string) {
  let copies = 0
  for (const entry of await readdir(item, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue
    const path = join(entry.parentPath, entry.name)
    if ((await lstat(path)).nlink > 1) await rm(path)
    else if (!entry.name.startsWith(METADATA)) copies++
  }
  return copies > 0
}

/** Short, and not hidden from the user, who looks for it in the trash. */
const itemName = (name: string) =>
  portableName(name.slice(0, 60).replace(/^[.\s]+|[.\s]+$/g, '') || 'Quorvex')
