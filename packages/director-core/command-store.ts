import { failure } from '#contracts/errors'
import {
  DIRECTOR_REVISION_CONFLICT,
  directorCommandSchema,
  type DirectorCommand,
  type DirectorCommandResult,
} from '#director-document/contract/commands'
import { directorModelPath } from '#director-document/contract/paths'
import { LOCAL_USER } from '#runtime-core/local-user'
import type { SqliteDatabase } from '#runtime-core/sqlite-database'
import { revisionOf, type StageFiles } from './stage-files.ts'
import { now, withTable } from './tables.ts'

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS director_commands (
    id TEXT PRIMARY KEY, user_id TEXT NOT NULL, project_id TEXT NOT NULL, node_id TEXT NOT NULL,
    session_id TEXT NOT NULL, actor TEXT NOT NULL, kind TEXT NOT NULL, base_revision TEXT NOT NULL,
    result_revision TEXT NOT NULL, idempotency_key TEXT NOT NULL, status TEXT NOT NULL, error_code TEXT,
    error_message TEXT, payload TEXT NOT NULL, created_at TEXT NOT NULL, updated_at TEXT NOT NULL,
    UNIQUE (user_id, project_id, idempotency_key)
  );
  CREATE INDEX IF NOT EXISTS director_commands_node_updated
    ON director_commands (user_id, project_id, node_id, updated_at DESC)`

type Receipt = Omit<DirectorCommandResult, 'status'>

/** One receipt for each change of a document, however often it is posted. */
export function createDirectorCommandStore(database: SqliteDatabase, files: StageFiles) {
  const open = withTable(database, 'director_commands', SCHEMA)

  async function recordCommitted(projectId: string, posted: DirectorCommand, resultRevision: string) {
    const db = await open()
    const command = directorCommandSchema.parse(posted)
    const key = [LOCAL_USER, projectId, command.idempotencyKey]
    const find = () =>
      db.get<Receipt>(
        `SELECT id AS commandId, base_revision AS baseRevision, result_revision AS revision
         FROM director_commands WHERE user_id = ? AND project_id = ? AND idempotency_key = ?`,
        ...key,
      )

    // before the revision: a receipt that was lost on its way is still good after the document has moved on
    const known = await find()
    if (known) return answer(known, true)
    if ((await revisionOf(files, projectId, directorModelPath(command.nodeId))) !== resultRevision)
      throw failure('导演文档 revision 与命令回执不一致', 409, { code: DIRECTOR_REVISION_CONFLICT })

    const { id, nodeId, sessionId, actor, kind, baseRevision, payload } = command
    const time = now()
    await db.run(
      `INSERT INTO director_commands (user_id, project_id, idempotency_key, id, node_id, session_id, actor, kind,
         base_revision, result_revision, payload, created_at, updated_at, status)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, 'committed') ON CONFLICT DO NOTHING`,
      ...[
        ...key,
        id,
        nodeId,
        sessionId,
        actor,
        kind,
        baseRevision,
        resultRevision,
        JSON.stringify(payload),
        time,
        time,
      ],
    )
    const stored = await find()
    if (!stored) throw failure('导演命令回执未写入', 500)
    return answer(stored, stored.commandId !== id)
  }

  return { recordCommitted }
}

function answer(receipt: Receipt, replayed: boolean) {
  const result: DirectorCommandResult = { ...receipt, status: replayed ? 'replayed' : 'accepted' }
  return { replayed, result }
}
