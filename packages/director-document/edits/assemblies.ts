/*
 * Groups scene objects into props and edits a prop as one thing. A prop has no list of its own:
 * each part carries a copy of the prop's record, and the parts that share its id make up the prop,
 * so a change to the record must reach all of them. Parts are placed in scene space, so when the
 * pivot moves, turns or grows, the place of each part is worked out anew. Grouping and editing
 * build a new object list and parse the whole scene before returning it.
 */
import { z } from 'zod'
import { failure } from '#contracts/errors'
import { sameJson } from '#contracts/json'
import { eulerOf, invert, multiply, quaternionOf, rotate } from '#director-document/math/rotations'
import { add, subtract, times, vector, type Vector } from '#director-document/math/vectors'
import { firstFreeName, givenFields, withSuffix, type Translate } from '#director-document/records'
import {
  asRotation,
  asScale,
  assemblySchema,
  directorSceneSchema,
  isMannequin,
  rotationVector,
  scaleVector,
} from '#director-document/schema/scene'
import type { Assembly, DirectorScene, SceneObject } from '#director-document/schema/scene'
import {
  areDistinct,
  colorSchema,
  shareSchema,
  textSchema,
  vectorSchema,
} from '#director-document/schema/values'

/** A prop of several parts. */
export type AssemblyEntry = Assembly & { objectIds: string[] }

/**
 * Name, position, rotation and scale belong to the prop as a whole; hidden, colour, roughness and
 * metalness are written to the parts themselves.
 */
export const assemblyEditSchema = z.strictObject({
  assetId: z.string().min(1),
  action: z.enum(['update', 'copy', 'remove', 'ungroup']).default('update'),
  ...assemblySchema.omit({ id: true }).partial().shape,
  hidden: z.boolean().optional(),
  color: colorSchema.optional(),
  roughness: shareSchema.optional(),
  metalness: shareSchema.optional(),
})
export type AssemblyEdit = z.input<typeof assemblyEditSchema>

export const groupRequestSchema = z.strictObject({
  objectIds: z.array(textSchema(100)).min(2).max(200),
  name: assemblySchema.shape.name,
  origin: vectorSchema.optional(),
})

/**
 * Props come in the order in which their first parts stand in the list. The first part's record
 * speaks for the prop, which relies on all parts holding equal copies.
 */
export function listAssemblies(objects: SceneObject[]): AssemblyEntry[] {
  const parts = Map.groupBy(
    objects.filter(({ assembly }) => assembly),
    ({ assembly }) => assembly!.id,
  )
  return [...parts.values()].map(list => ({ ...list[0]!.assembly!, objectIds: idsOf(list) }))
}

/** The parts of a prop, or the one object that has the id. */
export const membersOf = (objects: SceneObject[], id: string) =>
  objects.filter(({ halvixId, assembly }) => halvixId === id || assembly?.id === id)

/**
 * Fewer than two objects come back unchanged. Each part gets its own clone, so that changing one
 * record in place cannot alter the others.
 */
export function groupIntoAssembly(objects: SceneObject[], name: string, position = vector()) {
  if (objects.length < 2) return objects
  const assembly = newAssembly(name, position)
  return objects.map((object): SceneObject => ({ ...object, assembly: structuredClone(assembly) }))
}

/**
 * The pivot moves along with its part; left behind, it would make the next turn swing the parts
 * about the old place.
 */
export const offsetObjects = (objects: SceneObject[], offset: Vector) =>
  objects.map(({ assembly, ...object }): SceneObject => ({
    ...object,
    position: add(object.position, offset),
    ...(assembly && { assembly: { ...assembly, position: add(assembly.position, offset) } }),
  }))

export function editAssembly(scene: DirectorScene, request: AssemblyEdit, translate: Translate) {
  const { assetId, action, ...changes } = assemblyEditSchema.parse(request)
  const { objectList } = scene
  const isPart = (object: SceneObject) => object.assembly?.id === assetId
  const parts = objectList.filter(isPart)
  if (!parts.length) throw failure('整体道具不存在，请重新读取场景')
  // Only an update applies changes. The other actions would drop them silently, so a request such
  // as remove with hidden set is refused.
  if (action !== 'update' && Object.keys(givenFields(changes)).length)
    throw failure('复制、删除或拆开道具时不能同时修改属性')

  // Made ahead of the edits because the new ids are needed again in the returned value.
  const copies = action === 'copy' ? copyParts(parts, objectList, translate) : undefined
  const changeParts = (change: (part: SceneObject) => SceneObject) =>
    objectList.map(object => (isPart(object) ? change(object) : object))
  // These are functions so that only the chosen edit runs: spreading the copies would throw for
  // the other actions, where there are none.
  const edits = {
    update: () => changeParts(part => updatePart(part, changes)),
    copy: () => [...objectList, ...copies!],
    remove: () => objectList.filter(object => !isPart(object)),
    ungroup: () => changeParts(({ assembly, ...loose }) => loose),
  }
  const edited = directorSceneSchema.parse({ ...scene, objectList: edits[action]() })
  // After a copy the ids name the new prop and its parts, ready to be selected. After a removal
  // they still name what was taken out.
  return {
    scene: edited,
    assetId: copies?.[0]!.assembly!.id ?? assetId,
    objectIds: idsOf(copies ?? parts),
    action,
    changed: !sameJson(scene, edited),
  }
}

