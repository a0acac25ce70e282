import { readFileSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { dirname, isAbsolute } from 'node:path'
import { failure } from '#contracts/errors'
import { createQueue } from '#contracts/in-turn'
import { isRecord, type JsonRecord } from '#contracts/json'
import { writeFileAtomic } from '#runtime-core/atomic-file'

/** What one account has allowed on this device. */
export type AccessEntry = { enabled?: boolean; grantedAt?: string; directory?: string }

/** Fields that we don't know are kept, here and in the entries. */
type ComputerAccessGrant = JsonRecord & { accounts: Record<string, AccessEntry> }

const PAUSED = '此设备设置无法读取，已暂停此设备操作。请修复设置后重试，原文件已保留。'

/** The file of grants. One that can't be understood allows nothing, and stays as it is for the user to repair. */
export class AccessGrants {
  #path: string
  #grant: ComputerAccessGrant = { accounts: {} }
  #paused = true
  #inTurn = createQueue()

  constructor(path: string) {
    this.#path = path
    this.rereadIfPaused()
  }

  /** Why nothing is allowed now, if so. */
  get error() {
    return this.#paused ? PAUSED : undefined
  }

  entry(account: string): AccessEntry {
    return this.#grant.accounts[account] ?? {}
  }

  rereadIfPaused() {
    const grant = this.#paused && readGrant(this.#path)
    if (!grant) return
    this.#grant = grant
    this.#paused = false
  }

  /** A change holds once it is written; taking access away holds at once, also when it can't be written. */
  async change(account: string, fields: AccessEntry) {
    this.rereadIfPaused()
    if (this.#paused) throw failure(PAUSED, 409)
    const changed = () => ({
      ...this.#grant,
      accounts: { ...this.#grant.accounts, [account]: { ...this.entry(account), ...fields } },
    })
    const revokes = fields.enabled === false
    if (revokes) this.#grant = changed()

    await this.#inTurn(async () => {
      if (revokes) this.#grant = changed() // a grant may have been on its way to the disk
      await mkdir(dirname(this.#path), { recursive: true, mode: 0o700 })
      await writeFileAtomic(this.#path, JSON.stringify(changed()))
      this.#grant = changed()
    })
  }
}

function readGrant(path: string): ComputerAccessGrant | null {
  try {
    const file: unknown = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(readFileSync(path)))
    if (!isRecord(file)) return null
    const { accounts = {} } = file
    return isRecord(accounts) && Object.values(accounts).every(isEntry)
      ? ({ ...file, accounts } as ComputerAccessGrant)
      : null
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT' ? { accounts: {} } : null
  }
}

function isEntry(entry: unknown) {
  if (!isRecord(entry)) return false
  const { enabled = false, directory } = entry
  const isFolderPath = typeof directory === 'string' && isAbsolute(directory) && !directory.includes('\0')
  return typeof enabled === 'boolean' && (directory === undefined || isFolderPath)
}
