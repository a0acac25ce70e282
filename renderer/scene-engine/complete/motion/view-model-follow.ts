// Things held before the camera, like what a walker carries. They are direct children of the scene.
import { keepInUserData } from '#renderer/scene-engine/scope/attached-record'
import { Matrix4, Quaternion, Vector3, type Camera, type Object3D, type Scene } from 'three'

/** The pose is in the camera's frame. */
type FollowState = { camera: Camera; localPosition: Vector3; localQuaternion: Quaternion }

const KEY = 'halvixViewModelFollow'
const pose = new Matrix4()
const scale = new Vector3()

const followStateOf = (object: Object3D) => object.userData[KEY] as FollowState | undefined

export const followedCameraOf = (object: Object3D) => followStateOf(object)?.camera

/** Takes the object's own position and turn for its pose. */
export function setViewModelFollow(object: Object3D, camera: Camera) {
  const localPosition = object.position.clone()
  keepInUserData(object, KEY, { camera, localPosition, localQuaternion: object.quaternion.clone() })
}

/** Keeps the object where it now is before the camera. */
export function attachViewModelToCamera(object: Object3D, camera: Camera) {
  camera.updateWorldMatrix(true, false)
  object.updateWorldMatrix(true, false)
  const state: FollowState = { camera, localPosition: new Vector3(), localQuaternion: new Quaternion() }
  pose.copy(camera.matrixWorld).invert().multiply(object.matrixWorld)
  pose.decompose(state.localPosition, state.localQuaternion, scale)
  keepInUserData(object, KEY, { ...followStateOf(object), ...state })
}

export function applyViewModelFollow(object: Object3D, camera: Camera) {
  const state = followStateOf(object)
  if (state?.camera !== camera) return
  camera.updateWorldMatrix(true, false)
  pose.compose(state.localPosition, state.localQuaternion, scale.setScalar(1)).premultiply(camera.matrixWorld)
  pose.decompose(object.position, object.quaternion, scale)
  object.scale.setScalar(1)
  object.updateMatrixWorld()
}

export function updateViewModelFollow(scene: Scene, camera: Camera) {
  for (const object of scene.children) if (followStateOf(object)) applyViewModelFollow(object, camera)
}
