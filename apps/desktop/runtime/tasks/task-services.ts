import type { LocalStore } from '#adapters/store/local-store'
import type { DesktopWorkspaceFiles } from '#adapters/workspace/workspace-files'
import type { CloudGateway } from '#cloud-client/cloud-gateway'
import type { AccountLifetime } from './account-work.ts'
import type { TaskTable } from './task-table.ts'

/** What the parts of the generation tasks work with. */
export type TaskServices = {
  store: LocalStore
  files: DesktopWorkspaceFiles
  cloud: CloudGateway
  tasks: TaskTable
  accounts: AccountLifetime
  /** Resolves when ffmpeg can be run. */
  ensureTools(): Promise<void>
}
