/*
 * Wraps the general workspace files so that what they return also carries names and tags from the
 * asset library. `openDesktopFiles` creates the plain files, then the names and tags on the same
 * store, and lays its own methods over the plain ones. Single files get their name through
 * `withName`; listings go through `listSnapshot`, which names unnamed files, joins the rows in
 * `decorate` and keeps the result for as long as the plain snapshot stays the same record.
 */
import { hash } from 'node:crypto'
import type { AssetTag } from '#contracts/workspace/asset-tags'
import { LOCAL_USER } from '#runtime-core/local-user'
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

/**
 * Here `tags` is the parsed list of ids, not the JSON text that the row holds.
 */
type DesktopListEntry = WorkspaceListEntry & AssetName & { tags: string[]; tagRevision: string }
export type DesktopListSnapshot = WorkspaceListSnapshot & {
  entries: readonly DesktopListEntry[]
  /** Changes whenever a file's tags do. */
  readonly assetTagsRevision: string
}

/** The projects' files with their names and tags in the asset library. */
export interface DesktopWorkspaceFiles extends WorkspaceFiles {
  stat(path: string, project?: string): Promise<WorkspaceFileStat & AssetName>
  locate(path: string, project?: string): Promise<WorkspaceFileEntry & AssetName>
  list(project?: string): Promise<DesktopListEntry[]>
  listSnapshot(project?: string): Promise<DesktopListSnapshot>
  writeStream(write: StreamedWrite): Promise<Omit<CommittedFile, 'path'> & AssetName>
  /**
   * Taken from `fileImporter` itself, so an import returns what `writeStream` does, name included.
   */
  importFile: ReturnType<typeof fileImporter<Omit<CommittedFile, 'path'> & AssetName>>
  /** `assertCurrent` fails when the account has changed since the caller began; the change is then undone. */
  renameAsset(
    project: string,
    change: AssetRename,
    assertCurrent?: () => unknown,
  ): Promise<Omit<AssetName, 'sourceKind'> & { path: string; revision: string }>
  assetTagCatalog(project: string): Promise<AssetTag[]>
  changeAssetTags(
    project: string,
    change: AssetTagChange,
    assertCurrent?: () => unknown,
  ): Promise<AssetTagReply>
  /** In the transaction that brings the file back. */
  restoreAssetMetadata(
    project: string,
    file: { path: string; mime: string },
    metadata: TrashAssetMetadata,
  ): Promise<void>
}

/**
 * Stands in where no name is found, so callers get empty strings and needn't check for missing
 * fields.
 */
const NAMELESS: AssetName = { displayName: '', originalName: '', nameRevision: '', sourceKind: '' }

export function openDesktopFiles(store: LocalStore): DesktopWorkspaceFiles {
  const files = createWorkspaceFiles(store)
  const names = new AssetNames(store, files)
  const tags = new AssetTags(store, files)
  // Tells the names about paths the plain files have indexed, so changes made through methods that
  // aren't overridden below reach them too.
  files.hooks.indexed = (project, changed, change) => names.indexed({ project }, changed, change)

  // The name is spread last, so its fields win over fields of the same name in `file`.
  const withName = async <File extends object>(scope: FileScope, path: string, file: File) => ({
    ...file,
    ...((await names.of(scope, path)) ?? NAMELESS),
  })

  /** By the snapshot of the files alone, which is the same record while nothing has changed. */
  const snapshots = new WeakMap<WorkspaceListSnapshot, DesktopListSnapshot>()
  async function listSnapshot(project?: string) {
    const scope = await files.scope(project)
    const known = snapshots.get(await files.listSnapshot(scope.project))
    if (known) return known
    // Naming can change rows, so the plain snapshot is read again afterwards. Under the earlier
    // one the result might be stored for a state that has passed, and the next call would miss it.
    await names.nameUnnamed(scope)
    const plain = await files.listSnapshot(scope.project)
    const entries = await decorate(store, scope, plain.entries)
    const snapshot = {
      entries,
      filesRevision: plain.filesRevision,
      // A getter, so the hash is worked out when someone asks for it and not for every listing.
      // Paths and tag revisions suffice without the tags, because `AssetTags.write` gives a new
      // revision each time.
      get assetTagsRevision() {
        const revisions = entries.map(entry => [entry.path, entry.tagRevision])
        return hash('sha256', JSON.stringify(revisions))
      },
    }
    snapshots.set(plain, snapshot)
    return snapshot
  }

  // The file is written first, as its name is looked up by path afterwards.
  async function writeStream(write: StreamedWrite) {
    const written = await files.writeStream(write)
    return withName(await files.scope(write.project), write.path, written)
  }

  // The spread has to come first: what follows replaces the plain methods of the same name.
  // `names` and `tags` keep working on the plain `files`.
  return {
    ...files,
    async stat(path, project) {
      const scope = await files.scope(project)
      return withName(scope, path, await files.stat(path, scope.project))
    },
    async locate(path, project) {
      const scope = await files.scope(project)
      return withName(scope, path, await files.locate(path, scope.project))
    },
    // A new array, so a caller that sorts or cuts the list leaves the stored snapshot alone. The
    // entries themselves are shared with it.
    list: async project => [...(await listSnapshot(project)).entries],
    listSnapshot,

    writeStream,
    importFile: fileImporter(writeStream),

    renameAsset: async (project, change, assertCurrent) =>
      names.rename(await files.scope(project), change, assertCurrent),
    assetTagCatalog: async project => tags.catalogue(await files.scope(project)),
    // The scope is resolved before the transaction in `tags.change` begins; `assertCurrent` is
    // passed on to be called inside it.
    changeAssetTags: async (project, change, assertCurrent) =>
      tags.change(await files.scope(project), change, assertCurrent),
    restoreAssetMetadata: async (project, file, metadata) =>
      restoreAssetMetadata({ names, tags }, await files.scope(project), file, metadata),
  }
}

async function decorate(
  store: LocalStore,
  { project }: FileScope,
  entries: readonly WorkspaceListEntry[],
): Promise<DesktopListEntry[]> {
  // One query fetches the rows of the whole project, and the map below finds each by path, instead
  // of a query per file.
  const rows = await store.all<AssetName & { path: string; tags: string; tagRevision: string }>(
    `SELECT path, asset_tags AS tags, asset_tags_revision AS tagRevision, ${ASSET_NAME_COLUMNS}
     FROM workspace_files WHERE user_id = ? AND project_id = ?`,
    LOCAL_USER,
    project,
  )
  const known = new Map(rows.map(row => [row.path, row]))
  return entries.map(entry => {
    // a file can have gone since the list was read
    const row = known.get(entry.path) ?? { ...NAMELESS, tags: '[]', tagRevision: '' }
    // The listed entry wins over the row where both have a field. `tags` comes last because the
    // row's value is JSON text and must be replaced by the ids.
    return { ...row, ...entry, tags: readTags(row.tags) }
  })
}
