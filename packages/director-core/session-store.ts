import { failure } from '#contracts/errors'
import {
  directorSessionSchema,
  type DirectorSession,
  type DirectorSessionEvent,
} from '#director-document/contract/sessions'
import { LOCAL_USER } from '#runtime-core/local-user'
import type { SqliteDatabase, SqlValue } from '#runtime-core/sqlite-database'
import type { DirectorSessionHub } from './session-hub.ts'
import { camelCased, now, parsedOr, withTable } from './tables.ts'

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS director_sessions (
    id TEXT PRIMARY KEY, user_id TEXT NOT NULL, project_id TEXT NOT NULL, node_id TEXT NOT NULL,
    renderer_session_id TEXT NOT NULL, source_revision TEXT NOT NULL, revision INTEGER NOT NULL DEFAULT 0,
    state TEXT NOT NULL DEFAULT '{}', status TEXT NOT NULL DEFAULT 'open', created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL, closed_at TEXT,
    UNIQUE (user_id, project_id, node_id, renderer_session_id)
  );
  CREATE INDEX IF NOT EXISTS director_sessions_node_updated
    ON director_sessions (user_id, project_id, node_id, updated_at DESC)`

const OWNED = 'user_id = ? AND project_id = ?'
const EXPIRE = `UPDATE director_sessions SET status = 'expired', closed_at = ?, updated_at = ?
  WHERE status = 'open' AND updated_at < ?`

/** The editors that are open, each with what it last said of itself. */
export function createDirectorSessionStore(database: SqliteDatabase, hub?: DirectorSessionHub) {
  const open = withTable(database, 'director_sessions', SCHEMA)
  const query = async (sql: string, ...values: SqlValue[]) =>
    (await (await open()).all(sql, ...values)).map(sessionOf)

  function announce(type: DirectorSessionEvent['type'], sessions: DirectorSession[]) {
    for (const session of sessions) hub?.publish({ type, session })
    return sessions.at(0)
  }

  const get = async (projectId: string, id: string) =>
    (await query(`SELECT * FROM director_sessions WHERE ${OWNED} AND id = ?`, LOCAL_USER, projectId, id)).at(
      0,
    )

  return {
    get,

    /** An open session of the same page stays as it is; one that has ended comes back with its id and revision. */
    async open(
      projectId: string,
      request: Pick<DirectorSession, 'nodeId' | 'rendererSessionId' | 'sourceRevision' | 'state'>,
    ) {
      const key = [LOCAL_USER, projectId, request.nodeId, request.rendererSessionId]
      const time = now()
      await query(
        `INSERT INTO director_sessions (user_id, project_id, node_id, renderer_session_id, id, source_revision, state,
           created_at, updated_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)
         ON CONFLICT (user_id, project_id, node_id, renderer_session_id) DO UPDATE
           SET source_revision = excluded.source_revision, state = excluded.state, status = 'open',
             updated_at = excluded.updated_at, closed_at = NULL
           WHERE status <> 'open'`,
        ...[...key, crypto.randomUUID(), request.sourceRevision, JSON.stringify(request.state), time, time],
      )
      const sql = `SELECT * FROM director_sessions WHERE ${OWNED} AND node_id = ? AND renderer_session_id = ?`
      return announce('snapshot', await query(sql, ...key))
    },

    async heartbeat(
      projectId: string,
      id: string,
      beat: Pick<DirectorSession, 'revision' | 'state' | 'sourceRevision'>,
    ) {
      const session = await get(projectId, id)
      if (!session) return undefined
      if (session.status !== 'open') throw failure('导演会话已关闭', 409)
      const changed = await query(
        `UPDATE director_sessions SET source_revision = ?, state = ?, revision = revision + 1, updated_at = ?
         WHERE id = ? AND revision = ? RETURNING *`,
        ...[beat.sourceRevision, JSON.stringify(beat.state), now(), id, beat.revision],
      )
      if (!changed.length) throw failure('导演会话版本冲突', 409)
      return announce('heartbeat', changed)
    },

    async close(projectId: string, id: string) {
      const sql = `UPDATE director_sessions SET status = 'closed', closed_at = ?, updated_at = ? WHERE ${OWNED} AND id = ? RETURNING *`
      return announce('closed', await query(sql, now(), now(), LOCAL_USER, projectId, id))
    },

    /** Expires one node's sessions, without a word to listeners. */
    async expire(projectId: string, nodeId: string, before: string) {
      await query(
        `${EXPIRE} AND ${OWNED} AND node_id = ?`,
        now(),
        now(),
        before,
        LOCAL_USER,
        projectId,
        nodeId,
      )
    },

    async expireStale(before: string) {
      announce('expired', await query(`${EXPIRE} RETURNING *`, now(), now(), before))
    },
  }
}

const sessionOf = (row: Record<string, unknown>) =>
  directorSessionSchema.parse({ ...camelCased(row), state: parsedOr(row.state, {}) })
