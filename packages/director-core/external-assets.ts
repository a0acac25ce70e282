import { hash } from 'node:crypto'
import { failure, statusOf } from '#contracts/errors'
import { sameJson } from '#contracts/json'
import {
  directorExternalAssetIndexSchema,
  LARGEST_EXTERNAL_ASSET,
  MOST_EXTERNAL_ASSETS,
  type ExternalAsset,
} from '#director-document/contract/asset-indexes'
import { NEW_REVISION } from '#director-document/contract/fields'
import { directorExternalAssetIndexPath } from '#director-document/contract/paths'
import { fileDigest } from '#runtime-core/file-digest'
import { readJsonFile, type StageFiles } from './stage-files.ts'
import { now } from './tables.ts'

const MOST_ATTEMPTS = 10

/** The models and panoramas that a stage may use. */
export async function readExternalAssets(files: StageFiles, projectId: string, nodeId: string) {
  const file = await readJsonFile(files, projectId, directorExternalAssetIndexPath(nodeId))
  const index = directorExternalAssetIndexSchema.parse(file?.value ?? { schemaVersion: 1, assets: [] })
  return { index, revision: file?.revision ?? NEW_REVISION }
}

/** Notes a project file as it is now, in place of what was noted for its path. */
export async function registerExternalAsset(
  files: StageFiles,
  projectId: string,
  { nodeId, path, kind, name }: Pick<ExternalAsset, 'path' | 'kind' | 'name'> & { nodeId: string },
) {
  const { revision, mime, size, diskPath, bytes } = await files.locate(path, projectId)
  if (mime === 'inode/directory') throw failure('文件不存在', 404)
  if (size > LARGEST_EXTERNAL_ASSET) throw failure('单个文件不能超过 200MB', 413)
  const sha256 = diskPath ? await fileDigest(diskPath, 'sha256', 'hex') : hash('sha256', bytes!)
  const asset: ExternalAsset = {
    id: crypto.randomUUID(),
    name,
    kind,
    path,
    revision,
    mime,
    size,
    sha256,
    createdAt: now(),
  }
  await changeAssets(files, projectId, nodeId, assets => {
    const others = assets.filter(other => other.path !== path)
    if (others.length >= MOST_EXTERNAL_ASSETS) throw failure('一个导演台最多登记 200 个外部素材', 409)
    return [...others, asset]
  })
  return asset
}

export const removeExternalAsset = (files: StageFiles, projectId: string, nodeId: string, path: string) =>
  changeAssets(files, projectId, nodeId, assets => assets.filter(asset => asset.path !== path))

async function changeAssets(
  files: StageFiles,
  projectId: string,
  nodeId: string,
  change: (assets: ExternalAsset[]) => ExternalAsset[],
) {
  for (let attempt = 1; ; attempt++) {
    const { index, revision } = await readExternalAssets(files, projectId, nodeId)
    const changed = directorExternalAssetIndexSchema.parse({ ...index, assets: change(index.assets) })
    if (sameJson(changed, index)) return
    try {
      await files.writeBytes({
        project: projectId,
        path: directorExternalAssetIndexPath(nodeId),
        mime: 'application/json',
        bytes: Buffer.from(JSON.stringify(changed)),
        revision: revision === NEW_REVISION ? null : revision,
      })
      return
    } catch (error) {
      if (statusOf(error) !== 409 || attempt === MOST_ATTEMPTS) throw error
    }
  }
}
