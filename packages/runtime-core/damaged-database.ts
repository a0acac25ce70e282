import { rename } from 'node:fs/promises'

/** SQLITE_CORRUPT and SQLITE_NOTADB, in all their kinds, however deep a library has wrapped them. */
export function isDamagedDatabase(error: unknown): boolean {
  if (!(error instanceof Error)) return false
  const { errcode = 0, cause } = error as Error & { errcode?: number }
  return [11, 26].includes(errcode & 0xff) || isDamagedDatabase(cause)
}

/** Gives a closed database another name, so that a new one can take its place. */
export async function setDatabaseAside(path: string) {
  const aside = `${path}.damaged-${new Date().toISOString().slice(0, 19).replaceAll(':', '-')}`
  await rename(path, aside)
  for (const ending of ['-wal', '-shm']) await rename(path + ending, aside + ending).catch(() => {}) // often there is none
  console.warn('[database] A damaged database is kept in', aside)
}
