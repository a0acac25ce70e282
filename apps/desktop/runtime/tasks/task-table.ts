import { failure } from '#contracts/errors'
import type { SqliteDatabase, SqlValue } from '#runtime-core/sqlite-database'
import type { GenerationTaskRecord, TaskReference, TaskResult } from './task-record.ts'

type Row = Omit<GenerationTaskRecord, 'result'> & { result: string }

/** Decides what a task becomes; undefined leaves it as it is. */
export type TaskChange = (task: GenerationTaskRecord) => TaskResult | undefined

export const NEWEST_FIRST = 'ORDER BY created_at DESC, rowid DESC'

/** The generations of all accounts. A change reads, decides and writes in one transaction. */
export class TaskTable {
  readonly #database: SqliteDatabase
  /** What a full disk kept out of the database; it stands for the row until something can be written again. */
  readonly #unwritten = new Map<string, TaskResult>()

  constructor(database: SqliteDatabase) {
    this.#database = database
  }

  async select(condition: string, ...values: SqlValue[]): Promise<GenerationTaskRecord[]> {
    const rows = await this.#database.all<Row>(`SELECT * FROM desktop_tasks WHERE ${condition}`, ...values)
    return rows.map(row => this.#read(row))
  }

  async find(requestId: string) {
    const [task] = await this.select('request_id = ?', requestId)
    return task
  }

  async get({ request_id, project_id }: TaskReference) {
    const task = await this.find(request_id)
    if (task?.project_id !== project_id) throw failure('本地任务不存在', 404)
    return task
  }

  /** Tasks that the cloud still has to be asked about; those that it has lost since then are among them. */
  unsettled(account: string, lostSince = Number.MAX_SAFE_INTEGER) {
    return this.select(
      `account = ? AND status IN ('submitting', 'confirming', 'queued', 'running', 'saving', 'failed')
         AND (status <> 'failed' OR result ->> '$.submissionUncertain'
           OR result ->> '$.parameters.submissionUncertain' OR result ->> '$.missing.since' > ?)
       ${NEWEST_FIRST}`,
      account,
      lostSince,
    )
  }

  /** Of all accounts, with those that the cloud has lost. */
  unfinishedOf(project: string) {
    return this.select("project_id = ? AND status NOT IN ('succeeded', 'cancelled', 'expired')", project)
  }

  /** Enters a task, unless its id is taken: then it gives the task that has it. */
  async insert(task: GenerationTaskRecord) {
    const { request_id, project_id, directory, kind, account, status, result, created_at } = task
    const { changes } = await this.#database.run(
      'INSERT INTO desktop_tasks VALUES (?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO NOTHING',
      ...[request_id, project_id, directory, kind, account, status, JSON.stringify(result), created_at],
    )
    return changes ? undefined : this.find(request_id)
  }

  /** The task after the change. `orRemember` keeps a state that can't be written in memory. */
  async change(reference: TaskReference, decide: TaskChange, { orRemember = false } = {}) {
    let result: TaskResult | undefined
    try {
      return await this.#database.transaction(async () => {
        const task = await this.get(reference)
        result = decide(task)
        if (!result) return task
        const { request_id } = reference
        await this.#database.run(
          'UPDATE desktop_tasks SET status = ?, result = ? WHERE request_id = ?',
          result.status,
          JSON.stringify(result),
          request_id,
        )
        this.#unwritten.delete(request_id)
        return { ...task, status: result.status, result }
      })
    } catch (error) {
      if (!orRemember || !result) throw error
      this.#unwritten.set(reference.request_id, result)
      return this.get(reference)
    }
  }

  #read({ result, ...row }: Row): GenerationTaskRecord {
    const known = this.#unwritten.get(row.request_id) ?? {
      ...(JSON.parse(result) as TaskResult),
      status: row.status,
    }
    return { ...row, status: known.status, result: known }
  }
}
