/*
 * Defines what a director's scene may hold, as zod schemas with types inferred from them: the
 * camera view, the lights and the objects. An object is checked for its fields and for which of
 * them its objType allows, and the list is checked as a whole for distinct ids and for props whose
 * parts agree. The remaining functions build an empty scene, find and classify objects, and
 * convert between the axis names that objects store and plain x, y, z vectors.
 */
import { z } from 'zod'
import { sameJson } from '#contracts/json'
import { vector, type Vector } from '#director-document/math/vectors'
import { cameraViewSchema } from './camera.ts'
import { fieldNotes } from './field-notes.ts'
import { jointSchema, mannequinBodyTypeIds, poseHeightSchema, poseSchema } from './mannequin.ts'
import { areDistinct, colorSchema, coordinateSchema, shareSchema } from './values.ts'
import { textSchema, trimmedSchema, vectorSchema } from './values.ts'

export const MOST_OBJECTS = 200
export const MOST_LIGHTS = 16

const rotationSchema = z.strictObject({
  rotationX: coordinateSchema,
  rotationY: coordinateSchema,
  rotationZ: coordinateSchema,
})
const scaleSchema = z.strictObject({
  scaleX: coordinateSchema,
  scaleY: coordinateSchema,
  scaleZ: coordinateSchema,
})

const lightSchema = z.strictObject({
  type: z.enum(['ambient', 'directional', 'point', 'spot', 'hemisphere']),
  color: colorSchema,
  intensity: z.number().min(0).max(100),
  position: vectorSchema.optional(),
  target: vectorSchema.optional(),
})

/** Every part of a prop carries a copy. The parts' own transforms stay world values; this is the prop's pivot. */
export const assemblySchema = z.strictObject({
  id: textSchema(100),
  name: textSchema(100),
  position: vectorSchema,
  rotation: rotationSchema,
  scale: z.number().min(0.01).max(100),
})

/**
 * Takes unknown because geometry values may also be booleans. Number.isInteger(true) is false, so
 * true is refused just like 0, 2.5 and 65.
 */
const isSegmentCount = (value: unknown) =>
  Number.isInteger(value) && Number(value) >= 1 && Number(value) <= 64

/**
 * The keys are open, one or more Latin letters, and are not matched against the object's type
 * here. A key that contains "segments" in upper or lower case, such as radialSegments, must keep
 * to 1–64 on top of the general range of 0–10000.
 */
const geometrySchema = z
  .record(z.string().regex(/^[a-zA-Z]+$/), z.union([z.number().min(0).max(10000), z.boolean()]))
  .refine(
    geometry =>
      Object.entries(geometry).every(([key, value]) => !/segments/i.test(key) || isSegmentCount(value)),
    '细分段数必须是 1～64 的整数',
  )

const materialSchema = z.strictObject({
  type: z.enum(['standard', 'basic', 'phong', 'lambert']),
  color: colorSchema,
  roughness: shareSchema.optional(),
  metalness: shareSchema.optional(),
  opacity: shareSchema.optional(),
  transparent: z.boolean().optional(),
  wireframe: z.boolean().optional(),
})

const objectTypeSchema = z.enum([
  ...(['box', 'sphere', 'cylinder', 'cone', 'ring', 'torus', 'capsule', 'plane'] as const),
  ...(['mannequin', 'external'] as const),
])

/**
 * Two rules tie fields to objType: the pose and body fields belong to mannequins alone, and the
 * asset fields to external objects, which need a .glb path or an asset id. noneOf takes only
 * undefined as absent, so even an empty hiddenParts list on a box is refused.
 */
const sceneObjectSchema = z
  .strictObject({
    halvixId: trimmedSchema(100),
    name: z.string().max(100).optional(),
    hidden: z.boolean().optional(),
    objType: objectTypeSchema,
    assetPath: textSchema(500).optional(),
    assetId: textSchema(160).optional(),
    assetMime: z.string().max(160).optional(),
    geometry: geometrySchema,
    assembly: assemblySchema.optional().describe(fieldNotes.assembly),
    position: vectorSchema,
    rotation: rotationSchema.optional(),
    scale: scaleSchema.optional(),
    pose: poseSchema.optional().describe(fieldNotes.pose),
    posePresetHeight: poseHeightSchema.optional().describe(fieldNotes.posePresetHeight),
    bodyType: z.enum(mannequinBodyTypeIds).optional().describe(fieldNotes.bodyType),
    hiddenParts: z.array(jointSchema).max(16).optional().describe(fieldNotes.hiddenParts),
    material: materialSchema,
  })
  .refine(
    ({ objType, pose, hiddenParts, bodyType, posePresetHeight }) =>
      objType === 'mannequin' || noneOf(pose, hiddenParts, bodyType, posePresetHeight),
    '仅人偶支持关节姿态、体型和部位隐藏',
  )
  .refine(
    ({ objType, assetPath, assetId, assetMime }) =>
      objType === 'external'
        ? isGlbPath(assetPath) || Boolean(assetId)
        : noneOf(assetPath, assetId, assetMime),
    '外部资产必须绑定工作区 GLB 或分享资产 ID',
  )

