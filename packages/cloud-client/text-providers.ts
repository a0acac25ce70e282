import { failure } from '#contracts/errors'
import { recordOf, type JsonRecord } from '#contracts/json'
import { mapAsync } from '#contracts/sequential'
import type { PublicTextModel, PublicTextProvider, TextProvider } from '#contracts/models/text-models'
import {
  type ProviderConnection,
  publicModels,
  publicProvider,
  readConnection,
  readProvider,
} from './provider-record.ts'
import type { AccountRequests } from './sign-in/account-requests.ts'

/** Where the providers are kept: one file for the user, and copies that older projects may hold. */
export type ProviderFile = {
  /** Null where there is no file. */
  read(project?: string): Promise<Uint8Array | null>
  write(bytes: Uint8Array): Promise<void>
  /** The other projects that hold a copy, the newest first. */
  otherProjects(): Promise<string[]>
  /** One change of the file: nobody else's change comes between its reading and its writing. */
  change<Result>(work: () => Promise<Result>): Promise<Result>
}

/** Keeps keys unreadable on disk. */
export type KeyProtection = {
  encrypt(text: string): Promise<Uint8Array>
  /** Null when the bytes can't be read on this machine. */
  decrypt(bytes: Uint8Array): Promise<{ result: string } | null>
}

/** Completes a provider that uses an account at its vendor; fails where that account can't be used. */
type ResolveTextProvider = AccountRequests['restoreProvider']

/** A provider as the file holds it, checked, with members that only newer versions know. */
type StoredProvider = JsonRecord & { id: string; apiKey?: string }

const PROVIDER_LIMIT = 300
const PROTECTED = 'quor-protected:'

/** The user's own text providers. Their keys are encrypted in the file and leave the main process never. */
export class TextProviders {
  readonly #file: ProviderFile
  readonly #protection: KeyProtection
  readonly #resolve: ResolveTextProvider

  constructor(file: ProviderFile, protection: KeyProtection, resolveTextProvider: ResolveTextProvider) {
    this.#resolve = resolveTextProvider
    this.#file = file
    this.#protection = protection
  }

  async list(): Promise<PublicTextProvider[]> {
    const records = await this.#records()
    return mapAsync(records, async record => publicProvider(await this.#open(record)))
  }

  async models(): Promise<PublicTextModel[]> {
    return (await this.list()).flatMap(publicModels)
  }

  /** Who holds which key: an account that is among them is in use. */
  async keys() {
    return mapAsync(await this.#records(), async ({ id, apiKey = '' }) => ({
      id,
      apiKey: await this.#reveal(apiKey),
    }))
  }

