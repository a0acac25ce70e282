/*
 * Lets tools read and edit a private copy of the saved cameras, leaving it to the caller to save
 * what changed. An edit batch takes the present state, works through its operations on local
 * variables, and swaps in a new state only after everything has been validated. Because resolving
 * views is asynchronous, both batch edits and target reconciliation check before the swap that the
 * state is still the one they began with. The untouched `start` is the baseline for telling what
 * changed.
 */
import { z } from 'zod'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { sameJson } from '#contracts/json'
import { focalLengthToFov, fovToFocalLength } from '#director-document/camera/lens'
import { frameShotPreset, shotPresets, shotSubjectFromScene } from '#director-document/camera/shot-presets'
import { bindingKinds, validateTrackingTargets, withTracking } from '#director-document/camera/tracking'
import { anchorNames, copyAnchor } from '#director-document/edits/anchors'
import { radians } from '#director-document/math/rotations'
import { subtract, vector } from '#director-document/math/vectors'
import { givenFields } from '#director-document/records'
import {
  cameraAnchorListSchema,
  cameraAnchorSchema,
  cameraViewSchema,
  viewOf,
  type CameraAnchor,
  type CameraView,
} from '#director-document/schema/camera'
import { findObject, type DirectorScene } from '#director-document/schema/scene'
import {
  areDistinct,
  textSchema,
  timeSchema,
  trimmedSchema,
  vectorSchema,
} from '#director-document/schema/values'
import { shotPresetIdSchema } from '#renderer/director/motion/camera-path'
import { translateUi } from '#renderer/i18n'
import type { DetachViews } from './document-draft.ts'
import { draftTool, noArguments } from './draft-tool.ts'

export type CameraDraft = ReturnType<typeof createCameraDraft>

export type CameraDraftOptions = {
  /** What the editor shows; a new anchor starts from it. */
  view: CameraView
  selectedAnchorId?: string
  editable: boolean
  aspect(): number
  /**
   * Must return the same object for as long as the scene is unchanged, since a running batch
   * compares by identity.
   */
  scene(): DirectorScene
  resolveView(view: CameraView, signal?: AbortSignal): Promise<CameraView>
}

const id = textSchema(100)
/**
 * Only `action` is required. Unknown keys are refused, but a known field that the action has no
 * use for passes and is ignored, such as a `name` on 'remove'. For the two binding ids, `null`
 * takes the binding away and leaving the field out keeps it.
 */
const operationSchema = z.strictObject({
  action: z.enum(['add', 'update', 'copy', 'remove', 'reorder']),
  ...z
    .object({
      anchorId: id,
      shotPresetId: shotPresetIdSchema,
      subjectObjectId: id,
      shotTargetObjectId: id,
      name: trimmedSchema(100),
      position: vectorSchema,
      target: vectorSchema,
      fov: cameraViewSchema.shape.camera.shape.fov,
      focalLengthMm: z.number().positive(),
      rollDegrees: z.number().min(-180).max(180),
      time: timeSchema,
      followObjectId: id.nullable(),
      lookAtObjectId: id.nullable(),
      followOffset: vectorSchema,
      lookAtOffset: vectorSchema,
      view: cameraViewSchema,
      anchorIds: z.array(z.string()).max(100),
    })
    .partial().shape,
})
type Operation = z.infer<typeof operationSchema>
const batchSchema = z.strictObject({ operations: z.array(operationSchema).min(1).max(100) })

/** Nothing unless the ids name every anchor once. */
export function reorderAnchors(anchors: CameraAnchor[], ids: string[] = []) {
  // Unknown ids drop out here, and the lengths then give them away. For anchors a, b, c: [a, b] is
  // too short, [a, a, b] repeats, and [a, b, x] finds just two, so each yields nothing.
  const ordered = ids.flatMap(wanted => anchors.find(anchor => anchor.id === wanted) ?? [])
  return areDistinct(ids) && ids.length === anchors.length && ordered.length === anchors.length
    ? ordered
    : undefined
}

