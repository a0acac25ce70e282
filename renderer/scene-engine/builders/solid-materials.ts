/*
 * Chooses and fills the three.js material for boxes and for other solids. A box is described by up
 * to six face records and gets one material or a list of six, while other solids get a single one.
 * Both ways end in `build`, which reads the fields alike, but they differ in the type they fall
 * back to and in how they treat an opacity of 0.
 */
import { isRecord, type JsonRecord } from '#contracts/json'
import {
  finite,
  isFiniteNumber,
  kindKey,
  listOf,
  numeric,
  recordOf,
  withoutUndefined,
} from '#renderer/scene-engine/basics/values'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import {
  BackSide,
  DoubleSide,
  FrontSide,
  MeshBasicMaterial,
  MeshLambertMaterial,
  MeshPhongMaterial,
  MeshStandardMaterial,
  Texture,
  type Side,
} from 'three'
import { readColor } from './colors.ts'

const GREY = '#cccccc'
const FACES = 6

const SIDES = new Map<string, Side>([
  ['double', DoubleSide],
  ['front', FrontSide],
  ['back', BackSide],
])

const LIT_TYPES = [
  ['dynamicbox', MeshStandardMaterial],
  ['standard', MeshStandardMaterial],
  ['phong', MeshPhongMaterial],
  ['lambert', MeshLambertMaterial],
] as const
type MaterialClass = (typeof LIT_TYPES)[number][1] | typeof MeshBasicMaterial

/**
 * Faces have no 'basic': a box that asks for it falls through to Lambert, or to Standard if it
 * gives metalness or roughness.
 */
const FACE_TYPES = new Map<string, MaterialClass>(LIT_TYPES)
const PRIMITIVE_TYPES = new Map<string, MaterialClass>([...LIT_TYPES, ['basic', MeshBasicMaterial]])

/**
 * Gives undefined for an unknown name, so that each caller can put its own default behind it.
 */
export const readSide = (value: unknown) => SIDES.get(kindKey(value))

/** The material record of each of a box's six faces; none where it has no material. */
export function faceRecordsOf({ material, materials }: ObjectRecord): JsonRecord[] {
  // The list counts only with exactly six entries. With five or seven it is passed over and
  // `material` serves for all faces.
  if (listOf(materials).length === FACES) return listOf(materials).map(recordOf)
  return isRecord(material) ? Array.from({ length: FACES }, () => material) : []
}

/** One material where the faces are alike, since six cost six draw calls. */
export function buildBoxFaceMaterials(record: ObjectRecord) {
  const faces = faceRecordsOf(record)
  const [first] = faces
  if (!first) return Array.from({ length: FACES }, () => new MeshBasicMaterial())
  // Faces that came from one `material` are the same record, so the identity test spares them the
  // costly comparison as text.
  const alike = faces.every(face => face === first || looksOf(face) === looksOf(first))
  return alike ? buildFaceMaterial(first) : faces.map(buildFaceMaterial)
}

export function buildFaceMaterial(face: JsonRecord) {
  const type = kindKey(face.type)
  const Material = FACE_TYPES.get(type) ?? (isPhysical(face) ? MeshStandardMaterial : MeshLambertMaterial)
  // This type leaves before the rewriting below, so an opacity of 0 stays 0 here, while
  // 'dynamicBox' turns it into 1.
  if (type === 'standard') return build(Material, face, GREY)
  // for the older types, 0 and false mean "not given"
  const fields = { ...face, opacity: face.opacity || 1, depthTest: true }
  // A face whose type is named but whose colour is missing keeps the white of three.js; one
  // without a known type turns grey.
  return build(Material, fields, FACE_TYPES.has(type) ? undefined : GREY)
}

export function buildPrimitiveMaterial(fields?: JsonRecord) {
  if (!fields) return new MeshPhongMaterial({ color: 0xffff00 })
  const Material =
    PRIMITIVE_TYPES.get(kindKey(fields.type)) ??
    (isPhysical(fields) ? MeshStandardMaterial : MeshPhongMaterial)
  const material = build(Material, fields, GREY)
  // Set afterwards and only if readable, so that the material's own side remains otherwise.
  material.side = readSide(fields.side) ?? material.side
  return material
}

/**
 * One false among the faces is enough to switch it off, since the flag belongs to the whole mesh.
 * An empty list counts as true.
 */
export const receivesShadow = (materials: unknown) =>
  listOf(materials).every(material => recordOf(material).receiveShadow !== false)

function build(Material: MaterialClass, fields: JsonRecord, defaultColor?: string) {
  // Handed on to the Standard material alone, since three.js warns about parameters that a
  // material does not have. It also warns about undefined values, hence `withoutUndefined` below.
  const physical = { metalness: finite(fields.metalness), roughness: finite(fields.roughness) }
  return new Material(
    withoutUndefined({
      color: readColor(fields.color) ?? defaultColor,
      transparent: Boolean(fields.transparent),
      opacity: numeric(fields.opacity) ?? 1,
      depthTest: Boolean(fields.depthTest ?? true),
      wireframe: fields.wireframe === true,
      map: fields.map instanceof Texture ? fields.map : undefined,
      ...(Material === MeshStandardMaterial && physical),
    }),
  )
}

function isPhysical({ metalness, roughness }: JsonRecord) {
  return isFiniteNumber(metalness) || isFiniteNumber(roughness)
}

/**
 * A texture is compared by its uuid instead of being written out. The order of keys matters: the
 * same fields in another order count as different, which costs draw calls but changes no look.
 */
function looksOf(face: JsonRecord) {
  return JSON.stringify({ ...face, map: face.map instanceof Texture ? face.map.uuid : undefined })
}