/** One part of a prop, after the prop has changed. */
export function updatePart(
  part: SceneObject,
  changes: Omit<AssemblyEdit, 'assetId' | 'action'>,
): SceneObject {
  const { name, position, rotation, scale, hidden, color, roughness, metalness } = changes
  // The part must belong to a prop; callers select parts by the prop's id, which ensures it.
  const before = part.assembly!
  const assembly = { ...before, ...givenFields({ name, position, rotation, scale }) }
  return {
    ...part,
    ...carryPart(part, before, assembly),
    ...givenFields({ hidden }),
    assembly,
    material: { ...part.material, ...givenFields({ color, roughness, metalness }) },
  }
}

/** Where a part is when its pivot has moved, turned and grown. */
export function carryPart(
  part: Pick<SceneObject, 'position' | 'rotation' | 'scale'>,
  from: Omit<Assembly, 'id' | 'name'>,
  to: Omit<Assembly, 'id' | 'name'>,
) {
  // A plain move leaves rotation and scale out of the result, so the part keeps its own without
  // rounding from a trip through quaternions.
  if (sameJson(from.rotation, to.rotation) && from.scale === to.scale)
    return { position: add(part.position, subtract(to.position, from.position)) }
  // Only the difference is applied, since the part already carries the old rotation: going from 30
  // to 90 degrees about one axis turns it by 60.
  const turn = multiply(
    quaternionOf(rotationVector(to.rotation)),
    invert(quaternionOf(rotationVector(from.rotation))),
  )
  // A ratio for the same reason: growing the prop from 2 to 3 multiplies its parts by 1.5.
  const growth = to.scale / from.scale
  // The part's distance from the old pivot is turned, then scaled, then added to the new pivot.
  // With the pivot at the origin, a quarter turn about y and growth from 1 to 2, a part at (1, 0,
  // 0) goes to (0, 0, -1) and then (0, 0, -2).
  return {
    position: add(to.position, times(rotate(subtract(part.position, from.position), turn), growth)),
    rotation: asRotation(eulerOf(multiply(turn, quaternionOf(rotationVector(part.rotation))))),
    scale: asScale(times(scaleVector(part.scale), growth)),
  }
}

export function groupObjects(scene: DirectorScene, request: z.input<typeof groupRequestSchema>) {
  const { objectIds, name, origin } = groupRequestSchema.parse(request)
  const { objectList } = scene
  if (!areDistinct(objectIds)) throw failure('组合中的物体不能重复')
  // An id may name one object or a whole prop, so a single id can bring in several members.
  const named = objectIds.map(id => membersOf(objectList, id))
  if (named.some(members => !members.length)) throw failure('物体已不存在，请重新选择')
  // The set merges members named twice, by their own id and by their prop's. Filtering the list by
  // it then puts the parts in scene order.
  const chosen = new Set(named.flat())
  const parts = objectList.filter(object => chosen.has(object))
  if (parts.length < 2 || parts.some(isMannequin)) throw failure('请选择至少两个几何零件组合，人偶保持独立')
  // Loose parts add undefined to this set. The test for an assembly below keeps unchosen loose
  // objects from matching it.
  const touched = new Set(parts.map(({ assembly }) => assembly?.id))
  if (objectList.some(object => object.assembly && touched.has(object.assembly.id) && !chosen.has(object)))
    throw failure('请先拆开原道具，或选择原道具的全部零件')

  // The default pivot is the plain average of the positions, regardless of size: parts at x 0 and
  // 4 give 2. The reduce needs no start value because there are at least two parts.
  const middle = times(parts.map(({ position }) => position).reduce(add), 1 / parts.length)
  const assembly = newAssembly(name, origin ?? middle)
  // The new record replaces any earlier one, so props chosen whole dissolve into the new prop.
  const grouped = objectList.map(object => (chosen.has(object) ? { ...object, assembly } : object))
  return {
    scene: directorSceneSchema.parse({ ...scene, objectList: grouped }),
    assetId: assembly.id,
    objectIds: idsOf(parts),
    changed: true,
  }
}

const idsOf = (objects: SceneObject[]) => objects.map(({ halvixId }) => halvixId)

/**
 * With no rotation and a scale of 1, grouping leaves the parts where they are, and later edits are
 * measured from here.
 */
const newAssembly = (name: string, position: Vector): Assembly => ({
  id: crypto.randomUUID(),
  name,
  position,
  rotation: asRotation(vector()),
  scale: 1,
})

function copyParts(parts: SceneObject[], all: SceneObject[], translate: Translate) {
  const original = parts[0]!.assembly!
  const suffix = ` · ${translate('副本')}`
  // Tries the bare suffix first, then numbers from 2: 椅子 · 副本, then 椅子 · 副本 2.
  const name = firstFreeName(
    all.map(({ assembly }) => assembly?.name),
    n => withSuffix(original.name, n > 1 ? `${suffix} ${n}` : suffix, 100),
  )
  const assembly = { ...original, id: crypto.randomUUID(), name }
  // The copies share one new prop id, but each needs an object id of its own, as lookups and
  // updates go by it.
  const copies = parts.map(part => ({ ...part, halvixId: crypto.randomUUID(), assembly }))
  return offsetObjects(copies, vector(1, 0, 0))
}
