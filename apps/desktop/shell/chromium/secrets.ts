import { createCipheriv, createDecipheriv, randomBytes, randomUUID } from 'node:crypto'
import { linkSync, openSync, closeSync, fsyncSync, readFileSync, rmSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import type { SecretStorage } from '#contracts/desktop/secret-storage'

/** Where a key lies that secrets are encrypted with. The stored bytes begin with the name of theirs. */
export type KeyKeeper = { name: 'ring' | 'file'; key(): Promise<Buffer> }

// a stored secret: the keeper's name, the initialisation vector, the tag, the encrypted text
const IV_START = 10
const TAG_START = IV_START + 12
const SECRET_START = TAG_START + 16

/** The keeper that comes first and works encrypts; whatever one of them encrypted can be read. */
export function createSecretStorage(keepers: KeyKeeper[]): SecretStorage {
  async function preferredKey() {
    for (const keeper of keepers) {
      const key = await keeper.key().catch(() => null) // a key ring that is missing or locked: the next one
      if (key) return { keeper, key }
    }
    return null
  }

  return {
    available: async () => (await preferredKey()) !== null,
    async encrypt(text) {
      const preferred = await preferredKey()
      if (!preferred) throw new Error('No key can be kept on this device.')
      const header = headerOf(preferred.keeper)
      const iv = randomBytes(TAG_START - IV_START)
      const cipher = createCipheriv('aes-256-gcm', preferred.key, iv).setAAD(header)
      const secret = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([header, iv, cipher.getAuthTag(), secret])
    },
    async decrypt(given) {
      const bytes = Buffer.from(given)
      const header = bytes.subarray(0, IV_START)
      const keeper = keepers.find(candidate => headerOf(candidate).equals(header))
      if (!keeper || bytes.length < SECRET_START) throw new Error('These bytes are no secret of this app.')
      const iv = bytes.subarray(IV_START, TAG_START)
      const decipher = createDecipheriv('aes-256-gcm', await keeper.key(), iv)
      decipher.setAAD(header).setAuthTag(bytes.subarray(TAG_START, SECRET_START))
      const result = Buffer.concat([
        decipher.update(bytes.subarray(SECRET_START)),
        decipher.final(),
      ]).toString('utf8')
      return { result, shouldReEncrypt: (await preferredKey())?.keeper !== keeper }
    },
  }
}

/** A key in the system's key ring, which only the signed-in user can open. */
export function ringKeeper(service: string): KeyKeeper {
  return keeper('ring', async () => {
    const { AsyncEntry } = await import('@napi-rs/keyring')
    // the kernel's own ring, the package's other choice, forgets at every start of the system
    const entry = new AsyncEntry(service, 'secret-key', { linux: { store: 'secret-service' } })
    const stored = await entry.getSecret()
    if (stored) return Buffer.from(stored)
    const key = randomBytes(32)
    await entry.setSecret(key)
    return key
  })
}

/** A key in a file that only the user may read. */
export function fileKeeper(folder: string): KeyKeeper {
  return keeper('file', async () => {
    const path = join(folder, 'secret.key')
    try {
      createKeyFile(path)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
    return readFileSync(path)
  })
}

/** Whole or absent: half a key would lock every secret away. */
function createKeyFile(path: string) {
  const draft = `${path}.${randomUUID()}`
  const file = openSync(draft, 'wx', 0o600)
  try {
    writeSync(file, randomBytes(32))
    fsyncSync(file)
    linkSync(draft, path)
  } finally {
    closeSync(file)
    rmSync(draft)
  }
}

/** Asks for the key once, and again only after a failure. */
function keeper(name: KeyKeeper['name'], find: () => Promise<Buffer>): KeyKeeper {
  let found: Promise<Buffer> | null = null
  return {
    name,
    key() {
      found ??= find().catch((error: unknown) => {
        found = null
        throw error
      })
      return found
    },
  }
}

const headerOf = ({ name }: KeyKeeper) => Buffer.from(`quor-${name}\n`)
