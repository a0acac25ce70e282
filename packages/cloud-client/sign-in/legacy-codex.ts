import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import { VENDOR_ORIGINS } from '#contracts/models/vendor-addresses'
import { LEGACY_CODEX_KEY, type ModelOAuthAccount, unreadableAccounts } from './account.ts'

const needed = z.string().min(1)
const optional = needed.optional().catch(undefined)
const legacyFile = z.object({
  accounts: z.array(
    z.object({
      id: needed,
      chatgptAccountId: needed,
      accessToken: needed,
      refreshToken: needed,
      expiresAt: z.number().catch(0),
      apiUrl: needed.catch(`${VENDOR_ORIGINS.chatGpt}/backend-api`),
      owner: optional,
      label: optional,
      email: optional,
    }),
  ),
})

/** The Codex accounts that an earlier version kept in a file of their own, which is only ever read. */
export async function readLegacyCodexAccounts(
  folder: string,
  decrypt: (bytes: Uint8Array) => Promise<string | undefined>,
): Promise<ModelOAuthAccount[]> {
  const file = ['codex.enc', 'codex.json'].map(name => join(folder, name)).find(existsSync)
  if (!file) return []
  const bytes = await readFile(file)
  const text = file.endsWith('.enc') ? await decrypt(bytes) : bytes.toString()
  return parse(text).accounts.map(old => ({
    id: old.id,
    provider: 'codex',
    apiUrl: old.apiUrl,
    owner: old.owner,
    label: old.label ?? old.email,
    legacyKey: LEGACY_CODEX_KEY + old.id,
    credential: {
      type: 'oauth',
      access: old.accessToken,
      refresh: old.refreshToken,
      expires: old.expiresAt,
      accountId: old.chatgptAccountId,
    },
  }))
}

function parse(text = '') {
  try {
    return legacyFile.parse(JSON.parse(text))
  } catch {
    throw unreadableAccounts() // without its cause, which would quote tokens
  }
}
