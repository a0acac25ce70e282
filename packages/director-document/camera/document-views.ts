import { viewOf, type CameraAnchor, type CameraView } from '#director-document/schema/camera'
import { directorDocumentSchema, type DirectorDocument } from '#director-document/schema/document'
import { isMannequin } from '#director-document/schema/scene'
import { resolveCameraSnapshots, validateTrackingTargets, type SnapshotRequest } from './tracking.ts'

export type SettleRequest = {
  /** The document before the change, and the plan that was shown. */
  previous: DirectorDocument
  selectedPlanId?: string
  anchors: CameraAnchor[]
  /** Resolves views on the previous scene. Asked only when an object is gone that a camera was bound to. */
  resolve(requests: SnapshotRequest[]): Promise<CameraView[]>
}

/** A changed document as it is stored: with its anchors, and with no track or binding of an object that is gone. */
export async function settleDocument(
  changed: DirectorDocument,
  { previous, selectedPlanId, anchors, resolve }: SettleRequest,
) {
  const { scene, plans } = changed
  const planBefore = (planId?: string) => previous.plans.find(({ id }) => id === planId)
  const requests: SnapshotRequest[] = [
    { view: viewOf(scene.sceneConfig), time: 0 },
    ...anchors.map(anchor => ({
      view: viewOf(anchor),
      time: anchor.time ?? 0,
      plan: planBefore(selectedPlanId),
    })),
    ...plans.flatMap(({ id, cameraFrames }) =>
      cameraFrames.map(({ view, time }) => ({ view, time, plan: planBefore(id) })),
    ),
  ]
  const { views } = await resolveCameraSnapshots(previous.scene, scene, requests, resolve)
  validateTrackingTargets(scene, views)

  const inOrder = views.values()
  const nextView = () => inOrder.next().value!
  const objects = new Map(scene.objectList.map(object => [object.halvixId, object]))
  return directorDocumentSchema.parse({
    version: 1,
    scene: { ...scene, sceneConfig: { ...scene.sceneConfig, ...nextView() } },
    anchors: anchors.map(anchor => ({ ...anchor, ...nextView() })),
    plans: plans.map(plan => ({
      ...plan,
      tracks: plan.tracks.filter(({ objectId, joint }) =>
        joint ? isMannequin(objects.get(objectId)) : objects.has(objectId),
      ),
      cameraFrames: plan.cameraFrames.map(frame => ({ ...frame, view: nextView() })),
    })),
  })
}
