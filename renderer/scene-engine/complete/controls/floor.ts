import { Raycaster, Vector3, type Camera, type Object3D, type Scene } from 'three'

/** How high a step may be. */
const RAY_START_ABOVE = 2
const DOWN = new Vector3(0, -1, 0)

/** The height of what the walker stands on, which is neither a part of itself nor hidden. */
export function floorHeightUnder(walker: Object3D, scene: Scene, camera: Camera) {
  const origin = walker.getWorldPosition(new Vector3())
  origin.y += RAY_START_ABOVE
  const ray = new Raycaster(origin, DOWN)
  ray.camera = camera // sprites and wide lines throw without it
  const candidates: Object3D[] = []
  const collect = (object: Object3D) => {
    if (object === walker || !object.visible) return
    candidates.push(object)
    object.children.forEach(collect)
  }
  collect(scene)
  scene.updateMatrixWorld() // what was added since the last picture has no place yet
  return ray.intersectObjects(candidates, false)[0]?.point.y
}
