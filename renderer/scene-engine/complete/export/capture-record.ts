/*
 * Turns live objects into the records that a document stores. captureTree does the main work: it
 * captures and normalizes an object's own record, stops there for a domain object, and otherwise
 * goes down into the children and joins them with the stored subScene. collectExportRoots chooses
 * where to begin, and collectCameraAttachedRecords adds what hangs on the camera or follows it.
 * The scan for roots and the descent use the same skip test, so an object left out of one is left
 * out of the other.
 */
import {
  isFilledList,
  kindKey,
  recordOf,
  recordsOf,
  trimmed,
  without,
} from '#renderer/scene-engine/basics/values'
import { toPlainJson } from '#renderer/scene-engine/complete/basics/plain-json'
import { idOf } from '#renderer/scene-engine/document/identities'
import { DEEPEST, mergeListsByKey } from '#renderer/scene-engine/complete/document/merge-lists'
import { normalizeObjectRecord } from '#renderer/scene-engine/document/normalize-record'
import { kindOf } from '#renderer/scene-engine/document/record-kinds'
import { tagJsonOrigin } from '#renderer/scene-engine/document/runtime-records'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { domainKeyOfRecord, getDomainDescriptor } from '#renderer/scene-engine/domains/domain-registry'
import { attachedRecordOf } from '#renderer/scene-engine/scope/attached-record'
import { transformSnapshot } from '#renderer/scene-engine/complete/scope/record-sync'
import { isEngineSound } from '#renderer/scene-engine/complete/sound/scene-audio'
import { normalizeRecordMaterials } from '#renderer/scene-engine/complete/textures/stored-materials'
import { AxesHelper, BoxHelper, GridHelper, Group, Object3D, type Camera, type Scene } from 'three'
import { captureObjectDescriptor, editStateOf, persistSourceOf, withLiveState } from './capture-descriptor.ts'

export type CaptureOptions = {
  /** Leaves an object out, with all below it. */
  shouldSkipObject?(object: Object3D): boolean
  /** "traverse" takes every object that has a record, instead of the scene's own children. */
  scanDepth?: 'deployRoots' | 'registryRoots' | 'traverse'
}

/**
 * Lights and cameras are captured separately for `sceneConfig`, so they must not turn up as
 * ordinary objects too.
 */
const HELPER_KINDS = new Set(['light', 'gridhelper', 'axeshelper', 'boxhelper', 'camera'])

/** What the older kinds and those without a kind of their own are stored as. */
const STORED_KINDS = new Map([
  ['line', 'line'],
  ['leakline', 'line'],
  ['wind', 'wind'],
  ['shadersurface', 'shaderSurface'],
  ['heatmap', 'heatMap'],
  ['infopanel', 'infoPanel'],
  ['objmodel', 'externalModel'],
])

/**
 * A missing object counts as skipped. The type is matched by its beginning, so the parts of the
 * transform gizmo, whose types share that prefix, are caught as well.
 */
export const isExportSkippedObject = (object: Object3D | null) =>
  !object ||
  /^TransformControls/.test(object.type) ||
  object instanceof AxesHelper ||
  object instanceof GridHelper ||
  object instanceof BoxHelper ||
  object.userData.type === 'helperBoxEdge' ||
  object.userData.__halvixNativeEmbed === true ||
  HELPER_KINDS.has(kindOf(attachedRecordOf(object)))

export function collectExportRoots(scene: Scene, options: CaptureOptions = {}) {
  const { scanDepth, shouldSkipObject = isExportSkippedObject } = options
  // The two other scanDepth values act like none at all: the scene's direct children are taken,
  // with or without a record.
  if (scanDepth !== 'traverse') return scene.children.filter(child => !shouldSkipObject(child))
  const found: Object3D[] = []
  scene.traverse(object => {
    // Takes objects at any depth, so a recorded child of a recorded object becomes a root of its
    // own besides being captured below its parent.
    if (object !== scene && attachedRecordOf(object) && !shouldSkipObject(object)) found.push(object)
  })
  return found
}

/** An object's record as it is stored, with its children's; null for one that has none. */
export function captureTree(object: Object3D, options: CaptureOptions = {}): ObjectRecord | null {
  const captured = captureObjectRecord(object)
  // The descent ends here as well: children of an object without a record aren't visited.
  if (!captured) return null
  // A domain object is described by its record alone. Going on would write the children that its
  // domain manages into a subScene.
  if (isDomainObject(object, captured)) return normalizeCapturedRecord(object, captured)
  // The subScene comes off before normalizing because storedKindOf calls whatever has one a group.
  // A mesh with children would lose its own kind; withChildren wraps it afterwards instead.
  const record = normalizeCapturedRecord(object, without(captured, 'subScene'))
  // an archive brings its own objects along, and they aren't said again
  const listed = new Set(recordsOf(captured.subScene).map(idOf))
  const found = collectChildRecords(object, options).filter(
    child => kindOf(captured) !== 'externalmodel' || listed.has(idOf(child)),
  )
  // a child that never arrived stays as it was written
  const children = mergeListsByKey(captured.subScene, found)
  return record && tagJsonOrigin(children.length > 0 ? withChildren(record, children) : record, 'list')
}

