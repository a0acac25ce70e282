/*
 * Keeps links through which a stage can be read, each pinned to the revisions its document and its
 * asset index had when the link was made. Opening a link finds its row, reads both files again and
 * compares the revisions, so an edit to either closes the link without touching the row. A request
 * for one model goes through that same reading before its file is looked up. Changes to a row are
 * limited to the local user and the given project, and every query waits for the table through
 * `open`.
 */
import { isRecord } from '#contracts/json'
import { isModelAsset, type ExternalAsset } from '#director-document/contract/asset-indexes'
import { directorExternalAssetIndexPath, directorModelPath } from '#director-document/contract/paths'
import {
  SHARE_HOURS,
  type DirectorShare,
  type NewDirectorShare,
  type ShareVisibility,
} from '#director-document/contract/shares'
import { clamp } from '#director-document/math/vectors'
import { LOCAL_USER } from '#runtime-core/local-user'
import type { SqliteDatabase } from '#runtime-core/sqlite-database'
import { readExternalAssets } from './external-assets.ts'
import { readJsonFile, revisionOf, type StageFiles } from './stage-files.ts'
import { camelCased, now, withTable } from './tables.ts'

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS director_shares (
    token TEXT PRIMARY KEY, user_id TEXT NOT NULL, project_id TEXT NOT NULL, node_id TEXT NOT NULL,
    revision TEXT NOT NULL, created_at TEXT NOT NULL, expires_at TEXT NOT NULL, revoked_at TEXT
  );
  CREATE INDEX IF NOT EXISTS director_shares_user_node
    ON director_shares (user_id, project_id, node_id, created_at DESC)`
/**
 * SCHEMA lacks these two, so a fresh table gets them the same way as an old one. SQLite adds a NOT
 * NULL column only with a default, and 'private' leaves existing links to their owner.
 */
const LATER_COLUMNS = [
  "asset_revision TEXT NOT NULL DEFAULT 'new'",
  "visibility TEXT NOT NULL DEFAULT 'private'",
]
/**
 * Its placeholders bind in this order, after those that stand earlier in the statement.
 */
const OWNED = 'token = ? AND user_id = ? AND project_id = ?'

/**
 * The model isn't in the table: it is read from the file whenever a link opens.
 */
type Row = Omit<DirectorShare, 'model'> & { userId: string }

/** Links to a stage that hold only while its document and its models are what they were. */
export function createDirectorShareStore(database: SqliteDatabase, files: StageFiles) {
  const open = withTable(database, 'director_shares', SCHEMA, LATER_COLUMNS)

  async function findLive(token: string, reader?: string) {
    const db = await open()
    // Times are ISO strings in UTC, so comparing them as text compares them as times. Without a
    // reader the last value is null, and `user_id = NULL` holds for no row, which leaves public
    // links only.
    const row = await db.get(
      `SELECT * FROM director_shares
       WHERE token = ? AND revoked_at IS NULL AND expires_at > ? AND (visibility = 'public' OR user_id = ?)`,
      ...[token, now(), reader ?? null],
    )
    return row && (camelCased(row) as Row)
  }

  async function read(token: string, reader?: string) {
    const row = await findLive(token, reader)
    if (!row) return undefined
    const stored = await readJsonFile(files, row.projectId, directorModelPath(row.nodeId))
    const { index, revision } = await readExternalAssets(files, row.projectId, row.nodeId)
    // A document that is gone has no revision here, which can't equal the stored one, so the link
    // stays shut.
    if (stored?.revision !== row.revision || revision !== row.assetRevision) return undefined
    const models = index.assets.filter(isModelAsset)
    // The owner's id served the query and doesn't leave with the share.
    const { userId: _owner, ...share } = row
    return { share: { ...share, model: withoutPaths(stored.value, models) }, models }
  }

  async function readAsset(token: string, assetId: string, reader?: string) {
    const found = await read(token, reader)
    // Callers name an id, never a path, and find it only among the models of the pinned index.
    const entry = found?.models.find(({ id }) => id === assetId)
    if (!found || !entry) return undefined
    const { share } = found
    const file = await files.locate(entry.path, share.projectId)
    // The index can be unchanged while the file behind it was replaced, hence the comparison with
    // the entry. The row is asked for again at the end because the link may have been revoked or
    // run out during the reads.
    return file.revision === entry.revision && (await findLive(token, reader))
      ? { share, file, entry }
      : undefined
  }

  // whoever holds a link isn't told why it doesn't open
  const nothing = () => undefined

  return {
    resolve: (token: string, reader?: string): Promise<DirectorShare | undefined> =>
      read(token, reader).then(found => found?.share, nothing),

    resolveAsset: (token: string, assetId: string, reader?: string) =>
      readAsset(token, assetId, reader).catch(nothing),

    async create(projectId: string, nodeId: string, hours = SHARE_HOURS): Promise<NewDirectorShare> {
      const db = await open()
      // Without a document this rejects and no link is made, whereas a missing asset index just
      // counts as a new one.
      const { revision } = await files.locate(directorModelPath(nodeId), projectId)
      const assetRevision = await revisionOf(files, projectId, directorExternalAssetIndexPath(nodeId))
      const token = (crypto.randomUUID() + crypto.randomUUID()).replaceAll('-', '')
      // Between an hour and 30 days: 0 hours becomes 1, and 1000 becomes 720.
      const expiresAt = new Date(Date.now() + clamp(hours, 1, 720) * 3_600_000).toISOString()
      // Visibility isn't listed, so the column's default applies, and the 'private' returned below
      // must agree with it.
      await db.run(
        `INSERT INTO director_shares (token, user_id, project_id, node_id, revision, asset_revision, created_at,
           expires_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
        ...[token, LOCAL_USER, projectId, nodeId, revision, assetRevision, now(), expiresAt],
      )
      return { token, revision, assetRevision, visibility: 'private', expiresAt }
    },

    async setVisibility(projectId: string, token: string, visibility: ShareVisibility) {
      // RETURNING tells whether a row matched: a revoked link or one of another project gives
      // undefined.
      const sql = `UPDATE director_shares SET visibility = ? WHERE ${OWNED} AND revoked_at IS NULL RETURNING visibility`
      return (await (await open()).get<Row>(sql, visibility, token, LOCAL_USER, projectId))?.visibility
    },

    async revoke(projectId: string, token: string) {
      await (
        await open()
      ).run(`UPDATE director_shares SET revoked_at = ? WHERE ${OWNED}`, now(), token, LOCAL_USER, projectId)
    },
  }
}

/** A shared document names its imported models by their ids. */
function withoutPaths(stored: unknown, models: ExternalAsset[]) {
  // A document of another shape passes through unchanged.
  if (!isRecord(stored) || !isRecord(stored.scene) || !Array.isArray(stored.scene.objectList)) return stored
  const objectList = stored.scene.objectList.map((object: unknown) => {
    if (!isRecord(object) || object.objType !== 'external') return object
    const { assetPath, ...rest } = object
    const model = models.find(({ path }) => path === assetPath)
    // One unknown model fails the whole share, and `resolve` turns that into undefined.
    if (!model) throw new Error('share snapshot references an unregistered external asset')
    return { ...rest, assetId: model.id }
  })
  return { ...stored, scene: { ...stored.scene, objectList } }
}
