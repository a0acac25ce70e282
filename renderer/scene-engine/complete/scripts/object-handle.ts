/*
 * Gives scripts a narrow view of live objects and finds the objects that their references mean. A
 * handle keeps the id rather than relying on the object, and looks up the live object and its
 * record again at each use. Its changes go through patchObject first and are then set on whatever
 * object is live afterwards. References are resolved to objects first and wrapped in a handle
 * last.
 */
import { isRecord } from '#contracts/json'
import { finite, kindKey, numeric, trimmed } from '#renderer/scene-engine/basics/values'
import { readPosition, readRotation, readScale, type Vector } from '#renderer/scene-engine/basics/vectors'
import { idOf } from '#renderer/scene-engine/document/identities'
import { patchObject, type MutationOptions } from '#renderer/scene-engine/complete/editing/patch-object'
import { attachedRecordOf } from '#renderer/scene-engine/scope/attached-record'
import {
  getObjectByHalvixId,
  getObjectByRefName,
  getObjectsByName,
} from '#renderer/scene-engine/scope/live-objects'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { Scope } from '#renderer/scene-engine/scope/runtime-context'
import type { Object3D } from 'three'

type HandleOptions = {
  mutationOptions?: MutationOptions
  /** The object's own, unless it may have left its scene. */
  runtimeScope?: Scope
}
export type ObjectHandle = NonNullable<ReturnType<typeof createObjectHandle>>

/** All that scripts see of a live object. What they change goes into its record too. */
export function createObjectHandle(
  object: Object3D | null | undefined,
  { mutationOptions, runtimeScope: given }: HandleOptions = {},
) {
  const original = object && attachedRecordOf(object)
  const halvixId = idOf(original)
  // Edits go by id, so an object without a record or an id gets no handle.
  if (!object || !original || !halvixId) return null
  const runtimeScope = completeContext(given ?? object)
  // a patch may have replaced the object since
  const live = () => getObjectByHalvixId(halvixId, runtimeScope) ?? object
  const record = () => attachedRecordOf(live()) ?? original
  const patch = (partial: object) => patchObject(halvixId, partial, { ...mutationOptions, runtimeScope })

  function setPosition(x?: unknown, y?: unknown, z?: unknown) {
    const position = readPosition({ x, y, z })
    // The patch must come first, because it may replace the object. Looking up the live one only
    // afterwards puts the position on the object that stays. The other setters keep the same
    // order.
    patch({ position })
    live().position.copy(position)
  }
  function setRotation(x?: unknown, y?: unknown, z?: unknown) {
    const rotation = readPosition({ x, y, z })
    patch({ rotation })
    live().rotation.set(rotation.x, rotation.y, rotation.z)
  }
  function setScale(x?: unknown, y?: unknown, z?: unknown) {
    // An axis that is left out becomes 1 and doesn't keep its present scale.
    const scale = { x: finite(x) ?? 1, y: finite(y) ?? 1, z: finite(z) ?? 1 }
    patch({ scale })
    live().scale.copy(scale)
  }
  function setVisible(visible: boolean) {
    patch({ visible })
    live().visible = visible
  }
  const plus = (from: Vector, offsets: unknown[]) => {
    // The first fallback covers offsets that are no numbers, the second those left out: moving (1,
    // 0, 0) by 1 gives (2, 0, 0).
    const [x, y, z] = offsets.map(offset => numeric(offset) ?? 0)
    return [from.x + (x ?? 0), from.y + (y ?? 0), from.z + (z ?? 0)] as const
  }

  return {
    get object3D() {
      return live()
    },
    halvixId,
    objType: kindKey(original.objType || original.type),
    get visible() {
      return live().visible
    },
    set visible(visible: boolean) {
      setVisible(Boolean(visible))
    },
    show: () => setVisible(true),
    hide: () => setVisible(false),
    setPosition,
    setRotation,
    setScale,
    // Relative moves start from the record, not from the live object, so a shift that hasn't been
    // written back yet isn't included.
    moveBy: (...offsets: unknown[]) => setPosition(...plus(readPosition(record().position), offsets)),
    rotateBy: (...offsets: unknown[]) => setRotation(...plus(readRotation(record().rotation), offsets)),
    scaleBy(...factors: unknown[]) {
      const { x, y, z } = readScale(record().scale)
      const [fx, fy, fz] = factors.map(factor => finite(factor) ?? 1)
      // Factors multiply the recorded scale axis by axis. From (1, 1, 1), the factors 2 and "x"
      // give (2, 1, 1).
      setScale(x * (fx ?? 1), y * (fy ?? 1), z * (fz ?? 1))
    },
  }
}

/** The objects that a text (an id, else a refName, else a name) or a record with one of these means. */
function resolveScriptTargets(reference: unknown, scope?: Scope): Object3D[] {
  const byId = (id: unknown) => getObjectByHalvixId(id, scope)
  const byRefName = (refName: unknown) => getObjectByRefName(refName, scope)
  const listed = (object: Object3D | null) => (object ? [object] : undefined)
  if (isRecord(reference)) {
    const { halvixId, refName, name } = reference
    // In a record, the first key that is filled decides alone. An id that isn't found gives
    // nothing, even if the refName or name would match.
    if (trimmed(halvixId)) return listed(byId(halvixId)) ?? []
    return trimmed(refName) ? (listed(byRefName(refName)) ?? []) : getObjectsByName(name, scope)
  }
  if (!trimmed(reference)) return []
  // A text is tried as each kind in turn. Only the search by name can give more than one object.
  return listed(byId(reference)) ?? listed(byRefName(reference)) ?? getObjectsByName(reference, scope)
}

/**
 * If several objects share a name, the first one found is taken.
 */
export const resolveScriptRef = (reference: unknown, scope?: Scope) =>
  resolveScriptTargets(reference, scope)[0] ?? null

/**
 * The scope serves both the search and the handle, so later edits stay in the scene where the
 * object was found.
 */
export const resolveScriptRefHandle = (reference: unknown, options: HandleOptions = {}) =>
  createObjectHandle(resolveScriptRef(reference, options.runtimeScope), options)

/**
 * An empty type name matches nothing, not even an object whose own type is empty.
 */
export const isObjType = (value: unknown, typeName: string) =>
  kindKey(typeName) !== '' && isRecord(value) && kindKey(value.objType) === kindKey(typeName)
