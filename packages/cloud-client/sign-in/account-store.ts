import { existsSync } from 'node:fs'
import { mkdir, readFile, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import type { KeyProtection } from '#cloud-client/text-providers'
import { createQueue } from '#contracts/in-turn'
import { OAUTH_PROVIDER_IDS } from '#contracts/models/text-models'
import { writeFileAtomic } from '#runtime-core/atomic-file'
import { type ModelOAuthAccount, unreadableAccounts } from './account.ts'
import { readLegacyCodexAccounts } from './legacy-codex.ts'

export type AccountStoreOptions = {
  /** The data directory. */
  directory: string
  keys: KeyProtection
  /** Reads files from the time before the accounts had a key of their own. */
  olderKeys?: Pick<KeyProtection, 'decrypt'>
}

const accountsFile = z.object({
  legacyCodexImported: z.boolean().catch(false),
  defaultAccounts: z.record(z.string(), z.string()).catch({}),
  accounts: z.array(
    z.looseObject({
      id: z.string().min(1),
      provider: z.enum(OAUTH_PROVIDER_IDS),
      credential: z.looseObject({ type: z.literal('oauth') }),
    }),
  ),
})

/** The vendors' accounts in their one encrypted file. Whoever changes a member saves. */
export class AccountStore {
  accounts = new Map<string, ModelOAuthAccount>()
  /** Reference keys, by owner and vendor. */
  defaults: Record<string, string> = {}
  readonly #options: AccountStoreOptions
  readonly #folder: string
  readonly #file: string
  #loading?: Promise<void>
  readonly #inTurn = createQueue()

  constructor(options: AccountStoreOptions) {
    this.#options = options
    this.#folder = join(options.directory, 'oauth')
    this.#file = join(this.#folder, 'models.enc')
  }

  /** Reads the file once. A failure is tried again, since the system's protection may come back. */
  ready() {
    return (this.#loading ??= this.#load(false))
  }

  /** For a new sign-in: what can't be read for good is set aside, or nobody could ever sign in again. */
  async readyForSignIn() {
    await this.ready().catch(async () => {
      await this.#options.keys.encrypt('probe') // fails while the protection is merely unavailable
      await (this.#loading ??= this.#load(true))
    })
  }

  /** Writes all as it is then, after the writes that were asked for before. */
  save() {
    return this.#inTurn(async () => {
      const state = {
        version: 2,
        legacyCodexImported: true,
        defaultAccounts: this.defaults,
        accounts: [...this.accounts.values()],
      }
      const bytes = await this.#options.keys.encrypt(JSON.stringify(state))
      await mkdir(this.#folder, { recursive: true, mode: 0o700 })
      await writeFileAtomic(this.#file, bytes)
    })
  }

  /** Once all that was asked for is written. */
  settled() {
    return this.#inTurn.idle()
  }

  async #load(giveUpUnreadable: boolean) {
    try {
      const { stored, outdated } = await this.#read(giveUpUnreadable)
      const accounts = (stored?.accounts ?? []) as ModelOAuthAccount[]
      const legacy = stored?.legacyCodexImported ? [] : await this.#readLegacy(giveUpUnreadable)
      const added = legacy.filter(({ legacyKey }) => !accounts.some(known => known.legacyKey === legacyKey))
      this.accounts = new Map([...accounts, ...added].map(account => [account.id, account]))
      this.defaults = stored?.defaultAccounts ?? {}
      if (outdated || legacy.length) await this.save()
    } catch (error) {
      this.#loading = undefined
      throw error
    }
  }

  async #read(giveUpUnreadable: boolean) {
    if (!existsSync(this.#file)) return {}
    const opened = await this.#decrypt(await readFile(this.#file))
    try {
      return { stored: accountsFile.parse(JSON.parse(opened!.text)), outdated: opened!.outdated }
    } catch {
      if (!giveUpUnreadable) throw unreadableAccounts() // without its cause, which would quote tokens
      await rename(this.#file, `${this.#file}.unreadable-${Date.now()}`)
      return {}
    }
  }

  #readLegacy(giveUpUnreadable: boolean) {
    const reading = readLegacyCodexAccounts(this.#folder, async bytes => (await this.#decrypt(bytes))?.text)
    return giveUpUnreadable ? reading.catch(() => []) : reading
  }

  async #decrypt(bytes: Uint8Array) {
    const { keys, olderKeys } = this.#options
    for (const protection of [keys, olderKeys]) {
      const opened = await protection?.decrypt(bytes).catch(() => null)
      if (opened) return { text: opened.result, outdated: protection !== keys }
    }
  }
}
