// i18n-ignore-file: names as earlier versions stored them
import { join } from 'node:path'
import { messageOf } from '#contracts/errors'
import { isWorkspacePath } from '#contracts/workspace/workspace-path'
import { fileDigest } from '#runtime-core/file-digest'
import type { SqliteDatabase } from '#runtime-core/sqlite-database'
import { BlobStore } from '#workspace-core/contents/blob-store'
import { filesRoot, mediaRoot, statusOf } from '#workspace-core/media-root'
import { tableColumns } from '#workspace-core/table-columns'

const text = "TEXT NOT NULL DEFAULT ''"
/**
 * SQLite adds a NOT NULL column only with a default that isn't null, so those here have one. A
 * null disk_path marks a trash row whose content is still in the row.
 */
const ADDED_COLUMNS = {
  desktop_trash: { account: text, disk_path: 'TEXT', asset_metadata: "TEXT NOT NULL DEFAULT '{}'" },
  workspace_files: {
    asset_tags: "TEXT NOT NULL DEFAULT '[]'",
    asset_tags_revision: text,
    display_name: text,
    original_name: text,
    name_revision: text,
    name_source: text,
  },
}

/** Gives an earlier version's tables what they lack; before anything else looks at them. */
export async function addMissingColumns(database: SqliteDatabase) {
  for (const [table, columns] of Object.entries(ADDED_COLUMNS)) {
    const present = await tableColumns(database, table)
    // When no columns are reported for a table, nothing counts as missing, so no ALTER TABLE is
    // sent for it.
    const missing = Object.entries(columns).filter(([name]) => present.length && !present.includes(name))
    for (const [name, definition] of missing)
      await database.exec(`ALTER TABLE ${table} ADD COLUMN ${name} ${definition}`)
  }
}

/** Brings an earlier version's data to today's form. What can't be done now is tried again at the next start. */
export async function upgradeData(database: SqliteDatabase) {
  // OR IGNORE leaves the old name where the empty one would break the uniqueness of names. Folder
  // rows lose their bytes here so that moveContentsToDisk, which picks rows by their bytes, makes
  // no blobs for them.
  await database.exec(`
    UPDATE OR IGNORE projects SET name = '' WHERE id = 'default' AND name IN ('本机项目', '项目');
    UPDATE workspace_files SET size = length(bytes) WHERE bytes NOT NULL AND size = 0;
    DELETE FROM desktop_meta WHERE key LIKE 'local-media-accounts:%';
    UPDATE workspace_files SET bytes = NULL, storage = 'disk' WHERE mime = 'inode/directory' AND bytes NOT NULL`)
  // The order matters: moving contents fills the blob column that trustInstalledScripts then
  // reads. A step that throws is logged, and the following ones still run.
  for (const step of [moveContentsToDisk, nameSavedResults, trustInstalledScripts])
    await step(database).catch(error => console.error('[workspace] Upgrade:', messageOf(error)))
}

/** Files were once kept in their rows. */
async function moveContentsToDisk(database: SqliteDatabase) {
  const blobs = new BlobStore(database)
  // Fetches row numbers alone; contents are then loaded one at a time, which keeps memory use to
  // about one file.
  const rows = await database.all<{ row: number }>(
    'SELECT rowid AS row FROM workspace_files WHERE bytes NOT NULL',
  )
  for (const { row } of rows) {
    try {
      await using staging = await blobs.staging()
      const sql = 'SELECT bytes FROM workspace_files WHERE rowid = ?'
      const content = await staging.bytes((await database.get<{ bytes: Uint8Array }>(sql, row))!.bytes)
      // Adopting the blob and clearing the row belong together: if adopting fails, the row keeps
      // its bytes and is selected again at the next start.
      await database.transaction(async () => {
        await blobs.adopt([content])
        // For 'work' this stores size 4 and its SHA-256. With bytes NULL the row no longer matches
        // the query above.
        await database.run(
          "UPDATE workspace_files SET bytes = NULL, storage = 'blob', size = ?, blob = ? WHERE rowid = ?",
          ...[content.size, content.sha256, row],
        )
      })
    } catch (error) {
      console.error('[workspace] 迁移失败，这一行保留在数据库里下次重试：', row, messageOf(error))
    }
  }
}

/** Plug-ins that were installed before their scripts were remembered go on running. Only once: later ones must ask. */
async function trustInstalledScripts(database: SqliteDatabase) {
  if (await database.get("SELECT 1 FROM desktop_meta WHERE key = 'trusted-scripts'")) return
  // The star of GLOB also matches slashes, so scripts in subfolders of nodes and ext are found as
  // well.
  const scripts = await database.all<{ project: string; path: string; blob: string | null }>(`
    SELECT project_id AS project, path, blob FROM workspace_files
    WHERE path GLOB 'nodes/*.umd.js' OR path GLOB 'ext/*.umd.js'`)
  for (const { project, path, blob } of scripts) {
    // For contents in the blob store the digest is already in the row. Others are hashed from the
    // project's folder, and a file that can't be read is left out.
    const digest =
      blob ?? (await fileDigest(join(filesRoot(), project, path), 'sha256', 'hex').catch(() => null))
    if (digest) await database.run('INSERT OR IGNORE INTO trusted_scripts VALUES (?)', digest)
  }
  // Written last, so a run that throws earlier is repeated at the next start; digests it had
  // already stored are then ignored.
  await database.run("INSERT INTO desktop_meta VALUES ('trusted-scripts', '1')")
}

type SavedResult = { project: string; prefix: string; url: string | null; mime: string }

/** Results of generations once lay in their project without a row, where a clean-up would take them for leftovers. */
async function nameSavedResults(database: SqliteDatabase) {
  // A video result is a single object and images are a list, so the video is wrapped in an array
  // to let json_each walk both. Task 'task' in 'assets/n' gets the prefix 'assets/n/task-'.
  const results = await database.all<SavedResult>(`
    SELECT project_id AS project, directory || '/' || request_id || '-' AS prefix,
      item.value ->> 'url' AS url, coalesce(item.value ->> 'mime', '') AS mime
    FROM desktop_tasks, json_each(iif(kind = 'video', json_array(result -> 'video'), result -> 'images')) AS item
    WHERE status = 'succeeded' AND result -> 'localDownload' IS NULL AND item.type = 'object'`)
  for (const { project, prefix, url, mime } of results) {
    // The base merely lets a relative address parse.
    // '/api/imagine/workspace/files?path=assets%2Fn%2Ftask-0.png' gives 'assets/n/task-0.png',
    // which begins with the task's prefix; a path outside that prefix gets no row.
    const path = URL.parse(url ?? '', 'http://workspace.invalid')?.searchParams.get('path')
    if (!isWorkspacePath(path) || !path.startsWith(prefix)) continue
    const status = await statusOf(join(mediaRoot(), 'local', project, path))
    if (!status?.isFile() || !status.size) continue
    // A row that already has this path stays as it is, which makes the step repeatable.
    await database.run(
      `INSERT OR IGNORE INTO workspace_files (user_id, project_id, path, mime, revision, updated_at, size)
       VALUES ('local', ?, ?, ?, ?, ?, ?)`,
      ...[project, path, mime, crypto.randomUUID(), status.mtime.toISOString(), status.size],
    )
  }
}
