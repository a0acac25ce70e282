/*
 * Measures objects on the live stage and projects the results onto the screen. The boxes are
 * unions in world space, and an empty box stands for nothing found, which the projection turns
 * into null. Labels take the same way from world to view, but as a single point above each
 * mannequin and in percent instead of pixels.
 */
import { Box3, Vector3, type PerspectiveCamera } from 'three'
import { boxCorners, type ScreenRectangle } from '#director-document/camera/frame-box'
import { membersOf } from '#director-document/edits/assemblies'
import { isMannequin, type SceneObject } from '#director-document/schema/scene'
import { boxOf } from '#renderer/director/stage/boxes'
import { translateUi } from '#renderer/i18n'
import type { LiveStage } from './live-stage.ts'

/** In percent of the view. */
export type ActorLabel = { id: string; name: string; left: number; top: number }

/**
 * Both are heights in scene units: a label's point lies 0.16 above the head, and 0.26 is kept free
 * there when framing.
 */
const LABEL = { above: 0.16, room: 0.26 }

/** Around an anchor's body, a prop or an object. */
export function selectionBox({ stage, bodies }: LiveStage, objects: SceneObject[], id: string) {
  const body = bodies.get(id)
  // The group may have moved since the last frame, so its matrices are brought up to date before
  // measuring.
  body?.group.updateMatrixWorld()
  const parts = body
    ? [body.body]
    : membersOf(objects, id).flatMap(({ halvixId }) => stage.objectOf(halvixId) ?? [])
  // Starts from an empty box, which is also the answer for an id without parts.
  return parts.reduce((box, part) => box.union(boxOf(part)), new Box3())
}

/** The box that the view frames, with room for gizmo and labels; all that can be seen for the empty id. */
export function framingBox(live: LiveStage, objects: SceneObject[], id: string, labelled: boolean) {
  if (live.bodies.has(id)) return selectionBox(live, objects, id)
  const whole = new Box3()
  for (const object of id ? membersOf(objects, id) : objects.filter(({ hidden }) => !hidden)) {
    const part = live.stage.objectOf(object.halvixId)
    if (!part) continue
    const box = boxOf(part)
    if (labelled && isMannequin(object)) box.max.y += LABEL.room
    // An object's origin can lie outside its geometry, so that point is taken in too.
    whole.union(box).expandByPoint(part.position)
  }
  return whole
}

export function projectBoxToScreen(
  camera: PerspectiveCamera,
  box: Box3,
  width: number,
  height: number,
): ScreenRectangle | null {
  if (box.isEmpty()) return null
  // Projecting uses the inverse of the camera's world matrix, which would be stale after a move
  // without this.
  camera.updateMatrixWorld()
  const corners = boxCorners(box).map(corner => new Vector3().copy(corner).project(camera))
  // Projected x runs from -1 to 1: on a width of 800, x = 0.5 lands at 600. For y the direction is
  // reversed, as the screen counts downwards.
  const across = corners.map(({ x }) => ((x + 1) * width) / 2)
  const down = corners.map(({ y }) => ((1 - y) * height) / 2)
  return {
    left: Math.min(...across),
    right: Math.max(...across),
    top: Math.min(...down),
    bottom: Math.max(...down),
  }
}

/** Over the heads of the mannequins that are in view. */
export function actorLabels({ stage }: LiveStage, objects: SceneObject[]) {
  stage.camera.updateMatrixWorld()
  return objects.filter(isMannequin).flatMap(({ halvixId: id, name }): ActorLabel[] => {
    const mannequin = stage.objectOf(id)
    if (!mannequin?.visible) return []
    const box = boxOf(mannequin)
    const { x, y, z } = box
      .getCenter(new Vector3())
      .setY(box.max.y + LABEL.above)
      .project(stage.camera)
    // The test of z drops points before the near plane or beyond the far one; x and y alone would
    // let through heads behind the camera.
    const inView = [x, y, z].every(coordinate => Math.abs(coordinate) < 1)
    return inView ? [{ id, name: name || translateUi('角色'), left: (x + 1) * 50, top: (1 - y) * 50 }] : []
  })
}