/** A private copy of the saved cameras. */
export function createCameraDraft(saved: CameraAnchor[], options: CameraDraftOptions) {
  const start = {
    anchors: cameraAnchorListSchema.parse(saved),
    selected: options.selectedAnchorId ?? '',
    revision: 0,
  }
  const owner = { state: start }
  // Compares content, not revisions, so edits that cancel each other out count as no change.
  const changed = () => !sameJson(owner.state.anchors, start.anchors)
  // Gives nothing once the selected anchor has been removed, though the state may still carry its
  // id.
  const selectedAnchorId = () => owner.state.anchors.find(({ id }) => id === owner.state.selected)?.id

  // Fills in display names and derives the focal length from field of view and aspect; neither is
  // stored back.
  function summary() {
    const { anchors } = owner.state
    const names = anchorNames(anchors, translateUi)
    return {
      selectedAnchorId: selectedAnchorId() ?? null,
      anchors: anchors.map((anchor, index) => ({
        ...anchor,
        name: names[index],
        focalLengthMm: fovToFocalLength(anchor, options.aspect()),
      })),
    }
  }

  const editCameras = draftTool('editCameras', batchSchema, async ({ operations }, signal) => {
    const [before, scene] = [owner.state, options.scene()]
    // These are local until the end, so a failing operation discards the whole batch.
    let { anchors, selected } = before
    for (const operation of operations) {
      // Without an id, an operation means the selected camera, which follows along within the
      // batch: after 'add', an 'update' without `anchorId` edits the new camera.
      const { action, anchorId = selected } = operation
      const meant = anchors.find(({ id }) => id === anchorId)
      if (action === 'reorder') {
        const ordered = reorderAnchors(anchors, operation.anchorIds)
        if (!ordered) throw failure('anchorIds 必须包含全部现有机位且不重复')
        anchors = ordered
      } else if (action !== 'add' && !meant) throw failure('请先读取机位并指定真实 anchorId')
      else if (action === 'remove') anchors = anchors.filter(anchor => anchor !== meant)
      else {
        const base = action === 'add' ? newAnchor(operation, anchors.length, options) : meant!
        const made = await editedAnchor(base, operation, options, signal)
        // An update stays in its place, while new and copied cameras go to the end.
        anchors = action === 'update' ? anchors.with(anchors.indexOf(base), made) : [...anchors, made]
        selected = made.id
      }
    }
    anchors = cameraAnchorListSchema.parse(anchors)
    signal?.throwIfAborted()
    // Editing may have waited for views in the meantime. A replaced state or scene means this
    // result rests on old data, and storing it would overwrite the newer edit.
    if (before !== owner.state || scene !== options.scene()) throw failure('草稿已更新，请重新读取后修改机位')
    validateTrackingTargets(scene, anchors)
    // A batch that ends where it began leaves state, selection and revision alone.
    if (!sameJson(anchors, before.anchors)) owner.state = { anchors, selected, revision: before.revision + 1 }
    return { changed: changed(), ...summary() }
  })

  // Run when objects may have gone from the scene: cameras bound to them get a plain view in place
  // of the binding.
  async function reconcileTargets(detach: DetachViews) {
    const before = owner.state
    const { views, detachedBindings, changedIndices } = await detach(
      before.anchors.map(anchor => ({ view: viewOf(anchor), time: anchor.time ?? 0 })),
    )
    if (before !== owner.state) throw failure('草稿已更新，请重新读取机位')
    // Views come back in the order of the anchors, so the index pairs them; id, name and time are
    // kept.
    const anchors = cameraAnchorListSchema.parse(
      before.anchors.map((anchor, index) => ({ ...anchor, ...views[index] })),
    )
    validateTrackingTargets(options.scene(), anchors)
    if (detachedBindings) owner.state = { ...before, anchors, revision: before.revision + 1 }
    return { detachedBindings, anchorIds: changedIndices.map(index => anchors[index]!.id) }
  }

  return Object.assign(owner, {
    start,
    changed,
    selectedAnchorId,
    summary,
    reconcileTargets,
    tools: [draftTool('readCameras', noArguments, summary), ...(options.editable ? [editCameras] : [])],
    // Lists new and edited cameras. Removed ones and a mere change of order don't show up here,
    // although `changed` reports them.
    changedAnchors: () =>
      owner.state.anchors.filter(
        anchor =>
          !sameJson(
            anchor,
            start.anchors.find(({ id }) => id === anchor.id),
          ),
      ),
  })
}

