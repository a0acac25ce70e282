import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import {
  closeSync,
  constants,
  existsSync,
  fchmodSync,
  fstatSync,
  fsyncSync,
  openSync,
  readFileSync,
  readSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { failure } from '#contracts/errors'
import type { DecryptedSecret, SecretStorage } from '#contracts/desktop/secret-storage'

export type CredentialProtection = 'local-key' | 'system'
type KeyName = 'cloud-session.key' | 'model-accounts.key'

export type SessionStorageOptions = {
  directory: string
  protection: CredentialProtection
  getSafeStorage: () => SecretStorage
  keyName?: KeyName
}

const KEY_NAMES: readonly string[] = ['cloud-session.key', 'model-accounts.key']
const KEY_BYTES = 32
/** Magic line, initialisation vector (12), authentication tag (16), then the ciphertext. */
const MAGIC = Buffer.from('quor-session-local-v1\n', 'latin1')
const TAG_OFFSET = MAGIC.length + 12
const TEXT_OFFSET = TAG_OFFSET + 16

/**
 * One secret text, encrypted on disk: under a random key in a file beside it, or by the operating system. What
 * was written with the key file stays readable after a change to the system's protection.
 */
export class SessionStorage {
  readonly protection: CredentialProtection
  readonly getSafeStorage: () => SecretStorage
  readonly keyFile: string
  readonly file: string
  readonly #directory: string

  constructor({
    directory,
    protection,
    getSafeStorage,
    keyName = 'cloud-session.key',
  }: SessionStorageOptions) {
    if (protection !== 'local-key' && protection !== 'system') throw failure('登录凭证保护方式无效')
    if (!KEY_NAMES.includes(keyName)) throw failure('登录密钥文件无效')
    this.protection = protection
    this.getSafeStorage = getSafeStorage
    this.keyFile = join(directory, keyName)
    this.file = join(directory, 'cloud-session.enc')
    this.#directory = directory
  }

  exists() {
    return existsSync(this.file)
  }

  async restore() {
    return this.decrypt(readFileSync(this.file))
  }

  async encrypt(text: string): Promise<Uint8Array> {
    if (this.protection === 'system') {
      const system = this.getSafeStorage()
      if (!(await system.available())) throw failure('系统凭证保护暂不可用')
      return system.encrypt(text)
    }
    const vector = randomBytes(12)
    const cipher = createCipheriv('aes-256-gcm', this.localKey(true), vector).setAAD(MAGIC)
    const secret = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
    return Buffer.concat([MAGIC, vector, cipher.getAuthTag(), secret])
  }

  /** Null when the configured protection can't read the bytes. */
  async decrypt(bytes: Uint8Array): Promise<DecryptedSecret | null> {
    if (MAGIC.equals(bytes.subarray(0, MAGIC.length))) {
      if (bytes.length < TEXT_OFFSET) throw failure('登录凭证文件无效')
      const vector = bytes.subarray(MAGIC.length, TAG_OFFSET)
      const decipher = createDecipheriv('aes-256-gcm', this.localKey(), vector)
        .setAAD(MAGIC)
        .setAuthTag(bytes.subarray(TAG_OFFSET, TEXT_OFFSET))
      const text = Buffer.concat([decipher.update(bytes.subarray(TEXT_OFFSET)), decipher.final()])
      return { result: text.toString('utf8'), shouldReEncrypt: this.protection === 'system' }
    }
    if (this.protection === 'local-key') return null
    const system = this.getSafeStorage()
    return (await system.available()) ? system.decrypt(bytes) : null
  }

  commit(bytes: Uint8Array) {
    const temporary = `${this.file}.tmp`
    writeFileSync(temporary, bytes, { mode: 0o600, flush: true })
    renameSync(temporary, this.file)
    flushFolder(this.#directory)
  }

  /** The new file is in place: a key file that only older files needed can go. */
  committed() {
    if (this.protection === 'system') rmSync(this.keyFile, { force: true })
  }

  discard() {
    rmSync(`${this.file}.tmp`, { force: true })
  }

  /** Tries all three files before it reports the first failure. */
  clear() {
    const failures: unknown[] = []
    for (const path of [this.file, `${this.file}.tmp`, this.keyFile]) {
      try {
        rmSync(path, { force: true })
      } catch (error) {
        failures.push(error)
      }
    }
    if (failures.length) throw failures[0]
  }

  localKey(create = false) {
    if (create && !existsSync(this.keyFile)) createKey(this.keyFile)
    const handle = openSync(this.keyFile, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0))
    try {
      const stat = fstatSync(handle)
      if (!stat.isFile() || stat.size !== KEY_BYTES || (process.getuid && stat.uid !== process.getuid())) {
        throw failure('登录密钥文件无效')
      }
      if (process.platform !== 'win32' && (stat.mode & 0o777) !== 0o600) fchmodSync(handle, 0o600)
      const key = Buffer.alloc(KEY_BYTES)
      readSync(handle, key, 0, KEY_BYTES, 0)
      return key
    } finally {
      closeSync(handle)
    }
  }
}

function createKey(path: string) {
  try {
    writeFileSync(path, randomBytes(KEY_BYTES), { flag: 'wx', mode: 0o600, flush: true })
  } catch (error) {
    // another writer was first: its key serves both
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
  }
}

/** A rename is on disk only once its folder is; Windows can't open folders and doesn't need it. */
function flushFolder(path: string) {
  if (process.platform === 'win32') return
  const handle = openSync(path, 'r')
  try {
    fsyncSync(handle)
  } finally {
    closeSync(handle)
  }
}
