import { z } from 'zod'
import { editAssembly, groupIntoAssembly } from '#director-document/edits/assemblies'
import { addObjects } from '#director-document/edits/objects'
import { vector, type Vector } from '#director-document/math/vectors'
import type { Translate } from '#director-document/records'
import {
  asRotation,
  assemblySchema,
  type DirectorScene,
  type SceneObject,
} from '#director-document/schema/scene'
import { trimmedSchema, vectorSchema } from '#director-document/schema/values'

export const propTemplateSchema = z.strictObject({
  kind: z.enum(['car', 'bar', 'barstool']),
  name: trimmedSchema(100).optional(),
  position: vectorSchema.optional(),
  scale: assemblySchema.shape.scale.default(1),
})

type Shape = Pick<SceneObject, 'objType' | 'geometry'>

const box = (width: number, height: number, depth: number): Shape => ({
  objType: 'box',
  geometry: { width, height, depth },
})
const cylinder = (radius: number, height: number): Shape => ({
  objType: 'cylinder',
  geometry: { radiusTop: radius, radiusBottom: radius, height, radialSegments: 24 },
})
const footRing: Shape = {
  objType: 'torus',
  geometry: { radius: 0.18, tube: 0.015, radialSegments: 8, tubularSegments: 24 },
}

const part = (shape: Shape, position: Vector, color: string, turn?: Vector) => ({
  ...shape,
  position,
  ...(turn && { rotation: asRotation(turn) }),
  material: { type: 'standard' as const, color, roughness: 0.65 },
})

/** In metres, from the middle of the floor under it; the front is +Z. */
const templates = {
  car: {
    name: '汽车',
    parts: [
      part(box(1.8, 0.55, 4.2), vector(0, 0.65, 0), '#5272aa'),
      part(box(1.55, 0.65, 2), vector(0, 1.22, -0.15), '#92aabb'),
      ...[-0.9, 0.9].flatMap(x =>
        [-1.3, 1.3].map(z =>
          part(cylinder(0.35, 0.2), vector(x, 0.35, z), '#25262a', vector(0, 0, Math.PI / 2)),
        ),
      ),
      ...[-0.6, 0.6].map(x => part(box(0.28, 0.18, 0.04), vector(x, 0.7, 2.11), '#f4e6b0')),
    ],
  },
  bar: {
    name: '吧台',
    parts: [
      part(box(2.8, 1.02, 0.6), vector(0, 0.51, 0), '#80634f'),
      part(box(3, 0.12, 0.8), vector(0, 1.08, 0), '#c5ae8c'),
    ],
  },
  barstool: {
    name: '高脚椅',
    parts: [
      part(cylinder(0.22, 0.1), vector(0, 0.81, 0), '#80634f'),
      part(cylinder(0.045, 0.74), vector(0, 0.395, 0), '#777b84'),
      part(cylinder(0.28, 0.05), vector(0, 0.025, 0), '#777b84'),
      part(footRing, vector(0, 0.25, 0), '#777b84', vector(Math.PI / 2)),
    ],
  },
}

export function buildStageAsset(
  scene: DirectorScene,
  request: z.input<typeof propTemplateSchema>,
  translate: Translate,
) {
  const { kind, name, position = vector(), scale } = propTemplateSchema.parse(request)
  const partName = translate(templates[kind].name)
  const loose = templates[kind].parts.map(shape => ({
    halvixId: crypto.randomUUID(),
    name: partName,
    ...shape,
  }))
  const parts = groupIntoAssembly(loose, name ?? partName)
  const placed = editAssembly(
    addObjects(scene, parts),
    { assetId: parts[0]!.assembly!.id, position, scale },
    translate,
  )
  return { ...placed, changed: true, kind, parts: parts.length }
}
