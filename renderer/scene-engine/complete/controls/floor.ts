import { Raycaster, Vector3, type Camera, type Object3D, type Scene } from 'three'

const DOWN = new Vector3(0, -1, 0)

/** The height of the first thing below `height` that is neither a part of the walker nor hidden. */
export function floorHeightUnder(walker: Object3D, height: number, scene: Scene, camera: Camera) {
  const ray = new Raycaster(walker.getWorldPosition(new Vector3()).setY(height), DOWN)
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
