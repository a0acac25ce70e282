/*
 * Connects `TextProviders` to the workspace: settings are written to the default project, while
 * other projects' copies can be found and read. File access goes through
 * `withProviderStoreAccess`, and the plain queries only look at which projects have the file.
 */
import type { LocalStore } from '#adapters/store/local-store'
import type { ProviderFile } from '#cloud-client/text-providers'
import { DEFAULT_PROJECT_ID } from '#runtime-core/http/request-project'
import { LOCAL_USER } from '#runtime-core/local-user'
import type { WorkspaceFiles } from '#workspace-core/file-types'

export const PROVIDER_PATH = 'settings/providers.json'

/** The providers' settings as a protected file of the default project. */
export function createProviderFile(store: LocalStore, files: WorkspaceFiles): ProviderFile {
  const exists = (project: string) =>
    store.get(
      'SELECT 1 FROM workspace_files WHERE user_id = ? AND project_id = ? AND path = ?',
      LOCAL_USER,
      project,
      PROVIDER_PATH,
    )
  // Set as a side effect of creating the provider file, on the `files` object that was passed in.
  files.hooks.providerProject = () => DEFAULT_PROJECT_ID
  return {
    async read(project = DEFAULT_PROJECT_ID) {
      // Asking for the row first lets a missing file answer null, apart from a file that fails to
      // be read.
      if (!(await exists(project))) return null
      const read = () => files.read(PROVIDER_PATH, project)
      return (await files.withProviderStoreAccess(read)).bytes
    },
    async write(bytes) {
      await files.withProviderStoreAccess(() =>
        files.upsert(PROVIDER_PATH, 'application/json', bytes, DEFAULT_PROJECT_ID),
      )
    },
    async otherProjects() {
      // Newest first, so that a caller who keeps the first record of an id gets the latest one.
      const rows = await store.all<{ project_id: string }>(
        `SELECT project_id FROM workspace_files WHERE user_id = ? AND path = ? AND project_id <> ?
         ORDER BY updated_at DESC`,
        LOCAL_USER,
        PROVIDER_PATH,
        DEFAULT_PROJECT_ID,
      )
      return rows.map(row => row.project_id)
    },
    change: work => files.withDeferredBytes(work),
  }
}
