/*
 * Works out the record that a live object is to be stored as, and tells whether the scene's
 * domains are settled enough to export. The edit state in userData steers both: it chooses between
 * the stored source, that source merged with newly captured data, and the attached record, and two
 * of its states block an export. Whichever record is chosen, withLiveState then writes the
 * object's present transform and visibility over it.
 */
import { isRecord, sameJson } from '#contracts/json'
import { toPlainJson } from '#renderer/scene-engine/complete/basics/plain-json'
import { isFilledList, recordOf, trimmed, without } from '#renderer/scene-engine/basics/values'
import { idOf } from '#renderer/scene-engine/document/identities'
import { DEEPEST } from '#renderer/scene-engine/complete/document/merge-lists'
import { kindOf } from '#renderer/scene-engine/document/record-kinds'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { getDomainDescriptor } from '#renderer/scene-engine/domains/domain-registry'
import { attachedRecordOf } from '#renderer/scene-engine/scope/attached-record'
import { transformSnapshot } from '#renderer/scene-engine/complete/scope/record-sync'
import type { Object3D, Scene } from 'three'

/** How far a domain's object has moved away from what its domain stores. The domain sets it in the object's userData. */
export const DESCRIPTOR_BINDING_STATES = [
  'pristine',
  'shellDirty',
  'childrenDirty',
  'pendingResolution',
  'bound',
  'degraded',
] as const

type ExportBlocker = { object3D: Object3D; reason: string; state: string; name: string }
type ExportTest = { shouldSkipObject?(object: Object3D): boolean }

/** What a live object is stored as, where it now stands; nothing for one that can't be stored. */
export function captureObjectDescriptor(object: Object3D | null | undefined) {
  if (!object || editStateOf(object) === 'degraded') return undefined
  const record = attachedRecordOf(object)
  const stored = persistSourceOf(object)
  // In these two states the stored source is taken as it is, without looking at the children; only
  // the outer placement and visibility are refreshed.
  if (stored && ['pristine', 'shellDirty'].includes(editStateOf(object))) return withLiveState(object, stored)
  // The domain is asked to capture again only if a child has moved; otherwise the stored source is
  // still right.
  if (stored && editStateOf(object) === 'bound')
    return withLiveState(object, childrenHaveMoved(object) ? mergeCaptured(object, stored, record) : stored)
  // Reached in the pending states, and in the others where no source is stored. Without an
  // attached record the result is undefined.
  return record && withLiveState(object, record)
}

/**
 * A missing or blank state reads as pristine, so an object that belongs to no domain passes
 * through the same checks.
 */
export const editStateOf = ({ userData }: Object3D) => trimmed(userData.domainEditState) || 'pristine'

export const persistSourceOf = ({ userData }: Object3D): ObjectRecord | undefined =>
  isRecord(userData.persistSource) ? userData.persistSource : undefined

/** A copy of the record with the object's own placement and visibility, or with them in its first item. */
export function withLiveState(object: Object3D, record: ObjectRecord): ObjectRecord {
  const copy = recordOf(toPlainJson(record, DEEPEST))
  const items = copy.items
  // Only one place is written. With items [a, b] the live values go into a, while b and the
  // record's own top level keep what was stored.
  const holder = isFilledList(items) && isRecord(items[0]) ? items[0] : copy
  const live = transformSnapshot(object)
  Object.assign(holder, live, { visible: object.visible })
  // an info panel is placed by its `panel`, and a sprite's size is no scale
  if (kindOf(copy) === 'infopanel' && isRecord(copy.panel))
    Object.assign(copy.panel, copy.panelBoxType === 'sprite' ? without(live, 'scale') : live)
  return copy
}

/**
 * Looks at the scene's direct children only, and gives each at most one blocker.
 */
export function findExportBlockers(scene: Scene, { shouldSkipObject }: ExportTest = {}) {
  const blocking = scene.children
    .filter(child => !shouldSkipObject?.(child))
    .flatMap((object3D): ExportBlocker[] => {
      const record = attachedRecordOf(object3D)
      const state = editStateOf(object3D)
      const isPending = state === 'childrenDirty' || state === 'pendingResolution'
      // Two things block: a pending state, or a record of kind domain whose domain name is blank.
      // A pristine record with domain "shop" passes. Where both apply, the pending reason is the
      // one reported.
      if (!isPending && (kindOf(record) !== 'domain' || trimmed(record?.domain))) return []
      const name = object3D.name || trimmed(record?.name) || object3D.uuid
      return [{ object3D, reason: isPending ? 'domain_edit_pending' : 'pseudo_domain', state, name }]
    })
  return { ok: blocking.length === 0, blocking }
}

export function assertSceneExportable(scene: Scene, options?: ExportTest) {
  const { ok, blocking } = findExportBlockers(scene, options)
  if (!ok) throw new SceneExportBlockedError(blocking)
}

/**
 * Carries the blockers with their live objects, so whoever catches it can point at them; the
 * message has only the names.
 */
class SceneExportBlockedError extends Error {
  override name = 'SceneExportBlockedError'
  blocking: ExportBlocker[]
  constructor(blocking: ExportBlocker[]) {
    const names = blocking.map(({ name }) => name || 'unnamed').join(', ')
    super(`Scene export blocked: unconfirmed domain edits or invalid domain records (${names})`)
    this.blocking = blocking
  }
}

/** Against where they stood when the domain bound the object. */
function childrenHaveMoved(object: Object3D) {
  const baseline = recordOf(object.userData.domainChildTransformBaseline)
  const now: Record<string, unknown> = {}
  object.traverse(child => {
    // Keyed by the record's id, or by uuid for a child without one. The baseline has to use the
    // same keys, or unmoved children would look moved.
    if (child !== object) now[idOf(attachedRecordOf(child)) || child.uuid] = transformSnapshot(child)
  })
  // Null stands for a child that is on one side only. As the keys of both sides are compared, an
  // added or removed child counts as a move too.
  const differs = (key: string) => !sameJson(baseline[key] ?? null, now[key] ?? null)
  return Object.keys({ ...baseline, ...now }).some(differs)
}

function mergeCaptured(object: Object3D, stored: ObjectRecord, record: ObjectRecord = {}) {
  const domain = getDomainDescriptor(stored.domain ?? record.domain)
  const captured = domain?.capturePersistDescriptor?.(object, record)
  // A domain that can't capture, or gives no record, leaves the stored source unchanged.
  if (!isRecord(captured)) return stored
  // Without a merge of the domain's own, captured fields replace stored ones, but the identity
  // stays. Stored {halvixId: 'a', size: 1} with captured {halvixId: 'b', size: 2} gives {halvixId:
  // 'a', size: 2}.
  return (
    domain?.mergePersistDescriptor?.(stored, captured) ?? {
      ...stored,
      ...without(captured, 'objType', 'domain', 'handler', 'halvixId'),
    }
  )
}
