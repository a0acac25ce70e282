import { hash } from 'node:crypto'
import type { AssetTag } from '#contracts/workspace/asset-tags'
import type { FileScope } from '#workspace-core/file-scope'
import type {
  CommittedFile,
  StreamedWrite,
  WorkspaceFileEntry,
  WorkspaceFiles,
  WorkspaceFileStat,
  WorkspaceListEntry,
  WorkspaceListSnapshot,
} from '#workspace-core/file-types'
import { createWorkspaceFiles } from '#workspace-core/workspace-files'
import { restoreAssetMetadata, type TrashAssetMetadata } from './asset-metadata.ts'
import { ASSET_NAME_COLUMNS, AssetNames, type AssetName, type AssetRename } from './asset-names.ts'
import { AssetTags, readTags, type AssetTagChange, type AssetTagReply } from './asset-tags.ts'
import type { LocalStore } from '#adapters/store/local-store'
import { fileImporter } from '#workspace-core/file-importer'

type DesktopListEntry = WorkspaceListEntry & AssetName & { tags: string[]; tagRevision: string }
export type DesktopListSnapshot = WorkspaceListSnapshot & {
  entries: readonly DesktopListEntry[]
  /** Changes whenever a file's tags do. */
  readonly assetTagsRevision: string
}

/** The projects' files with their names and tags in the asset library. */
export interface DesktopWorkspaceFiles extends WorkspaceFiles {
  stat(userId: string, path: string, project?: string): Promise<WorkspaceFileStat & AssetName>
  locate(userId: string, path: string, project?: string): Promise<WorkspaceFileEntry & AssetName>
  list(userId: string, project?: string): Promise<DesktopListEntry[]>
  listSnapshot(userId: string, project?: string): Promise<DesktopListSnapshot>
  writeStream(userId: string, write: StreamedWrite): Promise<Omit<CommittedFile, 'path'> & AssetName>
  importFile: ReturnType<typeof fileImporter<Omit<CommittedFile, 'path'> & AssetName>>
  /** `assertCurrent` fails when the account has changed since the caller began; the change is then undone. */
  renameAsset(
    userId: string,
    project: string,
    change: AssetRename,
    assertCurrent?: () => unknown,
  ): Promise<Omit<AssetName, 'sourceKind'> & { path: string; revision: string }>
  assetTagCatalog(userId: string, project: string): Promise<AssetTag[]>
  changeAssetTags(
    userId: string,
    project: string,
    change: AssetTagChange,
    assertCurrent?: () => unknown,
  ): Promise<AssetTagReply>
  /** In the transaction that brings the file back. */
  restoreAssetMetadata(
    userId: string,
    project: string,
    file: { path: string; mime: string },
    metadata: TrashAssetMetadata,
  ): Promise<void>
}

const NAMELESS: AssetName = { displayName: '', originalName: '', nameRevision: '', sourceKind: '' }

export function openDesktopFiles(store: LocalStore): DesktopWorkspaceFiles {
  const files = createWorkspaceFiles(store)
  const names = new AssetNames(store, files)
  const tags = new AssetTags(store, files)
  files.hooks.indexed = (userId, project, changed, change) =>
    names.indexed({ userId, project }, changed, change)

  const withName = async <File extends object>(scope: FileScope, path: string, file: File) => ({
    ...file,
    ...((await names.of(scope, path)) ?? NAMELESS),
  })

  /** By the snapshot of the files alone, which is the same record while nothing has changed. */
  const snapshots = new WeakMap<WorkspaceListSnapshot, DesktopListSnapshot>()
  async function listSnapshot(userId: string, project?: string) {
    const scope = await files.scope(userId, project)
    const known = snapshots.get(await files.listSnapshot(userId, scope.project))
    if (known) return known
    await names.nameUnnamed(scope)
    const plain = await files.listSnapshot(userId, scope.project)
    const entries = await decorate(store, scope, plain.entries)
    const snapshot = {
      entries,
      filesRevision: plain.filesRevision,
      get assetTagsRevision() {
        const revisions = entries.map(entry => [entry.path, entry.tagRevision])
        return hash('sha256', JSON.stringify(revisions))
      },
    }
    snapshots.set(plain, snapshot)
    return snapshot
  }

  async function writeStream(userId: string, write: StreamedWrite) {
    const written = await files.writeStream(userId, write)
    return withName(await files.scope(userId, write.project), write.path, written)
  }

  return {
    ...files,
    async stat(userId, path, project) {
      const scope = await files.scope(userId, project)
      return withName(scope, path, await files.stat(userId, path, scope.project))
    },
    async locate(userId, path, project) {
      const scope = await files.scope(userId, project)
      return withName(scope, path, await files.locate(userId, path, scope.project))
    },
    list: async (userId, project) => [...(await listSnapshot(userId, project)).entries],
    listSnapshot,

    writeStream,
    importFile: fileImporter(writeStream),

    renameAsset: async (userId, project, change, assertCurrent) =>
      names.rename(await files.scope(userId, project), change, assertCurrent),
    assetTagCatalog: async (userId, project) => tags.catalogue(await files.scope(userId, project)),
    changeAssetTags: async (userId, project, change, assertCurrent) =>
      tags.change(await files.scope(userId, project), change, assertCurrent),
    restoreAssetMetadata: async (userId, project, file, metadata) =>
      restoreAssetMetadata({ names, tags }, await files.scope(userId, project), file, metadata),
  }
}

async function decorate(
  store: LocalStore,
  { userId, project }: FileScope,
  entries: readonly WorkspaceListEntry[],
): Promise<DesktopListEntry[]> {
  const rows = await store.all<AssetName & { path: string; tags: string; tagRevision: string }>(
    `SELECT path, asset_tags AS tags, asset_tags_revision AS tagRevision, ${ASSET_NAME_COLUMNS}
     FROM workspace_files WHERE user_id = ? AND project_id = ?`,
    userId,
    project,
  )
  const known = new Map(rows.map(row => [row.path, row]))
  return entries.map(entry => {
    // a file can have gone since the list was read
    const row = known.get(entry.path) ?? { ...NAMELESS, tags: '[]', tagRevision: '' }
    return { ...row, ...entry, tags: readTags(row.tags) }
  })
}
