import { byAxis, vector, type Vector } from '#director-document/math/vectors'
import type { DirectorScene, SceneObject } from '#director-document/schema/scene'
import { frameBoxInViewport, type Box } from './frame-box.ts'

/** From the front and a little above: sets are open there. */
const DIRECTION = vector(1.2, 1.4, 5)
const WHOLE_PICTURE = { left: 0, top: 0, right: 1, bottom: 1, width: 1, height: 1 }

/** The first things on a stage bring the scene's camera close. */
export function withFirstView(scene: DirectorScene, box: Box): DirectorScene {
  const { camera } = scene.sceneConfig
  if (scene.objectList.length) return scene
  const { position, target } = frameBoxInViewport(
    { ...camera, aspect: 16 / 9 },
    box,
    DIRECTION,
    WHOLE_PICTURE,
  )
  return {
    ...scene,
    sceneConfig: { ...scene.sceneConfig, camera: { ...camera, position }, controls: { target } },
  }
}

/** Around solids that are neither turned nor scaled, as those of the library. */
export function boundsOfSolids(objects: SceneObject[]): Box {
  const corners = objects.map(({ position, geometry }) => {
    const size = (name: string) => Number(geometry[name] ?? 0)
    const round = Math.max(size('radius'), size('radiusTop'), size('radiusBottom'))
    const half = vector(
      Math.max(round, size('width') / 2),
      Math.max(size('radius'), size('height') / 2),
      Math.max(round, size('depth') / 2),
    )
    return { position, half }
  })
  const most = (side: (corner: { position: Vector; half: Vector }) => Vector, pick: typeof Math.max) =>
    byAxis(axis => pick(...corners.map(corner => side(corner)[axis])))
  return {
    min: most(({ position, half }) => byAxis(axis => position[axis] - half[axis]), Math.min),
    max: most(({ position, half }) => byAxis(axis => position[axis] + half[axis]), Math.max),
  }
}
