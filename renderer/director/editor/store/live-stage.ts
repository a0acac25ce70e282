import { Box3, Box3Helper, Object3D } from 'three'
import { OrbitControls } from 'three/addons/controls/OrbitControls.js'
import { PointerLockControls } from 'three/addons/controls/PointerLockControls.js'
import { TransformControls } from 'three/addons/controls/TransformControls.js'
import type { DirectorCameraBody } from '#renderer/director/stage/cameras'
import type { PlanAnimationPlayer } from '#renderer/director/stage/plan-player'
import type { DirectorStage } from '#renderer/director/stage/stage-types'

export type LiveStage = ReturnType<typeof createLiveStage>

/** A stage with what the editor adds to it. Its canvas must be in the page. */
export function createLiveStage(stage: DirectorStage) {
  const { camera, scene, renderer } = stage
  const canvas = renderer.domElement
  const walker = new PointerLockControls(camera, canvas)
  const orbit = new OrbitControls(camera, canvas)
  const gizmo = new TransformControls(camera, canvas)
  gizmo.size = 0.8
  /** Stands for a prop while the gizmo holds it. */
  const pivot = Object.assign(new Object3D(), { name: 'directorAssemblyPivot' })
  const outline = Object.assign(new Box3Helper(new Box3(), '#d8d8dc'), { visible: false })
  /** By anchor id. */
  const bodies = new Map<string, DirectorCameraBody>()
  const cameraBodies = new Object3D()
  /** All that no picture shows. */
  const aids = new Object3D().add(gizmo.getHelper(), pivot, outline, cameraBodies)
  scene.add(aids)

  // a view that moves casts no other shadows: they are drawn again when an object has moved
  renderer.shadowMap.autoUpdate = false
  renderer.shadowMap.needsUpdate = true
  walker.addEventListener('change', stage.invalidate)
  orbit.addEventListener('change', stage.invalidate)
  gizmo.addEventListener('change', stage.invalidate)

  return {
    ...{ stage, canvas, walker, orbit, gizmo, pivot, outline, bodies, cameraBodies, aids },
    player: undefined as PlanAnimationPlayer | undefined,
    dispose() {
      for (const part of [walker, orbit, gizmo.detach(), outline, ...bodies.values()]) part.dispose()
      aids.removeFromParent()
      stage.dispose()
      canvas.remove()
    },
  }
}
