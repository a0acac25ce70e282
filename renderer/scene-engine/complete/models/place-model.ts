import { trackDisposable } from '#renderer/scene-engine/assets/disposables'
import { applyRecordPlacement } from '#renderer/scene-engine/builders/placement'
import type { DeployContext } from '#renderer/scene-engine/deploy/deploy-context'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { registerObject } from '#renderer/scene-engine/scope/live-objects'
import { disposeObjectTree } from '#renderer/scene-engine/scope/object-trees'
import { Group, Matrix4, Mesh, type Object3D } from 'three'
import { attachViewModel } from './view-models.ts'

const UNMOVED = new Matrix4()

/** Puts a model that has arrived into its parent, or before the camera. */
export function placeExternalModel(
  loaded: Object3D,
  record: ObjectRecord,
  parent: Object3D,
  context: DeployContext,
) {
  const model = withOwnTransform(loaded)
  if (context.runtimeContext.disposed) {
    disposeObjectTree(model)
    return model
  }
  model.traverse(object => {
    // a file may carry user data of any kind, but records are for the document to give
    delete object.userData.objJson
    if (object instanceof Mesh) object.castShadow = record.castShadow !== false
    if (object instanceof Mesh) object.receiveShadow = true
  })
  trackDisposable(model)
  if (!attachViewModel(record, model, context)) {
    if (record.applyTransform !== false) applyRecordPlacement(model, record)
    parent.add(model)
  }
  return registerObject(model, record, {}, context.runtimeContext)
}

/** Loaders turn and scale a model's root where its file has other axes or units. The record places a holder around it. */
function withOwnTransform(model: Object3D) {
  model.updateMatrix()
  return model.matrix.equals(UNMOVED) ? model : new Group().add(model)
}