/**
 * Starts from the chosen shot preset, or from the editor's view without one. The default name
 * counts on from the existing cameras, so the third is called '机位 3'.
 */
function newAnchor(
  { shotPresetId, subjectObjectId, shotTargetObjectId }: Operation,
  count: number,
  options: CameraDraftOptions,
): CameraAnchor {
  const preset = shotPresets.find(({ id }) => id === shotPresetId)
  const view = preset
    ? frameShotPreset(
        preset.id,
        shotSubjectFromScene(options.scene(), subjectObjectId, shotTargetObjectId),
        options.aspect(),
      )
    : viewOf(options.view)
  return {
    ...view,
    id: crypto.randomUUID(),
    name: translateUi(preset?.name ?? msg`机位 ${count + 1}`),
    time: 0,
  }
}

/**
 * Later layers win: the binding is changed first, then a given `view` is laid over the camera, and
 * single fields such as `position`, `fov` or `rollDegrees` come last.
 */
async function editedAnchor(
  anchor: CameraAnchor,
  operation: Operation,
  options: CameraDraftOptions,
  signal?: AbortSignal,
) {
  const { action, view, name, time, position, target, focalLengthMm, rollDegrees } = operation
  if (operation.fov && focalLengthMm) throw failure('fov 与 focalLengthMm 只传一个')
  // a binding that is taken away leaves the camera where it had put it
  const rebinds =
    anchor.camera.tracking && bindingKinds.some(kind => operation[`${kind}ObjectId`] !== undefined)
  const frozen = rebinds ? { ...anchor, ...(await options.resolveView(viewOf(anchor), signal)) } : anchor
  const bound = rebound(frozen, operation, options.scene())
  const base = {
    ...(action === 'copy' ? copyAnchor(bound, bound.name ?? translateUi('机位'), translateUi) : bound),
    ...view,
  }
  const fov = focalLengthMm ? focalLengthToFov(focalLengthMm, options.aspect()) : operation.fov
  // `rollDegrees` is converted here, 90 becoming about 1.571. Zero stays zero and counts as given,
  // while an absent roll stays undefined.
  return cameraAnchorSchema.parse({
    ...base,
    ...givenFields({ name, time }),
    camera: { ...base.camera, ...givenFields({ position, fov, roll: rollDegrees && radians(rollDegrees) }) },
    controls: target ? { target } : base.controls,
  })
}

function rebound(anchor: CameraAnchor, operation: Operation, scene: DirectorScene) {
  // Copied before bindings are deleted or replaced, so that the anchor in the current state isn't
  // altered.
  const tracking = { ...anchor.camera.tracking }
  for (const kind of bindingKinds) {
    const [objectId, offset] = [operation[`${kind}ObjectId`], operation[`${kind}Offset`]]
    if (objectId === null) delete tracking[kind]
    else if (objectId) {
      const object = findObject(scene, objectId)
      if (!object) throw failure('请读取场景并使用真实物体 objectId 作为机位目标')
      // Without an offset, following keeps the camera where it stands: a camera at (0, 2, 5) and
      // an object at (1, 0, 0) give (-1, 2, 5). Looking at an object aims at its center by
      // default.
      tracking[kind] =
        kind === 'follow'
          ? { objectId, point: 'root', offset: offset ?? subtract(anchor.camera.position, object.position) }
          : { objectId, point: 'center', offset: offset ?? vector() }
    } else if (offset) {
      // An offset alone only adjusts a binding that already exists, since it names no object.
      if (!tracking[kind]) throw failure('请先选择机位绑定目标')
      tracking[kind] = { ...tracking[kind], offset }
    }
  }
  return withTracking(anchor, tracking)
}
