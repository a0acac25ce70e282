import {
  BoxGeometry,
  BufferGeometry,
  EdgesGeometry,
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

/** In metres. A camera that is nearer to the viewer shows only its edges. */
const NEAR_VIEWER = 2

/**
 * What stands on the stage for an anchor, whose tracking the caller has resolved. The selected one shows its view. A new
 * camera stands where the user looks from, so it must hide nothing from whoever steps back.
 */
export function buildDirectorCameraBody(anchor: CameraAnchor, aspect: number, selected: boolean) {
  const sheer = { transparent: true, depthWrite: false }
  const surface = new MeshBasicMaterial({
    ...sheer,
    color: selected ? '#ffffff' : '#d8d8dc',
    opacity: selected ? 0.3 : 0.2,
  })
  const body = Object.assign(new Mesh(new BoxGeometry(0.28, 0.18, 0.26), surface), {
    name: 'directorCameraBody',
  })
  const ink = new LineBasicMaterial({ ...sheer, color: '#f2f2f3', opacity: 0.75 })
  const edges = new LineSegments(new EdgesGeometry(body.geometry), ink)
  body.position.z = edges.position.z = 0.13
  const lines = selected ? [edges, new LineSegments(frustumOf(anchor, aspect), ink)] : [edges]
  const group = Object.assign(new Group(), {
    name: 'directorCamera',
    userData: { cameraAnchorId: anchor.id },
  }).add(body, ...lines)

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
    /** Before each frame. What is hidden takes no clicks either. */
    faceViewer: (viewer: PerspectiveCamera) =>
      void (body.visible = viewer.position.distanceTo(group.position) > NEAR_VIEWER),
    dispose() {
      group.removeFromParent()
      for (const part of [body.geometry, surface, ink, ...lines.map(({ geometry }) => geometry)])
        part.dispose()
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