  /** With its key, which is empty when this machine can't read it, or when it is another user's account. */
  async find(id: unknown): Promise<TextProvider | null> {
    const record = (await this.#records()).find(stored => stored.id === id)
    return record ? this.#open(record) : null
  }

  /** Adds a provider or replaces the one with its id. Without a key, the stored one stays. */
  async save(input: unknown): Promise<PublicTextProvider> {
    const provider = readProvider(input)
    const apiKey = await this.#protect(provider.apiKey)
    if (!apiKey && !(await this.find(provider.id))?.apiKey) throw failure('请填写 API Key')
    return this.#change(records => {
      const index = records.findIndex(({ id }) => id === provider.id)
      const stored = records[index]
      if (!apiKey) assertSameOrigin(provider.apiUrl, stored?.apiUrl)
      if (!stored && records.length >= PROVIDER_LIMIT) throw failure('最多添加 300 个供应商')
      records.splice(stored ? index : records.length, 1, { ...provider, apiKey: apiKey || stored!.apiKey })
      return { ...publicProvider(provider), hasKey: true }
    })
  }

  async remove(input: unknown) {
    const id = String(input ?? '').trim()
    return this.#change(records => {
      const index = records.findIndex(stored => stored.id === id)
      if (index < 0) throw failure('供应商不存在', 404)
      records.splice(index, 1)
      return { id }
    })
  }

  /**
   * Settings that the user is still trying out. What they leave open comes from the stored provider of the same id,
   * and its key too, as long as it would go to the same service.
   */
  async connection(input: unknown): Promise<ProviderConnection> {
    const tried = recordOf(input)
    const stored = await this.find(typeof tried.id === 'string' ? tried.id.trim() : '')
    const { apiUrl, protocol, compat, oauthProvider } = stored ?? {}
    const connection = readConnection({
      ...tried,
      apiUrl: tried.apiUrl || apiUrl,
      protocol: tried.protocol || protocol,
      compat: tried.compat ?? compat,
      oauthProvider,
    })
    if (connection.apiKey || !stored?.apiKey) return this.#resolve(connection)
    assertSameOrigin(connection.apiUrl, stored.apiUrl)
    return this.#resolve({ ...connection, apiKey: stored.apiKey })
  }

  /** Takes over what a project's own copy holds, before the project goes. */
  async keepBeforeRemoval(project: string) {
    const bytes = await this.#file.read(project)
    const kept = bytes ? newIn(readFile(bytes).records, await this.#records()) : []
    if (kept.length) await this.#change(records => records.push(...newIn(kept, records)))
  }

  async #records(): Promise<StoredProvider[]> {
    const bytes = await this.#file.read()
    if (bytes) return readFile(bytes).records
    const gathered = await this.#gather()
    return gathered.length ? this.#change(records => records) : gathered
  }

  /** What other projects hold; of records with the same id, the newest. */
  async #gather() {
    const records: StoredProvider[] = []
    for (const project of await this.#file.otherProjects()) {
      try {
        records.push(...newIn(readFile((await this.#file.read(project))!).records, records))
      } catch {
        // a copy that can't be read must not hide the others
      }
    }
    return records
  }

  #change<Result>(work: (records: StoredProvider[]) => Result): Promise<Result> {
    return this.#file.change(async () => {
      const bytes = await this.#file.read()
      const { records, others } = bytes ? readFile(bytes) : { records: await this.#gather(), others: [] }
      const result = work(records)
      const providers = await mapAsync(records, async record => ({
        ...record,
        apiKey: await this.#protect(record.apiKey),
      }))
      await this.#file.write(Buffer.from(JSON.stringify({ providers: [...providers, ...others] })))
      return result
    })
  }

  async #protect(key = '') {
    if (!key || key.startsWith(PROTECTED)) return key
    return PROTECTED + Buffer.from(await this.#protection.encrypt(key)).toString('base64')
  }

  async #open({ apiKey = '', ...record }: StoredProvider): Promise<TextProvider> {
    const provider = { ...readProvider(record), apiKey: await this.#reveal(apiKey) }
    // one account that can't be used must not hide the other providers
    return this.#resolve(provider).catch(() => ({ ...provider, apiKey: '' }))
  }

  async #reveal(key: string) {
    if (!key.startsWith(PROTECTED)) return key
    try {
      const secret = await this.#protection.decrypt(Buffer.from(key.slice(PROTECTED.length), 'base64'))
      return secret?.result ?? ''
    } catch {
      return '' // the provider stays in the list, so that its key can be entered again
    }
  }
}

/** The records that are understood, and `others`, as a newer version may write them: those are kept as they are. */
function readFile(bytes: Uint8Array) {
  const records: StoredProvider[] = []
  const others: unknown[] = []
  for (const record of listIn(bytes))
    if (isUnderstood(record) && newIn([record], records).length) records.push(record)
    else others.push(record)
  return { records, others }
}

/** A file that is no list of providers is left alone: writing it anew would lose what it holds. */
function listIn(bytes: Uint8Array): unknown[] {
  try {
    const { providers } = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes))
    if (Array.isArray(providers)) return providers
    throw new Error('No list')
  } catch (cause) {
    throw failure('供应商设置无法读取，原文件已保留，请修复设置后重试', 409, { cause })
  }
}

function isUnderstood(record: unknown): record is StoredProvider {
  try {
    const { apiKey = '', ...provider } = record as StoredProvider
    return typeof apiKey === 'string' && readProvider(provider).id === provider.id
  } catch {
    return false
  }
}

const newIn = (records: StoredProvider[], present: StoredProvider[]) =>
  records.filter(({ id }) => !present.some(other => other.id === id))

/** A stored key goes to no other service than the one it was given for. */
function assertSameOrigin(address: string, stored: unknown) {
  if (URL.parse(address)?.origin !== URL.parse(String(stored))?.origin)
    throw failure('API 地址已更换，请重新填写 API Key')
}
