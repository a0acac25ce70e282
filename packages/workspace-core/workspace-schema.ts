/** Projects, the index of their files and the asset library's tags. Run at every start. */
export const WORKSPACE_SCHEMA = `
  CREATE TABLE IF NOT EXISTS users (id TEXT PRIMARY KEY);
  CREATE TABLE IF NOT EXISTS projects (
    user_id TEXT NOT NULL,
    id TEXT NOT NULL,
    name TEXT NOT NULL,
    created_at TEXT NOT NULL,
    last_opened_at TEXT,
    PRIMARY KEY (user_id, id),
    UNIQUE (user_id, name)
  );
  CREATE TABLE IF NOT EXISTS workspace_files (
    user_id TEXT NOT NULL,
    project_id TEXT NOT NULL,
    path TEXT NOT NULL,
    mime TEXT NOT NULL,
    bytes BLOB,
    revision TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    storage TEXT NOT NULL DEFAULT 'disk',
    size INTEGER NOT NULL DEFAULT 0,
    blob TEXT,
    asset_tags TEXT NOT NULL DEFAULT '[]',
    asset_tags_revision TEXT NOT NULL DEFAULT '',
    display_name TEXT NOT NULL DEFAULT '',
    original_name TEXT NOT NULL DEFAULT '',
    name_revision TEXT NOT NULL DEFAULT '',
    name_source TEXT NOT NULL DEFAULT '',
    PRIMARY KEY (user_id, project_id, path)
  );
  CREATE INDEX IF NOT EXISTS workspace_files_blob ON workspace_files (blob) WHERE blob IS NOT NULL;
  CREATE INDEX IF NOT EXISTS workspace_files_folded ON workspace_files (user_id, project_id, lower(path));
  -- What early versions kept for each project.
  CREATE TABLE IF NOT EXISTS workspace_state (
    user_id TEXT NOT NULL,
    project_id TEXT NOT NULL,
    workspace TEXT NOT NULL DEFAULT '{}',
    assets TEXT NOT NULL DEFAULT '[]',
    canvas_files TEXT NOT NULL DEFAULT '{}',
    updated_at TEXT,
    PRIMARY KEY (user_id, project_id)
  );
  CREATE TABLE IF NOT EXISTS workspace_asset_tags (
    user_id TEXT NOT NULL,
    project_id TEXT NOT NULL,
    id TEXT NOT NULL,
    label TEXT NOT NULL,
    PRIMARY KEY (user_id, project_id, id),
    UNIQUE (user_id, project_id, label),
    FOREIGN KEY (user_id, project_id) REFERENCES projects (user_id, id) ON DELETE CASCADE
  );
`
