/*
 * Loads an OBJ model with its optional MTL library, puts it into the scene, and fills empty
 * texture slots afterwards. The text of the OBJ is fetched first, because it may name the library;
 * both are then parsed into a group. Materials are made ready before the model is placed, and the
 * record's pictures are loaded without the caller waiting for them. A failed OBJ rejects, while a
 * failed library or picture leaves the model standing.
 */
import type { JsonRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { recordOf, trimmed } from '#renderer/scene-engine/basics/values'
import type { DeployContext } from '#renderer/scene-engine/deploy/deploy-context'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { materialsOf } from '#renderer/scene-engine/scope/object-trees'
import type { Group, Material, Object3D } from 'three'
import { loadText, resolveAssetUrl, urlFolder } from './model-files.ts'
import { isPhysicalLook, prepareMaterials } from './model-materials.ts'
import { createPictureWatch } from './model-pictures.ts'
import { placeExternalModel } from './place-model.ts'
import {
  loadTextureSlot,
  planTextureSlots,
  type TextureSlotPlan,
  type TextureSlotPlans,
} from './texture-slots.ts'

/** Settles when the model stands; its pictures come later. */
export async function loadObjModelAsync(record: ObjectRecord, parent: Object3D, context: DeployContext) {
  const url = resolveAssetUrl('', record.modelPath)
  const text = await loadText(url).catch(cause => {
    throw new Error(`OBJ model load failed: ${url}`, { cause })
  })
  // The first path that isn't blank wins. If there is none, `find` gives undefined and the library
  // named in the OBJ text is used, relative to the model's folder.
  const written = [record.mtlPath, record.materialPath, record.mtlModelPath].find(path => trimmed(path))
  const mtlUrl = resolveAssetUrl(urlFolder(url), written ?? mtlLibraryOf(text))
  const model = await parse(text, mtlUrl)
  const plans = planTextureSlots(record, { effectiveMtlPath: mtlUrl })
  const look = recordOf(record.material)
  // A planned roughness or metalness picture forces standard materials even if the record's look
  // doesn't ask for them: other materials lack these slots, and `showPictures` would find no
  // taker.
  prepareMaterials(model, look, isPhysicalLook(look) || plans.slotPlans.some(hasPhysicalSlot))
  placeExternalModel(model, record, parent, context)
  // Must follow the placement, which sets `receiveShadow` to true on each mesh and would undo a
  // false from the record's material.
  receiveShadows(model, look)
  // Not awaited, so slow pictures don't hold up the model. Each plan catches its own errors.
  void showPictures(model, plans, context)
  return model
}

const hasPhysicalSlot = ({ slotName }: TextureSlotPlan) =>
  slotName === 'roughnessMap' || slotName === 'metalnessMap'

/** The first one that the file names. */
const mtlLibraryOf = (text: string) => /^[ \t]*mtllib\s+(.*\S)/im.exec(text)?.[1]

async function parse(text: string, mtlUrl: string): Promise<Group> {
  const { OBJLoader } = await import('three/addons/loaders/OBJLoader.js')
  const { manager, watch } = createPictureWatch()
  const loader = new OBJLoader(manager)
  if (mtlUrl) {
    const { MTLLoader } = await import('three/addons/loaders/MTLLoader.js')
    try {
      // Pictures named in the library are looked for beside the library, which may lie in another
      // folder than the model.
      const library = await new MTLLoader(manager).setResourcePath(urlFolder(mtlUrl)).loadAsync(mtlUrl)
      library.preload()
      loader.setMaterials(library)
    } catch (error) {
      // Without a library the loader gives the meshes its default materials, and the model still
      // appears.
      sceneLogger.error('MTL material load failed, continuing OBJ load without MTL:', mtlUrl, error)
    }
  }
  // Handing the model to the watch lets it clear pictures that failed, once the last pending one
  // has ended.
  return watch(loader.parse(text))
}

function receiveShadows(model: Object3D, { receiveShadow }: JsonRecord) {
  model.traverse(object => void (object.receiveShadow = receiveShadow !== false))
}

/** A picture that a material has from its own library is never replaced. */
async function showPictures(
  model: Object3D,
  { source, slotPlans }: TextureSlotPlans,
  context: DeployContext,
) {
  const materials: Material[] = []
  model.traverse(object => materials.push(...materialsOf(object)))
  await Promise.all(
    slotPlans.map(async plan => {
      try {
        const texture = await loadTextureSlot(plan, context.runtimeContext)
        // Null means that the material has this slot and it is empty; undefined means that it has
        // no such slot. Asked only after the load, so a slot whose library picture was dropped in
        // the meantime can still be filled.
        const takers = materials.filter(material => Reflect.get(material, plan.slotName) === null)
        // The scene may have been disposed during the load. A texture that nobody takes has no
        // other owner, so it is released here.
        if (context.runtimeContext.disposed || takers.length === 0) return texture.dispose()
        // All takers share one texture. `needsUpdate` is required because a newly filled slot
        // changes the shader, and an alpha map has no blended effect unless the material is
        // transparent.
        for (const material of takers)
          Object.assign(material, {
            [plan.slotName]: texture,
            needsUpdate: true,
            ...(plan.slotName === 'alphaMap' && { transparent: true }),
          })
      } catch (error) {
        // in a folder, most names are only guesses
        if (source !== 'folder')
          sceneLogger.error(`OBJ ${plan.slotName} texture load failed:`, plan.candidates, error)
      }
    }),
  )
}