/**
 * The shape of cameraViewSchema is spread, so its fields lie directly in sceneConfig beside the
 * lights. Strict objects refuse unknown keys instead of dropping them, so a new field has to be
 * added here before a scene may carry it.
 */
export const directorSceneSchema = z.strictObject({
  version: z.literal('next'),
  sceneConfig: z.strictObject({
    scene: z.strictObject({ background: colorSchema }),
    ...cameraViewSchema.shape,
    lights: z.array(lightSchema).max(MOST_LIGHTS),
  }),
  objectList: z
    .array(sceneObjectSchema)
    .max(MOST_OBJECTS)
    .refine(objects => areDistinct(objects.map(({ halvixId }) => halvixId)), '物体 ID 不能重复')
    .refine(assembliesAgree, '整体道具的信息不一致'),
})

export type Rotation = z.infer<typeof rotationSchema>
export type Scale = z.infer<typeof scaleSchema>
export type SceneLight = z.infer<typeof lightSchema>
export type Assembly = z.infer<typeof assemblySchema>
export type SceneObject = z.infer<typeof sceneObjectSchema>
export type DirectorScene = z.infer<typeof directorSceneSchema>

/**
 * Builds new objects on each call, so a caller can change its scene without touching another's.
 */
export const defaultDirectorScene = (): DirectorScene => ({
  version: 'next',
  sceneConfig: {
    scene: { background: '#202024' },
    camera: { position: vector(10, 8, 12), fov: 55, near: 0.1, far: 1000 },
    controls: { target: vector() },
    lights: [
      { type: 'ambient', color: '#ffffff', intensity: 0.8 },
      { type: 'directional', color: '#ffffff', intensity: 2, position: vector(10, 16, 12) },
    ],
  },
  objectList: [],
})

/**
 * Looks at the ending only: "a.GLB" passes, while "a.glb.zip" and a missing path, which becomes an
 * empty string, do not.
 */
export const isGlbPath = (path = '') => /\.glb$/i.test(path)
/** Models of engineers are drawn in millimetres. */
export const leastScale = (object?: SceneObject) => (object?.objType === 'external' ? 0.0001 : 0.01)
export const isMannequin = (object?: SceneObject) => object?.objType === 'mannequin'
export const findObject = (scene: DirectorScene, id: string | undefined) =>
  scene.objectList.find(({ halvixId }) => halvixId === id)

// Objects name their axes in full, keyframes and joints by a letter.
export const rotationVector = (rotation?: Rotation) =>
  vector(rotation?.rotationX, rotation?.rotationY, rotation?.rotationZ)
/**
 * An object without a scale counts as 1 on each axis. A stored 0 stays 0, since ?? replaces only
 * null and undefined.
 */
export const scaleVector = (scale?: Scale) =>
  vector(scale?.scaleX ?? 1, scale?.scaleY ?? 1, scale?.scaleZ ?? 1)
export const asRotation = ({ x, y, z }: Vector): Rotation => ({ rotationX: x, rotationY: y, rotationZ: z })
export const asScale = ({ x, y, z }: Vector): Scale => ({ scaleX: x, scaleY: y, scaleZ: z })

/**
 * Strict about absence: null, false and an empty list count as given.
 */
function noneOf(...values: unknown[]) {
  return values.every(value => value === undefined)
}

/**
 * The parts of a prop are tied together only by equal assembly ids, so the copies must not drift
 * apart: a change to one part's copy has to be made to the others in the same step, or the whole
 * list is refused.
 */
function assembliesAgree(objects: SceneObject[]) {
  // Gathered before the parts are checked, so that a clash is found even when the object with that
  // id comes later in the list.
  const ids = new Set(objects.map(({ halvixId }) => halvixId))
  const first = new Map<string, Assembly>()
  return objects.every(({ assembly, objType }) => {
    if (!assembly) return true
    if (!first.has(assembly.id)) first.set(assembly.id, assembly)
    // The first part met with an id sets the reference and passes the comparison with itself. If
    // the second part of the same prop says scale 1.5 where the first said 1, every ends with
    // false. Mannequins can't be parts, and an assembly may not share its id with an object.
    return objType !== 'mannequin' && !ids.has(assembly.id) && sameJson(assembly, first.get(assembly.id))
  })
}
