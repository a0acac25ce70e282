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
    if ((error as { errcode?: number }).errcode === 5) return false // SQLITE_BUSY
    throw error
  }
  held.push(file) // a collected handle would let go of the lock
  return true
}

const held: DatabaseSync[] = []
