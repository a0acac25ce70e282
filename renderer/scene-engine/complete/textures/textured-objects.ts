// Puts pictures on what is built: solids, planes and records in the library's own terms.
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import { isRecord } from '#contracts/json'
import { getRecordTextureUrl, hasRecordTexture } from '#renderer/scene-engine/complete/assets/asset-library'
import { listOf, recordOf } from '#renderer/scene-engine/basics/values'
import { createPlaneObject } from '#renderer/scene-engine/builders/planes'
import { faceRecordsOf } from '#renderer/scene-engine/builders/solid-materials'
import { primitiveKindOf, type SolidStep } from '#renderer/scene-engine/builders/solids'
import type { RecordBuilder } from '#renderer/scene-engine/deploy/deploy-context'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { materialsOf } from '#renderer/scene-engine/scope/object-trees'
import type { RuntimeContext } from '#renderer/scene-engine/scope/runtime-context'
import { Mesh, type Object3D } from 'three'
import { createRecordTexture, showRecordTexture, whenTextureLoads } from './record-textures.ts'

/**
 * Finds the record that names the picture for each of the mesh's materials and leaves the loading
 * to showRecordTexture. A solid other than a box shares one picture over all its materials.
 */
export const textureSolid: SolidStep = (mesh, record, context) => {
  const materials = materialsOf(mesh)
  if (primitiveKindOf(record) !== 'box') {
    // The first real record wins, the solid's own material before its list. Without a
    // textureRepeat in it, the picture is shown once.
    const material = [record.material, ...listOf(record.materials)].find(isRecord)
    const wrapRepeat = material?.textureRepeat != null
    return showRecordTexture(material, materials, { runtimeScope: context, wrapRepeat })
  }
  const faces = faceRecordsOf(record)
  // one material stands for six faces that are alike: any of them, or the box's own, may name the picture
  const [only, ...others] = materials
  // The faces are searched before the box's own material, so a picture on any face is preferred.
  // If none has one, recordOf gets undefined and the call goes ahead without a picture.
  if (only && others.length === 0) {
    const named = [...faces, record.material].find(face => hasRecordTexture(face, context))
    return showRecordTexture(recordOf(named), [only], { runtimeScope: context })
  }
  // Faces and materials are paired by index, so both have to list the sides in the same order.
  for (const [index, material] of materials.entries())
    showRecordTexture(faces[index], [material], { runtimeScope: context })
}

export function textureNativeObject(object: Object3D, record: ObjectRecord, context: RuntimeContext) {
  // Only a Mesh has materials to fill here; other objects are left as built, as are records whose
  // material leads to no picture.
  if (!(object instanceof Mesh) || !getRecordTextureUrl(record.material, context)) return
  const material = recordOf(record.material)
  showRecordTexture(material, materialsOf(object), {
    runtimeScope: context,
    wrapRepeat: material.textureRepeat != null,
    complaint: '[nativeObjectBuilder] texture load failed:',
  })
}

/** A plane with a picture is built when the picture has arrived, and not at all if it never does. */
export const createTexturedPlane: RecordBuilder = (record, parent, { runtimeContext }) => {
  const texture = createRecordTexture(recordOf(record.material), { runtimeScope: runtimeContext })
  // With no picture to wait for, the plane is returned at once instead of through a promise.
  if (!texture) return createPlaneObject(record, parent)
  // A failed load takes the second callback, so the promise still resolves, with no plane. An
  // error while building the plane is not caught there.
  return whenTextureLoads(texture).then(
    () => {
      // The scene may have been disposed during the load. No plane will then own the texture, so
      // it has to be released here.
      if (runtimeContext.disposed) return texture.dispose()
      const plane = createPlaneObject(record, parent, texture)
      completeContext(runtimeContext).planeScrollMotion.setupPlaneScrollMotion(plane, record)
      return plane
    },
    () => texture.dispose(),
  )
}
