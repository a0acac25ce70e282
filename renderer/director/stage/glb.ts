import { Group, type Object3D } from 'three'
import { failure } from '#contracts/errors'
import { type Message, msg } from '#contracts/i18n/message'
import type { SceneObject } from '#director-document/schema/scene'
import { translateUi } from '#renderer/i18n'
import { createGltfLoader } from '#renderer/scene-engine'
import { boxOf, undersideOf } from './boxes.ts'
import type { DirectorStage } from './stage-types.ts'

export const GLB_TYPE = 'model/gltf-binary'

type Part = { uri?: unknown }
type Accessor = { count: number; type: string; bufferView?: number; sparse?: object }

const NUMBERS: Record<string, number> = { SCALAR: 1, VEC2: 2, VEC3: 3, VEC4: 4, MAT2: 4, MAT3: 9, MAT4: 16 }
/** A gigabyte. */
const MOST_MADE_UP = 2 ** 28

const DRACO = 'KHR_draco_mesh_compression'
/** Their decoders need WebAssembly, which the page's policy forbids. */
const unreadPackings: Record<string, string> = {
  EXT_meshopt_compression: 'Meshopt',
  KHR_meshopt_compression: 'Meshopt',
  KHR_texture_basisu: 'KTX2',
}

/** Reads a model from its own bytes alone: the loader would fetch any address that a file names. */
export async function parseGlb(bytes: ArrayBuffer): Promise<Object3D> {
  const isOwn = ({ uri }: Part) => uri === undefined || /^(data|blob):/.test(String(uri))
  let refusal: Error | undefined
  const refuse = (reason: string | Message) => (refusal = failure(reason))
  const loader = (await createGltfLoader()).register(({ json }) => {
    if (![...(json.buffers ?? []), ...(json.images ?? [])].every(isOwn))
      throw refuse('模型引用了外部文件，请导出为内嵌资源的 GLB')
    const required: string[] = json.extensionsRequired ?? []
    const packing = required.map(name => unreadPackings[name]).find(Boolean)
    if (packing) throw refuse(msg`无法读取 ${packing} 压缩的模型，请改用 Draco 压缩或不压缩导出`)
    const size = required.includes(DRACO) ? Infinity : bytes.byteLength
    if (!isPlausible(json.accessors ?? [], size)) throw new Error('More points than bytes')
    return { name: 'own_bytes_only' }
  })
  try {
    if (new TextDecoder().decode(bytes.slice(0, 4)) !== 'glTF') throw new Error('No GLB header')
    // the holder takes the object's transform, and leaves the model its own
    return new Group().add((await loader.parseAsync(bytes, '')).scene)
  } catch (cause) {
    throw refusal ?? failure('无法读取这个 GLB 模型，请检查文件', 422, { cause })
  }
}

/** The loader makes up numbers that a file has no data for, so that a few bytes could ask for any amount of memory. */
function isPlausible(accessors: Accessor[], size: number) {
  const madeUp = accessors
    .filter(({ bufferView, sparse }) => bufferView === undefined || sparse)
    .reduce((sum, { count, type }) => sum + count * (NUMBERS[type] ?? 1), 0)
  return madeUp <= MOST_MADE_UP && accessors.every(({ count }) => count >= 0 && count <= size)
}

async function loadGlb(address: string) {
  const reply = await fetch(address)
  if (!reply.ok) throw failure('外部素材未注册或已更新，请重新导入', reply.status)
  const bytes = await reply.arrayBuffer()
  const model = await parseGlb(bytes)
  boxOf(model) // parts with bones note their boxes, which their copies couldn't measure before they are drawn
  return { model, underside: undersideOf(boxOf(model, true)), size: bytes.byteLength }
}

/** By their addresses, which name the revision; the one that was used last comes last. */
const parsed = new Map<string, ReturnType<typeof loadGlb>>()
const MOST_KEPT = 256 * 1024 * 1024

/**
 * A new copy, which shares its shapes and surfaces with all others: a stage is built anew with nearly every edit. Its
 * place is the middle of its underside if it is `standing`, else the origin of its file.
 */
export async function importedModel(address: string, standing: boolean) {
  const [{ clone }, loading] = [
    await import('three/addons/utils/SkeletonUtils.js'),
    parsed.get(address) ?? loadGlb(address),
  ]
  parsed.delete(address)
  parsed.set(address, loading)
  try {
    const { model, underside } = await loading
    const copy = clone(model)
    if (standing) for (const part of copy.children) part.position.sub(underside)
    return copy
  } catch (error) {
    parsed.delete(address)
    throw error
  } finally {
    void forgetOldest()
  }
}

async function forgetOldest() {
  let kept = 0
  for (const [address, loading] of [...parsed].reverse()) {
    kept += (await loading.catch(() => undefined))?.size ?? 0
    if (kept > MOST_KEPT) parsed.delete(address)
  }
}

/** The visible objects as they stand now, in one file. */
export async function exportStageGlb(stage: DirectorStage, objects: SceneObject[], title = '') {
  const [{ GLTFExporter }, { clone }] = await Promise.all([
    import('three/addons/exporters/GLTFExporter.js'),
    import('three/addons/utils/SkeletonUtils.js'),
  ])
  const group = Object.assign(new Group(), { name: title || translateUi('导演场景') })
  for (const { halvixId, hidden, name, objType } of objects) {
    const live = stage.objectOf(halvixId)
    if (!hidden && live?.visible)
      group.add(Object.assign(clone(live), { name: name || live.name || objType }))
  }
  if (!group.children.length) throw failure('场景中没有可导出的可见资产')
  group.traverse(part => (part.userData = {})) // records, with paths of the project in them
  group.updateMatrixWorld(true)

  const bytes = await new GLTFExporter()
    .parseAsync(group, { binary: true })
    .catch((error: unknown) => Promise.reject(error || failure('GLB 导出失败')))
  if (!(bytes instanceof ArrayBuffer)) throw failure('GLB 导出返回了非二进制结果')
  return new File([bytes], `${group.name.replace(/[\\/:*?"<>|]/g, '_')}.glb`, { type: GLB_TYPE })
}
