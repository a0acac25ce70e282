// How a record's `material` changes the look that a model has from its file.
import type { JsonRecord } from '#contracts/json'
import {
  applyMaterialPatch,
  type PatchLookOptions,
} from '#renderer/scene-engine/complete/editing/material-patch'
import {
  finite,
  isFiniteNumber,
  kindKey,
  numeric,
  trimmed,
  withoutUndefined,
} from '#renderer/scene-engine/basics/values'
import { attachedRecordOf } from '#renderer/scene-engine/scope/attached-record'
import { materialsOf } from '#renderer/scene-engine/scope/object-trees'
import {
  Color,
  Material,
  Mesh,
  MeshPhongMaterial,
  MeshStandardMaterial,
  type MeshStandardMaterialParameters,
  type Object3D,
} from 'three'

/** What a material keeps when it becomes a physical one. */
const KEPT =
  `side wireframe flatShading vertexColors emissive emissiveIntensity normalScale displacementScale displacementBias map
  normalMap aoMap emissiveMap bumpMap alphaMap displacementMap lightMap envMap`.split(/\s+/)

/** On all its meshes, and on none of the records that stand within it. */
export function paintModel(model: Object3D, fields: JsonRecord, options?: PatchLookOptions) {
  // Has to run first, as it may put new materials on the meshes, and the patch should reach those
  // instead of the ones they replace.
  prepareMaterials(model, fields)
  // A material that several meshes share is patched once.
  const materials = new Set(meshesOf(model).flatMap(materialsOf))
  return applyMaterialPatch(model, fields, { ...options, materials: [...materials] })
}

/** Gives each mesh materials that can take what the record says, and their colours. */
export function prepareMaterials(model: Object3D, fields: JsonRecord, isPhysical = isPhysicalLook(fields)) {
  // One decision, `isPhysical`, holds for the whole model, so its meshes don't end up with a mix
  // of looks where a physical one is asked for.
  const prepare = (material: unknown) => prepareMaterial(material, fields, isPhysical)
  for (const mesh of meshesOf(model))
    mesh.material = Array.isArray(mesh.material) ? mesh.material.map(prepare) : prepare(mesh.material)
}

/**
 * A finite metalness or roughness is enough without a type: `{ roughness: 0.4 }` already asks for
 * a physical look.
 */
export const isPhysicalLook = ({ type, metalness, roughness }: JsonRecord) =>
  kindKey(type) === 'standard' || isFiniteNumber(metalness) || isFiniteNumber(roughness)

/**
 * A child with a record of its own is left out together with all below it. The model passed in
 * isn't tested, so it counts even when it carries a record.
 */
function meshesOf(model: Object3D): Mesh[] {
  const parts = model.children.filter(child => !attachedRecordOf(child)).flatMap(meshesOf)
  return model instanceof Mesh ? [model, ...parts] : parts
}

function prepareMaterial(written: unknown, fields: JsonRecord, isPhysical: boolean) {
  const isThere = written instanceof Material
  // A missing material is replaced in either case. One from the file is replaced only where a
  // physical look is asked for and it isn't a standard material or a subclass of it yet.
  const mustChange = !isThere || (isPhysical && !(written instanceof MeshStandardMaterial))
  const material = mustChange ? (isPhysical ? physicalFrom(written) : new MeshPhongMaterial()) : written
  if (trimmed(fields.color)) Object.assign(material, { color: new Color(String(fields.color)) })
  // Fields that the record leaves out are dropped here, since an undefined value would overwrite
  // what the file gave.
  Object.assign(
    material,
    withoutUndefined({
      transparent: fields.transparent as boolean | undefined,
      opacity: numeric(fields.opacity),
    }),
  )
  if (material instanceof MeshStandardMaterial)
    Object.assign(
      material,
      withoutUndefined({ metalness: finite(fields.metalness), roughness: finite(fields.roughness) }),
    )
  return material
}

function physicalFrom(old: unknown) {
  // `Object(old)` turns a missing material into an empty object, as `Reflect.get` throws on
  // anything else.
  const kept = ['color', 'transparent', 'opacity', ...KEPT].map(key => [key, Reflect.get(Object(old), key)])
  // Drops null and undefined but keeps 0 and false, so an opacity of 0 survives the change.
  const given = kept.filter(([, value]) => value != null)
  return new MeshStandardMaterial(Object.fromEntries(given) as MeshStandardMaterialParameters)
}
