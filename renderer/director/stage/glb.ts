import { Group, type Object3D } from 'three'
import { failure } from '#contracts/errors'
import type { SceneObject } from '#director-document/schema/scene'
import { translateUi } from '#renderer/i18n'
import type { DirectorStage } from './stage-types.ts'

export const GLB_TYPE = 'model/gltf-binary'

type Part = { uri?: unknown }
type Accessor = { count: number; type: string; bufferView?: number; sparse?: object }

const NUMBERS: Record<string, number> = { SCALAR: 1, VEC2: 2, VEC3: 3, VEC4: 4, MAT2: 4, MAT3: 9, MAT4: 16 }
/** A gigabyte. */
const MOST_MADE_UP = 2 ** 28

/** Reads a model from its own bytes alone: the loader would fetch any address that a file names. */
export async function parseGlb(bytes: ArrayBuffer): Promise<Object3D> {
  const { GLTFLoader } = await import('three/addons/loaders/GLTFLoader.js')
  const foreign = failure('模型引用了外部文件，请导出为内嵌资源的 GLB')
  const isOwn = ({ uri }: Part) => uri === undefined || /^(data|blob):/.test(String(uri))
  const loader = new GLTFLoader().register(({ json }) => {
    if (![...(json.buffers ?? []), ...(json.images ?? [])].every(isOwn)) throw foreign
    if (!isPlausible(json.accessors ?? [], bytes.byteLength)) throw new Error('More points than bytes')
    return { name: 'own_bytes_only' }
  })
  try {
    if (new TextDecoder().decode(bytes.slice(0, 4)) !== 'glTF') throw new Error('No GLB header')
    // the holder takes the object's transform, and leaves the model its own
    return new Group().add((await loader.parseAsync(bytes, '')).scene)
  } catch (cause) {
    throw cause === foreign ? foreign : failure('无法读取这个 GLB 模型，请检查文件', 422, { cause })
  }
}

/** The loader makes up numbers that a file has no data for, so that a few bytes could ask for any amount of memory. */
function isPlausible(accessors: Accessor[], size: number) {
  const madeUp = accessors
    .filter(({ bufferView, sparse }) => bufferView === undefined || sparse)
    .reduce((sum, { count, type }) => sum + count * (NUMBERS[type] ?? 1), 0)
  return madeUp <= MOST_MADE_UP && accessors.every(({ count }) => count <= size)
}

export async function loadGlb(address: string) {
  const reply = await fetch(address)
  if (!reply.ok) throw failure('外部素材未注册或已更新，请重新导入', reply.status)
  return parseGlb(await reply.arrayBuffer())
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
