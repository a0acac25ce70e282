import { Box3 } from 'three'
import { isChosen, ownView } from '#director-document/camera/own-view'
import { viewOf, type CameraView } from '#director-document/schema/camera'
import { boxOf } from './boxes.ts'
import type { DirectorStage } from './stage-types.ts'

/** The view of a scene's own camera: the chosen one, or else of all that shows on its stage now. */
export function ownViewOf(
  { source, objectOf, camera }: Pick<DirectorStage, 'source' | 'objectOf' | 'camera'>,
  aspect = camera.aspect,
): CameraView {
  const stored = viewOf(source.sceneConfig)
  if (isChosen(stored)) return stored
  const shown = source.objectList.flatMap(({ halvixId }) => objectOf(halvixId) ?? [])
  const box = shown
    .filter(({ visible }) => visible)
    .reduce((whole, object) => whole.union(boxOf(object)), new Box3())
  return box.isEmpty() ? stored : ownView(stored, box, aspect)
}
