import { mkdir, readdir, readFile, rm, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { failure } from '#contracts/errors'
import type { ArchiveTranslations, ShowcaseCatalog } from '#contracts/library/library-records'
import { writeFileAtomic } from '#runtime-core/atomic-file'
import { discardBody, readLimitedBytes } from '#runtime-core/http/response-body'
import { SingleFlight } from '#runtime-core/single-flight'
import {
  ID,
  PREFIX,
  type ShowcaseDetail,
  unavailable,
  validateDetail,
  validateSearchIndex,
  validateShowcase,
  validateTranslations,
  VERSION,
} from './showcase-schema.ts'

export type ShowcaseContentOptions = {
  directory: string
  fetchFile: (path: string, signal: AbortSignal) => Promise<Response>
}

/** One document: its name in the cache, its path at the cloud, its largest size and its rules. */
type Source<Content> = {
  file: string
  remote: string
  mebibytes: number
  validate: (document: unknown) => Content
}

const FRESH_MS = 60_000
const LONGEST_READ_MS = 12_000

const catalogSource = {
  file: 'current.json',
  remote: `${PREFIX}/current.json`,
  mebibytes: 4,
  validate: validateShowcase,
}
const translationsSource = {
  file: 'archive-translations.json',
  remote: '/library-content/archive/translations.json',
  mebibytes: 2,
  validate: validateTranslations,
}

/** A checked copy of the showcase on this device, which goes on answering while the cloud doesn't. */
export class ShowcaseContent {
  #options: ShowcaseContentOptions
  #current: ShowcaseCatalog | null = null
  #checked = 0
  #pending: Promise<ShowcaseCatalog> | undefined
  #reads = new SingleFlight<ShowcaseDetail>()
  /** Megabytes that every search needs. */
  #index: { of: ShowcaseCatalog; content: ShowcaseCatalog } | undefined
  #overlays: ArchiveTranslations | undefined
  #overlayChecked = 0

  constructor(options: ShowcaseContentOptions) {
    this.#options = options
  }

  /** Never asks the cloud. */
  async cachedCatalog() {
    const stored = this.#current ?? (await this.#stored(catalogSource))
    return (this.#current ??= stored)
  }

  catalog(force = false) {
    return (this.#pending ??= this.#check(force).finally(() => (this.#pending = undefined)))
  }

  async detail(version: string, id: string) {
    if (!VERSION.test(version) || !ID.test(id)) throw failure('作品不存在', 404)
    const file = `${version}/films/${id}.json`
    return this.#reads.run(file, () =>
      this.#ofRelease(file, 2, document => validateDetail(document, version, id)),
    )
  }

  /** The catalogue with every film's prompt. */
  async searchCatalog() {
    const current = await this.catalog()
    if (this.#index?.of === current) return this.#index.content
    const validate = (document: unknown) => validateSearchIndex(document, current)
    const content = await this.#ofRelease(`${current.version}/search.json`, 16, validate)
    this.#index = { of: current, content }
    return content
  }

  /** Never fails: prompts can be read without them. */
  async archiveTranslations(): Promise<ArchiveTranslations> {
    if (Date.now() - this.#overlayChecked < FRESH_MS) return this.#overlays ?? {}
    this.#overlays ??= (await this.#stored(translationsSource))?.items
    this.#overlays = (await this.#download(translationsSource).catch(() => null))?.items ?? this.#overlays
    this.#overlayChecked = Date.now()
    return this.#overlays ?? {}
  }

  async #check(force: boolean) {
    const known = await this.cachedCatalog()
    if (known && !force && Date.now() - this.#checked < FRESH_MS) return known
    try {
      this.#current = await this.#download(catalogSource)
      await this.#prune(this.#current.version).catch(() => {}) // the next release tries again
    } catch (cause) {
      if (!this.#current) throw unavailable(cause)
    }
    this.#checked = Date.now()
    return this.#current
  }

  /** What a release holds never changes. */
  async #ofRelease<Content>(file: string, mebibytes: number, validate: Source<Content>['validate']) {
    const source = { file, remote: `${PREFIX}/releases/${file}`, mebibytes, validate }
    return (await this.#stored(source)) ?? this.#download(source)
  }

  async #stored<Content>({ file, validate }: Source<Content>) {
    try {
      return validate(JSON.parse(await readFile(join(this.#options.directory, file), 'utf8')))
    } catch {
      return null // missing or spoilt: it is downloaded again
    }
  }

  async #download<Content>({ file, remote, mebibytes, validate }: Source<Content>) {
    const document = await this.#readRemote(remote, mebibytes * 1024 * 1024).catch(cause => {
      throw unavailable(cause)
    })
    const content = validate(document)
    const path = join(this.#options.directory, file)
    await mkdir(dirname(path), { recursive: true, mode: 0o700 })
    await writeFileAtomic(path, JSON.stringify(document))
    return content
  }

  async #readRemote(path: string, limit: number): Promise<unknown> {
    const reply = await this.#options.fetchFile(path, AbortSignal.timeout(LONGEST_READ_MS))
    if (!reply.ok || !/application\/json/i.test(reply.headers.get('content-type') ?? '')) {
      await discardBody(reply)
      throw unavailable()
    }
    return JSON.parse(String(await readLimitedBytes(reply, limit, unavailable)))
  }

  /** Two earlier releases stay, for pages that still show them. */
  async #prune(keep: string) {
    const { directory } = this.#options
    const others = (await readdir(directory, { withFileTypes: true }))
      .filter(entry => entry.isDirectory() && VERSION.test(entry.name) && entry.name !== keep)
      .map(entry => join(directory, entry.name))
    const dated = await Promise.all(
      others.map(async folder => ({ folder, at: (await stat(folder)).mtimeMs })),
    )
    for (const { folder } of dated.sort((one, other) => other.at - one.at).slice(2))
      await rm(folder, { recursive: true, force: true })
  }
}
