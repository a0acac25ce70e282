import { createLocalFileLocations, type LocalFileLocations } from '#adapters/device/local-file-locations'
import type { LocalStore } from '#adapters/store/local-store'
import { DesktopTrash } from '#adapters/trash/desktop-trash'
import { RestoredItems } from '#adapters/trash/restored-items'
import { SystemTrash } from '#adapters/trash/system-trash'
import { type DesktopWorkspaceFiles, openDesktopFiles } from '#adapters/workspace/workspace-files'
import type { CloudGateway } from '#cloud-client/cloud-gateway'
import { createQueue } from '#contracts/in-turn'
import { lastSegment } from '#contracts/workspace/workspace-path'
import { DEFAULT_PROJECT_ID } from '#runtime-core/http/request-project'
import { type ToolWorkspaceFiles, toolWorkspaceFiles } from '#workspace-core/tools/tool-workspace-files'
import type { DesktopRuntimeOptions } from './desktop-runtime.ts'
import { workspaceOwner } from './workspace-owner.ts'

/** The projects' files and what happens to removed ones. */
export type Workspace = {
  files: DesktopWorkspaceFiles
  /** The same files behind their guard: all that a tool of an agent ever gets. */
  toolFiles: ToolWorkspaceFiles<DesktopWorkspaceFiles>
  trash: DesktopTrash
  systemTrash: SystemTrash
  /** What the user has put back from there. */
  restored: RestoredItems
  /** Real paths of project files, for other programs. */
  localFiles: LocalFileLocations
}

const HOUR = 3_600_000

/** Opens the projects' files, tells them whom they serve, and tidies up now, hourly and once a day. */
export function openWorkspace(
  { options, address }: { options: DesktopRuntimeOptions; address: string },
  store: LocalStore,
  cloud: CloudGateway,
  closing: AsyncDisposableStack,
): Workspace {
  const files = openDesktopFiles(store)
  const trash = new DesktopTrash(store, files)
  const restored = new RestoredItems(store, options.restoredFolder)
  const systemTrash = new SystemTrash({ store, files, restored, trashItem: options.native.trash })
  const owner = () => workspaceOwner(cloud)
  Object.assign(files.hooks, {
    projectAccess: project => store.project(project),
    referenceOwner: owner,
    // every owner's addresses of this device mean the same files
    referenceScope: project => ({
      origin: address,
      ownerMode: 'local',
      owner: owner(),
      project,
      defaultProject: DEFAULT_PROJECT_ID,
    }),
    beforeRemove: async (project, removed, { trash: toSystem, path, assertCurrent }) =>
      toSystem
        ? systemTrash.put(lastSegment(path), project, removed, assertCurrent)
        : trash.keep(project, removed),
  } satisfies DesktopWorkspaceFiles['hooks'])

  const inTurn = createQueue()
  const ending = new AbortController()
  const logFailure = (error: unknown) => console.warn('[workspace] Tidying up failed:', error)
  const tidy = () =>
    inTurn(async () => {
      for (const part of [systemTrash, files, trash]) await part.sweep(ending.signal).catch(logFailure)
    })
  void tidy()
  const timers = [
    // the first round leaves what somebody may just have looked up
    setTimeout(tidy, 10 * 60_000),
    setInterval(() => inTurn(() => files.sweepReplaced().catch(logFailure)), HOUR),
    setInterval(tidy, 24 * HOUR),
  ]
  closing.defer(() => {
    for (const timer of timers) clearTimeout(timer.unref())
    ending.abort() // the next start goes on
    return inTurn.idle()
  })

  const { directory } = options
  const localFiles = createLocalFileLocations({ files, directory, projectName: id => store.projectLabel(id) })
  return { files, toolFiles: toolWorkspaceFiles(files), trash, systemTrash, restored, localFiles }
}
