import {
  BoxGeometry,
  BufferGeometry,
  Group,
  LineBasicMaterial,
  LineSegments,
  Mesh,
  MeshBasicMaterial,
  Vector3,
  type PerspectiveCamera,
} from 'three'
import {
  cameraPoseAt,
  poseOfView,
  targetDistance,
  viewOfPose,
  type CameraPose,
} from '#director-document/camera/camera-pose'
import type { TrackingResolver } from '#director-document/camera/tracking'
import { radians } from '#director-document/math/rotations'
import { clamp } from '#director-document/math/vectors'
import type { CameraAnchor, CameraFrame, CameraView } from '#director-document/schema/camera'

const resolverOf = (camera: PerspectiveCamera) =>
  camera.userData.directorResolveTarget as TrackingResolver | undefined

function poseCamera(
  camera: PerspectiveCamera,
  { position, quaternion: { x, y, z, w }, fov, near, far }: CameraPose,
) {
  camera.position.copy(position)
  camera.quaternion.set(x, y, z, w)
  Object.assign(camera, { fov, near, far }).updateProjectionMatrix()
  camera.updateMatrixWorld()
}

/** A stage's camera knows where bound objects are; another one ignores bindings unless it is told. */
export const applyViewToCamera = (
  camera: PerspectiveCamera,
  view: CameraView,
  resolve = resolverOf(camera),
) => poseCamera(camera, poseOfView(view, resolve))

/** True from the last frame on. */
export function poseCameraAtTime(camera: PerspectiveCamera, frames: CameraFrame[], time: number) {
  poseCamera(camera, cameraPoseAt(frames, time, resolverOf(camera)))
  return time >= frames.at(-1)!.time
}

export const viewFromCamera = ({ camera }: { camera: PerspectiveCamera }) => viewOfPose(camera)

export type DirectorCameraBody = ReturnType<typeof buildDirectorCameraBody>

/** What stands on the stage for an anchor, whose tracking the caller has resolved. The selected one shows its view. */
export function buildDirectorCameraBody(anchor: CameraAnchor, aspect: number, selected: boolean) {
  const sheer = { transparent: true, depthWrite: false }
  const surface = new MeshBasicMaterial({
    ...sheer,
    color: selected ? '#ffffff' : '#d8d8dc',
    opacity: selected ? 0.9 : 0.35,
  })
  const body = Object.assign(new Mesh(new BoxGeometry(0.28, 0.18, 0.26), surface), {
    name: 'directorCameraBody',
  })
  body.position.z = 0.13
  const group = Object.assign(new Group(), {
    name: 'directorCamera',
    userData: { cameraAnchorId: anchor.id },
  }).add(body)
  const lines = selected
    ? new LineSegments(
        frustumOf(anchor, aspect),
        new LineBasicMaterial({ ...sheer, color: '#f2f2f3', opacity: 0.75 }),
      )
    : undefined
  if (lines) group.add(lines)

  function updatePose(view: CameraView) {
    const {
      position,
      quaternion: { x, y, z, w },
    } = poseOfView(view)
    group.position.copy(position)
    group.quaternion.set(x, y, z, w)
  }
  updatePose(anchor)

  return {
    group,
    body,
    updatePose,
    dispose() {
      group.removeFromParent()
      for (const part of [body.geometry, surface, lines?.geometry, lines?.material]) part?.dispose()
    },
  }
}

function frustumOf(view: CameraView, aspect: number) {
  const depth = clamp(targetDistance(view) * 0.35, 1.5, 4)
  const half = Math.tan(radians(view.camera.fov) / 2) * depth
  const corner = (x: number, y: number) => new Vector3(x * half * aspect, y * half, -depth)
  const corners = [corner(-1, -1), corner(1, -1), corner(1, 1), corner(-1, 1)]
  const peak = new Vector3(0, 0.25, 0.12)
  const upMark = [new Vector3(-0.12, 0.12, 0.12), peak, peak, new Vector3(0.12, 0.12, 0.12)]
  const edges = corners.flatMap((point, index) => [new Vector3(), point, point, corners[(index + 1) % 4]!])
  return new BufferGeometry().setFromPoints([...edges, ...upMark])
}