/** In a document only a group has children, so anything else goes into a group with them. */
function withChildren(record: ObjectRecord, children: ObjectRecord[]): ObjectRecord {
  if (['group', 'native'].includes(kindOf(record))) return { ...record, subScene: children }
  // The group takes over the placement and the record inside is reset to the identity, or the
  // offset would count twice. A mesh m1 at x = 5 with a child at x = 1 becomes m1-group at 5,
  // holding m1 at 0 and the child at 1, which still stands at 6.
  const { position, rotation, scale, visible } = record
  return {
    ...{ objType: 'group', halvixId: `${idOf(record)}-group`, position, rotation, scale, visible },
    subScene: [{ ...record, ...transformSnapshot(new Object3D()) }, ...children],
  }
}

const collectChildRecords = (object: Object3D, options: CaptureOptions = {}): ObjectRecord[] =>
  object.children
    .filter(child => !(options.shouldSkipObject ?? isExportSkippedObject)(child))
    .map(child => captureTree(child, options))
    .filter(record => record !== null)

/** What goes with the camera: the sounds that are heard everywhere, and models that stay before it. */
export function collectCameraAttachedRecords(scene: Scene, camera?: Camera | null, options?: CaptureOptions) {
  const sounds = (camera?.children ?? []).filter(isEngineSound).map(sound => captureTree(sound, options))
  // Follow pivots are looked for among the scene's direct children, not below the camera.
  const held = scene.children.filter(child => child.userData.halvixViewModelFollow).map(heldRecordOf)
  return [...sounds, ...held].filter(record => record !== null)
}

/** It says where the model is before the camera, which the live objects no longer do. */
function heldRecordOf(pivot: Object3D) {
  let record: ObjectRecord | undefined
  // The walk can't be stopped early, so ??= keeps the first record met, beginning with the pivot
  // itself.
  pivot.traverse(object => void (record ??= attachedRecordOf(object)))
  return record ? normalizeRecordMaterials(recordOf(toPlainJson(record, DEEPEST))) : null
}

function captureObjectRecord(object: Object3D): ObjectRecord | null {
  const described = captureObjectDescriptor(object)
  if (described) return normalizeRecordMaterials(described)
  // With a record, an object gets this far only when it is degraded, as captureObjectDescriptor
  // answers for the other states. So a degraded object is still stored, but from its attached
  // record or a fresh capture and not from its persistSource.
  const record = attachedRecordOf(object)
  if (!record) return null
  // A named domain isn't asked to capture in this state; its record only gets the live placement.
  if (kindOf(record) === 'domain' && trimmed(record.domain)) return withLiveState(object, record)
  const domain = getDomainDescriptor(domainKeyOfRecord(record))
  return domain?.capturePersistDescriptor?.(object, record) ?? withLiveState(object, record)
}

function normalizeCapturedRecord(object: Object3D, record: ObjectRecord | null) {
  if (!record) return null
  // Such a record already has its stored form, so only its materials are normalized and no objType
  // is forced on it.
  if (isCleanDomainObject(object)) return normalizeRecordMaterials(record)
  return normalizeObjectRecord(record, { forceObjType: storedKindOf(object, record) })
}

/**
 * Both tests are needed: an object without any domain also reads as pristine, and only the stored
 * source tells the two apart.
 */
const isCleanDomainObject = (object: Object3D) =>
  persistSourceOf(object) !== undefined && ['pristine', 'shellDirty', 'bound'].includes(editStateOf(object))

function isDomainObject(object: Object3D, record: ObjectRecord) {
  return (
    kindOf(record) === 'domain' ||
    isCleanDomainObject(object) ||
    getDomainDescriptor(domainKeyOfRecord(record))?.capturePersistDescriptor !== undefined
  )
}

function storedKindOf(object: Object3D, record: ObjectRecord) {
  const kind = kindKey(record.objType || record.type)
  // Instanced records keep their kind even when a Group carries them or a subScene is filled.
  const isInstanced = record.instance === true && isFilledList(record.transforms)
  const hasChildren = isFilledList(record.subScene)
  const mayBeGroup = (object instanceof Group || hasChildren) && !isInstanced && kind !== 'domain'
  // Being a Group isn't enough. A line drawn by a Group without a subScene passes this by and is
  // stored as line.
  if (mayBeGroup && (kind === 'group' || hasChildren)) return 'group'
  // A radius makes a ball only where no kind is given: {geometry: {radius: 2}} is stored as a
  // sphere, but with a kind written beside it the radius decides nothing.
  const isBall =
    kindKey(record.boxType) === 'sphere' || (!kind && Number.isFinite(recordOf(record.geometry).radius))
  return STORED_KINDS.get(kind) ?? (isBall ? 'sphere' : undefined)
}
