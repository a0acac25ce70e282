import { MCP_OAUTH_SCHEMA } from '#agent-core/mcp/oauth/oauth-store'
import { TRUSTED_SCRIPTS_SCHEMA } from '#workspace-core/plugins/trusted-scripts'
import { WORKSPACE_SCHEMA } from '#workspace-core/workspace-schema'

/** The whole desktop database. Run at every start. */
export const DESKTOP_SCHEMA = `
  PRAGMA journal_mode = WAL;
  PRAGMA fullfsync = ON; -- macOS: else a power cut could take back what was stored
  PRAGMA foreign_keys = ON;
  ${WORKSPACE_SCHEMA}
  INSERT OR IGNORE INTO users (id) VALUES ('local');
  CREATE TABLE IF NOT EXISTS desktop_tasks (
    request_id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL,
    directory TEXT NOT NULL,
    kind TEXT NOT NULL,
    account TEXT NOT NULL,
    status TEXT NOT NULL,
    result TEXT,
    created_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS desktop_tasks_history ON desktop_tasks (project_id, account, created_at DESC);
  CREATE INDEX IF NOT EXISTS desktop_tasks_status ON desktop_tasks (account, status);
  -- Which cloud account a project belongs to; base holds its name there and whether it was removed.
  CREATE TABLE IF NOT EXISTS desktop_sync (
    project_id TEXT NOT NULL,
    account TEXT NOT NULL,
    sync_id TEXT NOT NULL,
    base TEXT NOT NULL DEFAULT '{}',
    PRIMARY KEY (project_id, account),
    UNIQUE (account, sync_id)
  );
  CREATE TABLE IF NOT EXISTS desktop_meta (key TEXT PRIMARY KEY, value TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS desktop_trash (
    id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL,
    path TEXT NOT NULL,
    mime TEXT NOT NULL,
    bytes BLOB NOT NULL,
    deleted_at TEXT NOT NULL,
    account TEXT NOT NULL DEFAULT '',
    disk_path TEXT,
    asset_metadata TEXT NOT NULL DEFAULT '{}'
  );
  CREATE INDEX IF NOT EXISTS desktop_trash_disk_path ON desktop_trash (disk_path);
  -- Whether a cloud account lets outside agents in; its token is encrypted.
  CREATE TABLE IF NOT EXISTS mcp_access (account TEXT PRIMARY KEY, enabled INTEGER NOT NULL, token BLOB NOT NULL);
  ${MCP_OAUTH_SCHEMA}
  ${TRUSTED_SCRIPTS_SCHEMA}
`
