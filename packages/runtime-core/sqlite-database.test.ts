/*
 * Runs the database handle against a real SQLite file in a fresh temporary folder, mainly to pin
 * down who waits for whom. Calls made inside a transaction's function run at once, recognised by
 * their async context; calls from outside queue until that whole transaction has ended. Rollbacks,
 * commit hooks and closing are checked against the same order.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { SqliteDatabase } from './sqlite-database.ts'

let folder: string
let database: SqliteDatabase

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'quor-sqlite-'))
  database = new SqliteDatabase(join(folder, 'test.sqlite'))
  await database.exec('CREATE TABLE notes (id TEXT PRIMARY KEY, size REAL)')
})
afterEach(async () => {
  await database.close()
  rmSync(folder, { recursive: true })
})

const add = (id: string) => database.run('INSERT INTO notes VALUES (?, 1)', id)
const ids = async () => (await database.all<{ id: string }>('SELECT id FROM notes')).map(row => row.id)

test('others wait for a whole transaction, and what it threw away was never there', async () => {
  const broken = database.transaction(async () => {
    await add('a')
    await pause(20)
    expect(await ids()).toEqual(['a'])
    throw new Error('no')
  })
  // Called outside the transaction's function, this read queues behind it and runs after the
  // rollback, while the read inside sees the uncommitted row.
  const seen = ids()
  await expect(broken).rejects.toThrow('no')
  expect(await seen).toEqual([])
})

test('a nested failure undoes itself and its hooks only', async () => {
  const ran: string[] = []
  await database.transaction(async () => {
    await add('outer')
    database.afterCommit(() => ran.push('outer'))
    const nested = database.transaction(async () => {
      await add('inner')
      database.afterCommit(() => ran.push('inner'))
      // This savepoint is released without error, yet its row goes too when the one around it is
      // rolled back. The hook list shrinks from two entries to the one it had when `nested` began.
      await database.transaction(() => add('innermost'))
      throw new Error('no')
    })
    await expect(nested).rejects.toThrow('no')
    await database.transaction(() => add('second'))
    expect(ran).toEqual([])
  })
  expect(ran).toEqual(['outer'])
  expect(await ids()).toEqual(['outer', 'second'])
})

test('hooks may use the database, and never run after a rollback', async () => {
  let seen: string[] = []
  await database.transaction(async () => {
    await add('a')
    // Hooks run after COMMIT and outside the transaction's context, so this read takes a turn of
    // its own, and `transaction` waits for it.
    database.afterCommit(async () => (seen = await ids()))
  })
  expect(seen).toEqual(['a'])
  const undone = database.transaction(() => {
    database.afterCommit(() => (seen = []))
    throw new Error('no')
  })
  await expect(undone).rejects.toThrow('no')
  expect(seen).toEqual(['a'])
})

test('work that outlives its transaction is caught', async () => {
  let late: Promise<unknown> | undefined
  await database.transaction(() => {
    // The promise isn't returned, so the transaction commits first. The later `add` still carries
    // that transaction's context, now inactive, and is rejected instead of running on its own.
    late = pause(10).then(() => add('late'))
    late.catch(() => undefined)
  })
  await expect(late).rejects.toThrow('Database operation escaped its completed transaction')
  expect(await ids()).toEqual([])
})

test('closing waits for the running transaction and ends everything after it', async () => {
  const running = database.transaction(async () => {
    // Queueing here would never end: the close would wait for the transaction that awaits it.
    await expect(database.close()).rejects.toThrow('Cannot close the database inside a transaction')
    await pause(10)
    await add('a')
    return 'done'
  })
  await Promise.all([expect(running).resolves.toBe('done'), database.close()])
  await expect(ids()).rejects.toThrow('Database is closed')
})

test('refuses what would be stored as something else, and locks outside a transaction', async () => {
  // SQLite would store NaN as NULL without complaint.
  await expect(database.run('INSERT INTO notes VALUES (?, ?)', 'a', NaN)).rejects.toThrow(RangeError)
  await expect(database.lock('media:local')).rejects.toThrow('Business locks require a transaction')
  await database.transaction(async () => {
    await database.lockRow('notes', 'id', 'a')
    await expect(database.lockRow('notes; --', 'id', 'a')).rejects.toThrow('Invalid database identifier')
  })
  expect(() => database.afterCommit(() => undefined)).toThrow('Commit hooks require a transaction')
})
