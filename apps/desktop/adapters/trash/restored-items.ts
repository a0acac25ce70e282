import { mkdir, readdir, rename } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { LocalStore } from '#adapters/store/local-store'

/** What the user has been told of, in the table of single values. */
const KNOWN = 'restored-items'
const MOVED_AT = / \d{4}-\d\d-\d\d \d\d\.\d\d\.\d\d$/

/**
 * The folders from which things go to the system's trash. "Restore" brings them back there, so nothing is ever removed
 * from them, and the user hears of what has come back. They stay when they are empty: some desktops put nothing back
 * into a folder that has gone.
 */
export class RestoredItems {
  readonly #store: LocalStore
  readonly #folders: string[]
  readonly #leaving = new Set<string>()
  #lastMove = 0

  /** `folder` is one that the user finds. Where it can't be used, as from another disk, one beside the data must do. */
  constructor(store: LocalStore, folder: string) {
    this.#store = store
    this.#folders = [folder, join(store.directory, 'restored')]
  }

  /** Has `work` take a thing away from there. Each has a name of its own, so that all of them can come back. */
  async passOn(item: string, work: (place: string) => Promise<void>) {
    this.#lastMove = Math.max(Date.now(), this.#lastMove + 1000)
    const time = new Date(this.#lastMove).toLocaleString('sv').replaceAll(':', '.')
    let refused: unknown
    for (const folder of this.#folders) {
      const place = join(folder, [basename(item), time].join(' '))
      this.#leaving.add(place)
      try {
        await mkdir(folder, { recursive: true, mode: 0o700 })
        await rename(item, place)
      } catch (error) {
        refused ??= error
        continue
      }
      return work(place).finally(() => this.#leaving.delete(place))
    }
    throw refused
  }

  /** Where the user finds what has come back since they last heard of it. */
  async news() {
    const known = await this.#store.get<{ value: string }>(
      'SELECT value FROM desktop_meta WHERE key = ?',
      KNOWN,
    )
    const seen: string[] = JSON.parse(known?.value ?? '[]')
    const news = (await this.#present()).filter(place => !seen.includes(place))
    return news.length > 1 ? dirname(news[0]!) : news[0]
  }

  async settle() {
    const present = JSON.stringify(await this.#present())
    await this.#store.run('INSERT OR REPLACE INTO desktop_meta VALUES (?, ?)', KNOWN, present)
  }

  async #present() {
    const present = []
    for (const folder of this.#folders)
      for (const name of await readdir(folder).catch(() => []))
        if (MOVED_AT.test(name)) present.push(join(folder, name))
    return present.filter(place => !this.#leaving.has(place))
  }
}
