/*
 * Keeps a node's list of external assets in memory and in step with the stored registry. A read
 * replaces the whole list, while registering and unregistering patch it by path. Resolving goes
 * from an id or path through that list to a file address, and adopting a copied document brings
 * its files into the node's folder and registers them there.
 */
import { ref, shallowRef } from 'vue'
import { failure, onStatus } from '#contracts/errors'
import { nodeFolder } from '#contracts/workspace/project-layout'
import { lastSegment } from '#contracts/workspace/workspace-path'
import type { ExternalAsset } from '#director-document/contract/asset-indexes'
import type { DirectorDocument } from '#director-document/schema/document'
import {
  readDirectorExternalAssets,
  registerDirectorAsset,
  removeDirectorExternalAsset,
} from '#renderer/director/document/director-client'
import { translateUi } from '#renderer/i18n'
import type { DirectorSurroundings } from './director-surroundings.ts'

/** The models and panoramas that are registered for a node. */
export function createAssetRegistry({ nodeId, data, files }: DirectorSurroundings) {
  const assets = shallowRef<ExternalAsset[]>([])
  const revision = ref('')
  // Register filters through this before appending, so registering a path again replaces its entry
  // instead of adding a second.
  const without = (path: string) => assets.value.filter(asset => asset.path !== path)

  async function read() {
    const answer = await readDirectorExternalAssets(nodeId)
    // Without an answer, the list and revision stay as they were.
    if (!answer) return
    assets.value = answer.index.assets
    revision.value = answer.revision
  }

  /** Whether it was registered. */
  async function register(path: string, kind: 'model' | 'panorama', name = translateUi('全景背景')) {
    const asset = (await registerDirectorAsset(nodeId, path, kind, name))?.asset
    if (asset) assets.value = [...without(path), asset]
    return Boolean(asset)
  }

  /** Another node's file, in this node's folder. One that is lost keeps its path, and can be removed in the editor. */
  async function adopt(path: string, kind: 'model' | 'panorama', name?: string) {
    const own = `${nodeFolder(nodeId)}/${lastSegment(path)}`
    const exists = (file: string) =>
      files()
        .stat(file)
        .then(Boolean)
        .catch(onStatus(404, () => false))
    if (!(await exists(own))) {
      // A lost source returns before registration, so the copy of the document goes on without an
      // error.
      if (!(await exists(path))) return path
      await files().copy(path, own)
    }
    if (!(await register(own, kind, name))) throw failure('上传失败')
    return own
  }

  return {
    assets,
    revision,
    read,
    register,

    async unregister(path: string) {
      assets.value = without(path)
      await removeDirectorExternalAsset(nodeId, path)
    },

    /** The address of an imported model, while its file is the one that was registered. */
    async resolve(reference: string) {
      const find = () => assets.value.find(({ id, path }) => path === reference || id === reference)
      // The registry is read again only on a miss, and once.
      if (!find()) await read()
      const asset = find()
      if (asset?.kind !== 'model') throw failure('外部素材未注册或已更新，请重新导入', 404)
      // The file's revision is compared at each call, so a file changed since registration gives
      // 409, while an unknown one gives 404.
      if ((await files().stat(asset.path)).revision !== asset.revision)
        throw failure('外部素材已更新，请重新导入', 409)
      return files().url(asset.path)
    },

    async adoptCopy(document: DirectorDocument) {
      // One at a time: when two objects share a path, the second finds the file already copied.
      for (const object of document.scene.objectList)
        if (object.assetPath)
          object.assetPath = await adopt(object.assetPath, 'model', `${object.name ?? ''}.glb`)
      if (data.panorama) data.panorama = { ...data.panorama, url: await adopt(data.panorama.url, 'panorama') }
      return document
    },
  }
}
