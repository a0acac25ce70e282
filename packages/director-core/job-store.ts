import { failure } from '#contracts/errors'
import {
  canJobMove,
  canRequeueJob,
  directorJobSchema,
  type DirectorJob,
  type DirectorJobPatch,
  type DirectorJobRequest,
} from '#director-document/contract/jobs'
import { clamp } from '#director-document/math/vectors'
import { givenFields } from '#director-document/records'
import { LOCAL_USER } from '#runtime-core/local-user'
import type { SqliteDatabase, SqlValue } from '#runtime-core/sqlite-database'
import { camelCased, now, parsedOr, withTable } from './tables.ts'

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS director_jobs (
    id TEXT PRIMARY KEY, user_id TEXT NOT NULL, project_id TEXT NOT NULL, node_id TEXT NOT NULL,
    session_id TEXT NOT NULL, type TEXT NOT NULL, state TEXT NOT NULL, source_revision TEXT NOT NULL,
    idempotency_key TEXT NOT NULL, progress REAL NOT NULL DEFAULT 0, error_code TEXT, error_message TEXT,
    output_paths TEXT NOT NULL DEFAULT '[]', created_at TEXT NOT NULL, updated_at TEXT NOT NULL,
    UNIQUE (user_id, project_id, idempotency_key)
  );
  CREATE INDEX IF NOT EXISTS director_jobs_user_updated ON director_jobs (user_id, project_id, updated_at DESC)`
const LATER_COLUMNS = [
  'lease_id TEXT',
  'lease_at TEXT',
  'attempt INTEGER NOT NULL DEFAULT 0',
  "parameters TEXT NOT NULL DEFAULT '{}'",
]

/** A worker that has been silent for this long has lost its job. */
const LEASE_MS = 30_000

type JobRequest = Omit<DirectorJobRequest, 'projectId' | 'outputPaths' | 'parameters'> &
  Partial<Pick<DirectorJobRequest, 'parameters'>>

/** Exports and other long work, recorded so that they outlive a closed window. */
export function createDirectorJobStore(database: SqliteDatabase) {
  const open = withTable(database, 'director_jobs', SCHEMA, LATER_COLUMNS)

  async function select(projectId: string, condition: string, ...values: SqlValue[]) {
    const sql = `SELECT * FROM director_jobs WHERE user_id = ? AND project_id = ? AND ${condition}`
    return (await (await open()).all(sql, LOCAL_USER, projectId, ...values)).map(jobOf)
  }

  const get = async (projectId: string, id: string) => (await select(projectId, 'id = ?', id)).at(0)

  /** Decides on a job as it is, with nobody else in between. */
  async function change(
    projectId: string,
    id: string,
    write: (job: DirectorJob, db: SqliteDatabase) => Promise<unknown>,
  ) {
    const db = await open()
    return db.transaction(async () => {
      const job = await get(projectId, id)
      if (job) await write(job, db)
      return get(projectId, id)
    })
  }

  return {
    get,

    list: (projectId: string, nodeId: string, limit = 50) =>
      select(
        projectId,
        'node_id = ? ORDER BY updated_at DESC LIMIT ?',
        nodeId,
        clamp(Math.trunc(limit), 1, 100),
      ),

    async enqueue(projectId: string, request: JobRequest) {
      const { nodeId, sessionId, type, sourceRevision, idempotencyKey, parameters = {} } = request
      const [db, id, time] = [await open(), crypto.randomUUID(), now()]
      await db.run(
        `INSERT INTO director_jobs (id, user_id, project_id, node_id, session_id, type, source_revision,
           idempotency_key, parameters, created_at, updated_at, state)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, 'queued') ON CONFLICT DO NOTHING`,
        ...[id, LOCAL_USER, projectId, nodeId, sessionId, type, sourceRevision, idempotencyKey],
        ...[JSON.stringify(parameters), time, time],
      )
      const [job] = await select(projectId, 'idempotency_key = ?', idempotencyKey)
      return { job, replayed: job?.id !== id }
    },

    update: (projectId: string, id: string, patch: DirectorJobPatch) =>
      change(projectId, id, (job, db) => {
        const {
          state,
          progress,
          errorCode = null,
          errorMessage = null,
          outputPaths,
        } = { ...job, ...givenFields(patch) }
        if (!canJobMove(job.state, state)) throw failure('导演作业状态迁移无效', 409)
        return db.run(
          `UPDATE director_jobs SET state = ?, progress = ?, error_code = ?, error_message = ?, output_paths = ?,
             updated_at = ? WHERE id = ?`,
          ...[
            state,
            clamp(progress, 0, 100),
            errorCode,
            errorMessage,
            JSON.stringify(outputPaths),
            now(),
            id,
          ],
        )
      }),

    requeue: (projectId: string, id: string, sourceRevision?: string) =>
      change(projectId, id, (job, db) => {
        if (sourceRevision !== undefined && sourceRevision !== job.sourceRevision)
          throw failure('导演源场景版本已变化，不能恢复旧作业', 409)
        if (!canRequeueJob(job)) throw failure('当前导演作业不能重新排队', 409)
        return db.run(
          `UPDATE director_jobs SET state = 'queued', progress = 0, error_code = NULL, error_message = NULL,
             lease_id = NULL, lease_at = NULL, updated_at = ? WHERE id = ?`,
          ...[now(), id],
        )
      }),

    /** The oldest job of any user that waits, or whose worker has gone silent. */
    async claimNext(leaseId: string, types: DirectorJob['type'][] = []) {
      const [db, time] = [await open(), now()]
      const row = await db.get(
        `UPDATE director_jobs SET state = 'running', lease_id = ?1, lease_at = ?2, updated_at = ?2, attempt = attempt + 1
         WHERE id = (
           SELECT id FROM director_jobs
           WHERE (state = 'queued' OR (state = 'running' AND (lease_at IS NULL OR lease_at < ?3)))
             AND (?4 = '[]' OR type IN (SELECT value FROM json_each(?4)))
           ORDER BY created_at LIMIT 1
         ) RETURNING *`,
        ...[leaseId, time, new Date(Date.now() - LEASE_MS).toISOString(), JSON.stringify(types)],
      )
      return row && jobOf(row)
    },

    /** False when the lease is lost. */
    async heartbeat(leaseId: string, id: string) {
      const sql = `UPDATE director_jobs SET lease_at = ?1, updated_at = ?1 WHERE id = ?2 AND lease_id = ?3 AND state = 'running'`
      return (await (await open()).run(sql, now(), id, leaseId)).changes > 0
    },

    async release(leaseId: string, id: string) {
      const sql =
        'UPDATE director_jobs SET lease_id = NULL, lease_at = NULL, updated_at = ? WHERE id = ? AND lease_id = ?'
      await (await open()).run(sql, now(), id, leaseId)
    },
  }
}

function jobOf(row: Record<string, unknown>) {
  const { userId, leaseId, leaseAt, attempt, parameters, outputPaths, ...job } = camelCased(row)
  return directorJobSchema.parse({
    ...job,
    parameters: parsedOr(parameters, {}),
    outputPaths: parsedOr(outputPaths, []),
  })
}
