import { rmSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'

/**
 * Takes a lock that belongs to this process: the system takes it back when the process ends, however it ends.
 * Answers false while another process holds it.
 */
export function holdProcessLock(path: string): boolean {
  const file = new DatabaseSync(path, { timeout: 0 })
  try {
    file.exec('BEGIN EXCLUSIVE')
  } catch (error) {
    file.close()
    const { errcode } = error as { errcode?: number }
    if (errcode === 5) return false // SQLITE_BUSY
    if (errcode !== 11 && errcode !== 26) throw error // SQLITE_CORRUPT, SQLITE_NOTADB
    rmSync(path) // nobody can hold what is no database, and there is nothing in it
    return holdProcessLock(path)
  }
  held.push(file) // a collected handle would let go of the lock
  return true
}

const held: DatabaseSync[] = []
