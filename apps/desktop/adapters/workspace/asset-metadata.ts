import { safeAssetName } from '#contracts/workspace/asset-name'
import type { AssetTag } from '#contracts/workspace/asset-tags'
import { isRecord } from '#contracts/json'
import { LOCAL_USER } from '#runtime-core/local-user'
import type { FileScope } from '#workspace-core/file-scope'
import type { AssetNames } from './asset-names.ts'
import { type AssetTags, readTags } from './asset-tags.ts'
import type { LocalStore } from '#adapters/store/local-store'
import { lastSegment } from '#contracts/workspace/workspace-path'

/** A file's name and tags as they go into the trash with it. The texts are the row's own columns. */
export type TrashAssetMetadata = {
  display_name?: string
  original_name?: string
  name_source?: string
  asset_tags?: string
  /** The project's own tags: a restored file may need one that is gone. */
  tagDefinitions?: AssetTag[]
}

/** By path, for any number of a project's files. */
export async function readAssetMetadata(
  store: LocalStore,
  { project }: FileScope,
  paths: readonly string[],
): Promise<Map<string, TrashAssetMetadata>> {
  const rows = await store.all<Omit<TrashAssetMetadata, 'tagDefinitions'> & { path: string }>(
    `SELECT path, display_name, original_name, name_source, asset_tags FROM workspace_files
     WHERE user_id = ? AND project_id = ? AND path IN (SELECT value FROM json_each(?))`,
    LOCAL_USER,
    project,
    JSON.stringify(paths),
  )
  const tagDefinitions = await store.all<AssetTag>(
    'SELECT id, label FROM workspace_asset_tags WHERE user_id = ? AND project_id = ? ORDER BY rowid',
    LOCAL_USER,
    project,
  )
  return new Map(rows.map(({ path, ...row }) => [path, { ...row, tagDefinitions }]))
}

/** Gives a restored file its name and tags back, in the transaction that restores it. */
export async function restoreAssetMetadata(
  { names, tags }: { names: AssetNames; tags: AssetTags },
  scope: FileScope,
  { path, mime }: { path: string; mime: string },
  { display_name, original_name = '', name_source, asset_tags, tagDefinitions = [] }: TrashAssetMetadata,
) {
  const wanted = display_name || original_name || lastSegment(path)
  await names.write(scope, path, {
    displayName: safeAssetName(wanted, mime, path),
    originalName: original_name,
    sourceKind: name_source || 'restored',
  })

  let ids = readTags(asset_tags ?? '[]')
  for (const { id, label } of tagDefinitions.filter(isTag)) {
    if (!ids.includes(id)) continue
    const catalogue = await tags.catalogue(scope)
    const present = catalogue.find(tag => tag.id === id) ?? catalogue.find(tag => tag.label === label)
    if (!present) await tags.create(scope, { id, label })
    else ids = ids.map(tag => (tag === id ? present.id : tag))
  }
  const known = new Set((await tags.catalogue(scope)).map(tag => tag.id))
  await tags.write(
    scope,
    path,
    [...new Set(ids)].filter(id => known.has(id)),
  )
}

function isTag(tag: unknown): tag is AssetTag {
  return (
    isRecord(tag) && typeof tag.id === 'string' && typeof tag.label === 'string' && tag.label.trim() !== ''
  )
}
