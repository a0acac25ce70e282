import { AsyncLocalStorage } from 'node:async_hooks'
import { DatabaseSync } from 'node:sqlite'
import type { SQLInputValue, StatementResultingChanges, StatementSync } from 'node:sqlite'
import { createQueue } from '#contracts/in-turn'

export type SqlValue = SQLInputValue

type Transaction = { active: boolean; depth: number; afterCommit: (() => unknown)[] }

/**
 * The serialised handle on one database file. Outside a transaction every statement waits for its turn; a whole
 * transaction is one turn, however often its function awaits, so callers never see each other half done.
 */
export class SqliteDatabase {
  /** For stores that write SQL for more than one engine. */
  readonly dialect = 'sqlite'
  #engine: DatabaseSync
  #context = new AsyncLocalStorage<Transaction>()
  #exclusive = createQueue()
  #closed = false

  constructor(path: string) {
    this.#engine = new DatabaseSync(path)
  }

  all<Row = Record<string, unknown>>(sql: string, ...parameters: SqlValue[]) {
    return this.#statement(sql, parameters, statement => statement.all(...parameters) as Row[])
  }

  get<Row = Record<string, unknown>>(sql: string, ...parameters: SqlValue[]) {
    return this.#statement(sql, parameters, statement => statement.get(...parameters) as Row | undefined)
  }

  run(sql: string, ...parameters: SqlValue[]): Promise<StatementResultingChanges> {
    return this.#statement(sql, parameters, statement => statement.run(...parameters))
  }

  async exec(sql: string) {
    return this.#turn(() => this.#engine.exec(sql))
  }

  /** Runs `work` between BEGIN and COMMIT; inside another transaction, between savepoints of it. */
  async transaction<Result>(work: () => Promise<Result> | Result): Promise<Result> {
    this.#assertOpen()
    const outer = this.#transaction()
    if (outer) return this.#nested(outer, work)

    const transaction: Transaction = { active: true, depth: 0, afterCommit: [] }
    const result = await this.#exclusive(async () => {
      try {
        this.#engine.exec('BEGIN IMMEDIATE')
        const result = await this.#context.run(transaction, work)
        this.#engine.exec('COMMIT')
        return result
      } catch (error) {
        this.#rollback('ROLLBACK')
        throw error
      } finally {
        transaction.active = false
      }
    })
    for (const hook of transaction.afterCommit) await hook()
    return result
  }

  /** `hook` runs once the outermost transaction stands, and never when it, or the savepoint around, is undone. */
  afterCommit(hook: () => unknown) {
    const transaction = this.#transaction()
    if (!transaction) throw new Error('Commit hooks require a transaction')
    transaction.afterCommit.push(hook)
  }

  isTransaction() {
    return this.#transaction() !== undefined
  }

  /** The write transaction already excludes every other writer, so locks only check that there is one. */
  async lockRow(table: string, column: string, _key: SqlValue) {
    if (!this.#transaction()) throw new Error('Row locks require a transaction')
    if (![table, column].every(name => /^[a-z_][a-z0-9_]*$/.test(name)))
      throw new Error('Invalid database identifier')
  }

  async lock(_name: string) {
    if (!this.#transaction()) throw new Error('Business locks require a transaction')
  }

  async close() {
    if (this.#closed) return
    if (this.#transaction()) throw new Error('Cannot close the database inside a transaction')
    await this.#exclusive(() => {
      if (this.#closed) return
      this.#closed = true
      this.#engine.close()
    })
  }

  async #statement<Result>(sql: string, parameters: SqlValue[], use: (statement: StatementSync) => Result) {
    if (parameters.some(value => typeof value === 'number' && !Number.isFinite(value)))
      throw new RangeError('Non-finite database parameters are refused')
    return this.#turn(() => use(this.#engine.prepare(sql)))
  }

  /** Inside a transaction at once: queued behind its own transaction, the work would never start. */
  #turn<Result>(work: () => Result): Result | Promise<Result> {
    this.#assertOpen()
    if (this.#transaction()) return work()
    return this.#exclusive(() => {
      this.#assertOpen()
      return work()
    })
  }

  async #nested<Result>(transaction: Transaction, work: () => Promise<Result> | Result) {
    const savepoint = `quor_nested_${++transaction.depth}`
    const hooks = transaction.afterCommit.length
    this.#engine.exec(`SAVEPOINT ${savepoint}`)
    try {
      const result = await work()
      this.#engine.exec(`RELEASE SAVEPOINT ${savepoint}`)
      return result
    } catch (error) {
      transaction.afterCommit.length = hooks
      this.#rollback(`ROLLBACK TO SAVEPOINT ${savepoint}; RELEASE SAVEPOINT ${savepoint}`)
      throw error
    }
  }

  /** A connection whose transaction can't be undone is closed: nothing may be written on top of half a change. */
  #rollback(sql: string) {
    if (this.#closed || !this.#engine.isTransaction) return
    try {
      this.#engine.exec(sql)
    } catch {
      try {
        if (this.#engine.isTransaction) this.#engine.exec('ROLLBACK')
      } catch {
        this.#closed = true
        this.#engine.close()
      }
    }
  }

  #assertOpen() {
    if (this.#closed) throw new Error('Database is closed')
  }

  #transaction() {
    const transaction = this.#context.getStore()
    if (!transaction) return undefined
    if (!transaction.active) throw new Error('Database operation escaped its completed transaction')
    if (!this.#engine.isTransaction) throw new Error('Database transaction was rolled back')
    return transaction
  }
}
