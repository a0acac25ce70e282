/*
 * Brings a panorama picture or a GLB model from the user's disk onto the stage. Both routes check
 * the file, upload it, and only then write the resulting address to the store, so a refused file
 * leaves the document as it was. A model is also parsed and measured on the way, which yields its
 * scale and a place beside what already stands there. The two import functions run under whileBusy
 * and hand their failures to report instead of rejecting.
 */
import { Box3 } from 'three'
import { failure } from '#contracts/errors'
import { LARGEST_EXTERNAL_ASSET } from '#director-document/contract/asset-indexes'
import { addObjects } from '#director-document/edits/objects'
import { copyVector, vector } from '#director-document/math/vectors'
import { asScale, isGlbPath, type SceneObject } from '#director-document/schema/scene'
import { boxOf, isFinite, metresPerUnit, placeBeside, undersideOf } from '#renderer/director/stage/boxes'
import { GLB_TYPE, parseGlb } from '#renderer/director/stage/glb'
import { withOffscreenStage } from '#renderer/director/stage/offscreen'
import { translateUi } from '#renderer/i18n'
import type { DirectorState } from './director-state.ts'
import { inScene } from './scene-edits.ts'

export const PANORAMA_TYPES = ['image/png', 'image/jpeg', 'image/webp']
const LARGEST_PANORAMA = { bytes: 32 * 1024 * 1024, width: 16384, pixels: 32_000_000 }

/** The user's own files. Each is looked at before anything is stored. */
export function imports({
  surroundings,
  store,
  registry,
  look,
  selectedObjectId,
  whileBusy,
  updateStage,
  report,
}: DirectorState) {
  async function setPanorama(file: File) {
    await checkPanorama(file)
    const url = await surroundings.upload(file)
    await store.updateStage({ panorama: { url, mimeType: file.type } })
    void registry.register(url, 'panorama')
  }

  /** None when the stage can't be built: one more model is no reason to refuse the next. */
  const boxesOnStage = () =>
    withOffscreenStage(store.scene.value, look.value, stage =>
      store.scene.value.objectList.map(({ halvixId }) => boxOf(stage.objectOf(halvixId)!)),
    ).catch(() => [])

  async function importModel(file: File) {
    if (!isGlbPath(file.name)) throw failure('请选择 GLB 格式的模型文件')
    if (file.size > LARGEST_EXTERNAL_ASSET)
      throw failure('参考素材文件过大，请减小文件后重新上传，并检查当前模型的素材限制。')
    const model = await parseGlb(await file.arrayBuffer())
    // The precise flag measures the vertices themselves, so a rotated part doesn't inflate the
    // box. A model without geometry leaves the box empty, which has to be caught before a size is
    // derived from it.
    const box = new Box3().setFromObject(model, true)
    if (box.isEmpty()) throw failure('这个 GLB 模型里没有可见的物体', 422)
    if (!isFinite(box)) throw failure('无法读取这个 GLB 模型，请检查文件', 422)
    const factor = metresPerUnit(box)
    // The box must shrink or grow by the same factor that the object gets as its scale below, or
    // it would be placed by the wrong size. With a factor of 0.01, a corner at 180 units ends up
    // at 1.8 metres.
    for (const corner of [box.min, box.max]) corner.multiplyScalar(factor)
    // translate moves the box in place and returns it, so box and shown are one and the same from
    // here on.
    const shown = box.translate(placeBeside(box, await boxesOnStage()))
    const object: SceneObject = {
      halvixId: crypto.randomUUID(),
      name: file.name.slice(0, -'.glb'.length).slice(0, 100) || translateUi('外部素材'),
      objType: 'external',
      assetMime: file.type || GLB_TYPE,
      geometry: { standing: true }, // so every size and turn stands on its place
      position: copyVector(undersideOf(shown)),
      scale: asScale(vector(factor, factor, factor)),
      material: { type: 'standard', color: '#b8b8be', roughness: 0.75 },
    }
    // The result is dropped. It is a trial before the upload; the commit adds the object again, to
    // the scene as it stands by then.
    addObjects(store.scene.value, [object]) // is there room?
    const assetPath = await surroundings.upload(file)
    // Registered before the commit, so that no object enters the scene with a model the registry
    // has turned down.
    if (!(await registry.register(assetPath, 'model', file.name))) throw failure('上传失败')
    await store.commit(inScene(scene => addObjects(scene, [{ ...object, assetPath }])))
    selectedObjectId.value = object.halvixId
  }

  return {
    uploadPanorama: (file: File) =>
      whileBusy(() => setPanorama(file)).catch(error => report(error, '全景背景读取失败')),
    addExternalFile: (file: File) =>
      whileBusy(() => importModel(file)).catch(error => report(error, '文件导入失败')),

    /** The file stays: undo may bring it back. */
    async clearPanorama() {
      // Read before the update, which takes the address off the stage.
      const path = store.stage.value.panorama?.url
      await updateStage({ panorama: undefined }).catch(report)
      if (path) void registry.unregister(path)
    },
  }
}

async function checkPanorama(file: File) {
  if (!PANORAMA_TYPES.includes(file.type) || file.size > LARGEST_PANORAMA.bytes)
    throw failure('请选择 32 MB 以内的 PNG、JPG 或 WebP 全景图')
  const picture = await createImageBitmap(file)
  // The size is copied out because close() frees the bitmap. A picture of 8000 by 4000 has exactly
  // 32 million pixels and passes; 8192 by 4096 has the right shape but about 33.6 million, and is
  // refused.
  const { width, height } = picture
  picture.close()
  if (
    !(Math.abs(width / height - 2) < 0.02) ||
    width > LARGEST_PANORAMA.width ||
    width * height > LARGEST_PANORAMA.pixels
  )
    throw failure('全景图需要 2:1 比例，且不超过 3200 万像素')
}
