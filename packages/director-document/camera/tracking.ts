import { failure } from '#contracts/errors'
import { mixVectors, subtract, vector, type Vector } from '#director-document/math/vectors'
import type { CameraView, Tracking, TrackingBinding } from '#director-document/schema/camera'
import type { AnimationPlan } from '#director-document/schema/plan'
import type { DirectorScene } from '#director-document/schema/scene'

/** Where a bound point is now, its offset included. Each stage has one. */
export type TrackingResolver = (binding: TrackingBinding) => Vector

/** `follow` moves the camera with an object, `lookAt` its target. */
export const bindingKinds = ['follow', 'lookAt'] as const
export type BindingKind = (typeof bindingKinds)[number]

/** A view, and the moment at which its objects count. */
export type SnapshotRequest = { view: CameraView; time: number; plan?: AnimationPlan }

export const missingTarget = () => failure('机位目标不存在，请先取消绑定')

export const bindingsOf = ({ camera }: CameraView) =>
  bindingKinds.flatMap(kind => camera.tracking?.[kind] ?? [])

/** A view's bindings, each changed, or dropped where the change gives nothing. */
export function mapBindings(
  { camera }: CameraView,
  change: (binding: TrackingBinding, kind: BindingKind) => TrackingBinding | undefined | false,
): Tracking {
  const changed = bindingKinds.map(kind => [
    kind,
    camera.tracking?.[kind] && change(camera.tracking[kind], kind),
  ])
  return Object.fromEntries(changed.filter(([, binding]) => binding)) as Tracking
}

export function withTracking<View extends CameraView>(view: View, bindings: Tracking): View {
  const { tracking, ...camera } = view.camera
  return { ...view, camera: bindings.follow || bindings.lookAt ? { ...camera, tracking: bindings } : camera }
}

/** The view with position and target where its bindings put them. The bindings stay. */
export function resolveViewTracking<View extends CameraView>(view: View, resolve?: TrackingResolver): View {
  const { tracking } = view.camera
  if (!tracking || !resolve) return view
  return {
    ...view,
    camera: tracking.follow ? { ...view.camera, position: resolve(tracking.follow) } : view.camera,
    controls: tracking.lookAt ? { target: resolve(tracking.lookAt) } : view.controls,
  }
}

/** The binding with the offset that makes it resolve to the view's own position or target. */
export function holdBinding(
  view: CameraView,
  binding: TrackingBinding,
  kind: BindingKind,
  resolve: TrackingResolver,
) {
  const point = kind === 'follow' ? view.camera.position : view.controls.target
  return { ...binding, offset: subtract(point, resolve({ ...binding, offset: vector() })) }
}

/** Binds a view to an object, or frees it, without a jump of the camera. */
export function bindView<View extends CameraView>(
  view: View,
  kind: BindingKind,
  objectId: string,
  resolve: TrackingResolver,
) {
  const resolved = resolveViewTracking(view, resolve)
  const tracking = mapBindings(view, (binding, other) => other !== kind && binding)
  if (objectId && kind === 'lookAt') tracking.lookAt = { objectId, point: 'center', offset: vector() }
  else if (objectId)
    tracking.follow = holdBinding(resolved, { objectId, point: 'root', offset: vector() }, kind, resolve)
  return withTracking(resolved, tracking)
}

/** The bindings part of the way between two views; nothing when they aren't bound to the same points. */
export function mixBindings(from: CameraView, to: CameraView, share: number): Tracking | undefined {
  const agree = bindingKinds.every(kind => {
    const [a, b] = [from.camera.tracking?.[kind], to.camera.tracking?.[kind]]
    return a?.objectId === b?.objectId && a?.point === b?.point
  })
  if (!agree) return undefined
  return mapBindings(from, (binding, kind) => ({
    ...binding,
    offset: mixVectors(binding.offset, to.camera.tracking![kind]!.offset, share),
  }))
}

export function validateTrackingTargets(scene: DirectorScene, views: CameraView[]) {
  const present = idsIn(scene)
  if (views.flatMap(bindingsOf).some(({ objectId }) => !present.has(objectId))) throw missingTarget()
}

/** Views that were bound to a deleted object keep the framing that they had in the old scene. */
export async function resolveCameraSnapshots<Request extends SnapshotRequest>(
  oldScene: DirectorScene,
  newScene: DirectorScene,
  requests: Request[],
  resolve: (requests: Request[]) => Promise<CameraView[]>,
) {
  const [before, after] = [idsIn(oldScene), idsIn(newScene)]
  const isDeleted = (binding?: TrackingBinding) =>
    !!binding && before.has(binding.objectId) && !after.has(binding.objectId)
  const views = requests.map(({ view }) => view)
  const detachedBindings = views.flatMap(bindingsOf).filter(isDeleted).length
  const changedIndices = [...views.keys()].filter(index => bindingsOf(views[index]!).some(isDeleted))
  if (!detachedBindings) return { views, detachedBindings, changedIndices }

  const resolvable = (view: CameraView) =>
    withTracking(
      view,
      mapBindings(view, binding => before.has(binding.objectId) && binding),
    )
  const frozen = await resolve(
    changedIndices.map(index => ({ ...requests[index]!, view: resolvable(views[index]!) })),
  )
  if (frozen.length !== changedIndices.length) throw failure('机位快照结果不完整，原场景已保留')
  for (const [order, index] of changedIndices.entries()) {
    const [view, { camera, controls }] = [views[index]!, frozen[order]!]
    const { follow, lookAt } = view.camera.tracking!
    const kept = {
      ...view,
      camera: isDeleted(follow) ? { ...view.camera, position: camera.position } : view.camera,
      controls: isDeleted(lookAt) ? controls : view.controls,
    }
    views[index] = withTracking(
      kept,
      mapBindings(view, binding => !isDeleted(binding) && binding),
    )
  }
  return { views, detachedBindings, changedIndices }
}

function idsIn({ objectList }: DirectorScene) {
  return new Set(objectList.map(({ halvixId }) => halvixId))
}
