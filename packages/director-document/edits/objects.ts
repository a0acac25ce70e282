/*
 * Adds, edits, copies and removes what is selected, where an id may name one object or a whole
 * prop. An edit is read from the scene, altered by the caller and handed back; a lone object takes
 * it directly, while the parts of a prop take it through the prop code. Edits build a new scene
 * and leave the given one as it was.
 */
import { failure } from '#contracts/errors'
import { add, vector, type Vector } from '#director-document/math/vectors'
import { givenFields, withSuffix, type Translate } from '#director-document/records'
import type { Pose } from '#director-document/schema/mannequin'
import {
  asRotation,
  asScale,
  findObject,
  isMannequin,
  MOST_OBJECTS,
  rotationVector,
  scaleVector,
} from '#director-document/schema/scene'
import type { DirectorScene, Rotation, Scale, SceneObject } from '#director-document/schema/scene'
import { editAssembly, membersOf, updatePart, type AssemblyEdit } from './assemblies.ts'

/** An object or a whole prop, as a gizmo or an inspector leaves it. */
export type ObjectEdit = {
  /**
   * An empty name keeps the present one.
   */
  name: string
  position: Vector
  rotation: Rotation
  /**
   * For a prop only scaleX counts, because a prop has a single scale.
   */
  scale: Scale
  color: string
  roughness?: number
  metalness?: number
  hidden?: boolean
  /**
   * Applied to mannequins only.
   */
  pose?: Pose
  /**
   * Ignored unless a pose comes with it.
   */
  posePresetHeight?: number
  /** The parts of a prop keep their own colours and materials, unless one was chosen for all. */
  assemblyColor?: boolean
  assemblyMaterial?: boolean
}

const gone = () => failure('物体已不存在，请重新选择')

export function addObjects(scene: DirectorScene, objects: SceneObject[]): DirectorScene {
  // Exactly the limit is still allowed: 199 objects and one more pass, 200 and one more throw.
  if (scene.objectList.length + objects.length > MOST_OBJECTS) throw failure('场景最多容纳 200 个物体')
  return { ...scene, objectList: [...scene.objectList, ...objects] }
}

/** What is selected when an object is meant: its prop, if it has one. */
export const selectionIdOf = ({ halvixId, assembly }: SceneObject) => assembly?.id ?? halvixId

/** The edit that would leave an object or a prop as it is. */
export function objectEditOf(objects: SceneObject[], id: string): ObjectEdit | undefined {
  const [first] = membersOf(objects, id)
  if (!first) return undefined
  // Members are found by their own id or by their prop's, and this tells which was meant: a part
  // picked by its own id is edited alone.
  const prop = first.halvixId === id ? undefined : first.assembly
  // A prop has no material of its own, so its first part's stands in for it.
  const { color, roughness, metalness } = first.material
  return {
    name: (prop ?? first).name ?? '',
    position: (prop ?? first).position,
    rotation: asRotation(rotationVector((prop ?? first).rotation)),
    scale: asScale(prop ? vector(prop.scale, prop.scale, prop.scale) : scaleVector(first.scale)),
    color,
    ...givenFields({ roughness, metalness }),
  }
}

/** The objects that an edit concerns, as they are after it. Nothing is checked. */
export const editedMembers = (objects: SceneObject[], id: string, edit: ObjectEdit) =>
  membersOf(objects, id).map(object =>
    object.halvixId === id
      ? editObject(object, edit)
      : updatePart(object, assemblyUpdateFromTransform(id, edit)),
  )

export function updateObject(scene: DirectorScene, id: string, edit: ObjectEdit): DirectorScene {
  const edited = new Map(editedMembers(scene.objectList, id, edit).map(object => [object.halvixId, object]))
  // An id that matches nothing throws here, so a stale selection is not mistaken for an edit
  // without effect.
  if (!edited.size) throw gone()
  // Objects keep their order, and those not edited stay the very same objects.
  return { ...scene, objectList: scene.objectList.map(object => edited.get(object.halvixId) ?? object) }
}

/**
 * Narrows an edit to what a prop takes. An edit always carries a colour, read from the first part,
 * so without the flag a mere move would paint every part with it.
 */
function assemblyUpdateFromTransform(assetId: string, edit: ObjectEdit): AssemblyEdit {
  const { name, position, rotation, scale, hidden, color, roughness, metalness } = edit
  return {
    assetId,
    action: 'update',
    ...givenFields({ name: name || undefined, position, rotation, scale: scale.scaleX, hidden }),
    ...(edit.assemblyColor && { color }),
    ...(edit.assemblyMaterial && givenFields({ roughness, metalness })),
  }
}

/**
 * An unknown id removes nothing and raises no error, unlike an update or a copy.
 */
export function removeObjectOrAssembly(scene: DirectorScene, id: string): DirectorScene {
  const members = new Set(membersOf(scene.objectList, id))
  return { ...scene, objectList: scene.objectList.filter(object => !members.has(object)) }
}

/** The copy stands a metre to the side. */
export function duplicateObject(scene: DirectorScene, id: string, translate: Translate) {
  const members = membersOf(scene.objectList, id)
  if (!members.length) throw gone()
  // The id has matched something by now, so finding no single object means that it names a prop.
  const object = findObject(scene, id)
  if (!object) {
    // Called for its error alone, and the result is dropped. With 196 objects, copying a prop of 6
    // parts throws.
    addObjects(scene, members) // is there room?
    const copy = editAssembly(scene, { assetId: id, action: 'copy' }, translate)
    return { scene: copy.scene, id: copy.assetId }
  }
  // A part copied by its own id keeps its assembly, so the copy belongs to the same prop.
  const copy = {
    ...object,
    halvixId: crypto.randomUUID(),
    name: withSuffix(object.name || translate('物体'), ` · ${translate('副本')}`, 100),
    position: add(object.position, vector(1, 0, 0)),
  }
  return { scene: addObjects(scene, [copy]), id: copy.halvixId }
}

function editObject(object: SceneObject, edit: ObjectEdit): SceneObject {
  const { name, position, rotation, scale, hidden, color, roughness, metalness, pose, posePresetHeight } =
    edit
  // Colour is always overwritten, while roughness and metalness keep their present values if the
  // edit has none.
  return {
    ...object,
    ...givenFields({ name: name || undefined, position, rotation, scale, hidden }),
    ...(isMannequin(object) && pose && givenFields({ pose, posePresetHeight })),
    material: { ...object.material, color, ...givenFields({ roughness, metalness }) },
  }
}
