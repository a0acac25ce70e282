import {
  BufferGeometry,
  InstancedMesh,
  Light,
  Material,
  Texture,
  type Mesh,
  type Object3D,
  type SkinnedMesh,
} from 'three'
import { unregisterObject } from './object-registry.ts'

/** Each frees one kind of object that holds more than graphics memory, and answers whether the object was of it. */
export const objectDisposers: ((object: Object3D) => boolean)[] = []

/** Takes a tree out of its scene and leaves it whole, to be added elsewhere. */
export function detachAndUnregister(root: Object3D) {
  unregisterObject(root, { keepDescriptor: false }).removeFromParent()
}

/** Takes a tree out of its scene and frees its graphics memory, even what objects outside it still use. */
export function disposeObjectTree(root: Object3D) {
  detachAndUnregister(root)
  const objects: Object3D[] = []
  root.traverse(object => objects.push(object))
  const resources = new Set<{ dispose(): void }>()
  for (const object of objects.reverse()) {
    if (objectDisposers.some(dispose => dispose(object))) continue
    for (const resource of resourcesOf(object)) resources.add(resource)
    object.clear()
  }
  for (const resource of resources) resource.dispose()
}

export const materialsOf = (object: Object3D) =>
  [(object as Mesh).material].flat().filter(material => material instanceof Material)

function* resourcesOf(object: Object3D) {
  const { geometry } = object as Mesh
  if (geometry instanceof BufferGeometry) yield geometry
  for (const material of materialsOf(object)) yield* [...texturesOf(material), material]
  const { isSkinnedMesh, skeleton } = object as Partial<SkinnedMesh>
  if (isSkinnedMesh && skeleton) yield skeleton // it holds its bones' matrices
  // a light holds its shadow map, an instanced mesh its matrices
  if (object instanceof Light || object instanceof InstancedMesh) yield object
}

function texturesOf(material: Material & { uniforms?: Record<string, { value: unknown } | null> }) {
  const uniforms = Object.values(material.uniforms ?? {}).flatMap(uniform => uniform?.value)
  return [...Object.values(material), ...uniforms].filter(value => value instanceof Texture)
}
