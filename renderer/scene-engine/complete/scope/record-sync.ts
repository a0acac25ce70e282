// Keeps records in step with what has happened to their live objects.
import { numeric, trimmed } from '#renderer/scene-engine/basics/values'
import type { Vector } from '#renderer/scene-engine/basics/vectors'
import { idOf } from '#renderer/scene-engine/document/identities'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import type { Object3D } from 'three'
import { attachedRecordOf } from '#renderer/scene-engine/scope/attached-record'
import { completeContext } from './complete-context.ts'
import type { Scope } from '#renderer/scene-engine/scope/runtime-context'

/**
 * Adds types only. The slots themselves have to be filled before completeContext is used to reach
 * them.
 */
declare module '#renderer/scene-engine/scope/runtime-context' {
  interface AddedSlots {
    descriptorSync: ReturnType<typeof createTransformReconcileThrottle>
    descriptorBinding: ReturnType<typeof createDescriptorBinding>
  }
}

type ReconcileOptions = { markBindingDirty?: boolean }

const WRITE_BACK_MS = 48

export function createDescriptorBinding() {
  const jsonDirtyIds = new Set<string>()
  return { jsonDirtyIds, dispose: () => jsonDirtyIds.clear() }
}

export function markRecordJsonDirty(recordOrId: ObjectRecord | string, scope?: Scope) {
  // A string is taken as the id itself. Without an id nothing is marked.
  const id = trimmed(recordOrId) || idOf(recordOrId)
  if (id) completeContext(scope).descriptorBinding.jsonDirtyIds.add(id)
}

/** A scale of 0 is written as 1: a record with it could never be seen again. */
export function transformSnapshot({ position, rotation, scale }: Object3D) {
  // The fallback replaces NaN as well as 0, so a scale of (2, 0, NaN) is written as (2, 1, 1). The
  // result is made of new plain objects, so later moves of the live object don't alter the record.
  const plain = ({ x, y, z }: Vector, fallback: number) => ({
    x: x || fallback,
    y: y || fallback,
    z: z || fallback,
  })
  return { position: plain(position, 0), rotation: plain(rotation, 0), scale: plain(scale, 1) }
}

function syncRecordTransformFromObject(object: Object3D) {
  const record = attachedRecordOf(object)
  // Only position, rotation and scale are overwritten; the other fields of the record stay.
  if (record) Object.assign(record, transformSnapshot(object))
  return record !== undefined
}

export function reconcileTransformToDescriptor(
  object: Object3D,
  { markBindingDirty }: ReconcileOptions = {},
) {
  const written = syncRecordTransformFromObject(object)
  // Marking is the default: only an explicit false prevents it.
  if (written && markBindingDirty !== false) markRecordJsonDirty(idOf(attachedRecordOf(object)), object)
  return written
}

/** While an object is dragged, its record is written once, after the last move. */
export function createTransformReconcileThrottle() {
  const timers = new Map<string, ReturnType<typeof setTimeout>>()
  // The record's id comes first, so that an object which replaces another under the same id shares
  // its timer.
  const keyOf = (object: Object3D) => idOf(attachedRecordOf(object)) || object.uuid || '__anon__'

  function cancel(key: string) {
    // Clearing a timer that doesn't exist does nothing, so unknown keys need no check.
    clearTimeout(timers.get(key))
    timers.delete(key)
  }
  return {
    scheduleThrottledReconcileTransform(
      object: Object3D,
      options: ReconcileOptions & { delayMs?: number } = {},
    ) {
      const key = keyOf(object)
      const writeBack = () => {
        timers.delete(key)
        reconcileTransformToDescriptor(object, options)
      }
      // Each call restarts the delay. Moves at 0, 30 and 60 ms lead to one write at about 108 ms.
      cancel(key)
      // A delay of 0 counts as not given and becomes 48 ms, while a negative one becomes 0.
      timers.set(key, setTimeout(writeBack, Math.max(0, numeric(options.delayMs) || WRITE_BACK_MS)))
    },
    cancelThrottledReconcileTransform: (object: Object3D) => cancel(keyOf(object)),
    // Pending writes are dropped, not carried out early.
    dispose: () => timers.forEach((_timer, key) => cancel(key)),
  }
}
