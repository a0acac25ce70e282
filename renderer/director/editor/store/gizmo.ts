/*
 * Keeps a body on the stage for each shown camera and attaches the transform handles to whatever
 * is selected: a camera body, an object of the stage, or a pivot that stands in for a prop. One
 * watcher builds the bodies and raises a counter, which makes a second one attach the handles
 * again. While a prop is dragged it is only previewed, and tracking cameras are posed anew. The
 * edit is handed on when the drag ends: a camera goes to the anchors with its bindings adjusted,
 * other things to the selection's commit.
 */
import { computed, ref, watch } from 'vue'
import { sameJson } from '#contracts/json'
import { viewFromPose } from '#director-document/camera/camera-pose'
import { holdBinding, mapBindings, withTracking } from '#director-document/camera/tracking'
import { objectEditOf, type ObjectEdit } from '#director-document/edits/objects'
import { repeatMove, type Transform } from '#director-document/math/rotations'
import { byAxis, clamp } from '#director-document/math/vectors'
import type { CameraAnchor } from '#director-document/schema/camera'
import { asRotation, asScale, leastScale, rotationVector, scaleVector } from '#director-document/schema/scene'
import type { EditorHost } from '#renderer/director/model/editor-host'
import { buildDirectorCameraBody } from '#renderer/director/stage/cameras'
import { fitSunShadow } from '#renderer/director/stage/lighting'
import { transformOf } from '#renderer/director/stage/live-objects'
import type { Anchors } from './anchors.ts'
import type { EditorState } from './editor-state.ts'
import type { LiveStage } from './live-stage.ts'
import type { Selection } from './selection.ts'
import type { EditorView } from './view.ts'

/**
 * A turn snaps by a twelfth of pi, which is 15 degrees, so 24 steps make a full circle.
 */
const SNAP = { metres: 0.25, radians: Math.PI / 12 }

/** The bodies of the cameras on the stage, and the handles with which they and the objects are moved. */
export function useGizmo(
  host: EditorHost,
  state: EditorState,
  view: EditorView,
  anchors: Anchors,
  selection: Selection,
) {
  const bodyBuilds = ref(0)
  const shownAnchors = computed(() => {
    const listed =
      state.timelineCamera && !state.recordingError ? [...host.anchors, state.timelineCamera] : host.anchors
    return listed.map(anchor => (anchor.id === state.selectedAnchor?.id ? state.effectiveAnchor! : anchor))
  })
  const dragging = () => state.live?.gizmo.dragging

  watch(
    [
      () => state.inSync && state.live,
      () => state.viewMode === 'stage' && shownAnchors.value,
      () => state.selectedAnchor?.id,
      () => host.aspect,
    ],
    ([live, shown, selectedId, aspect]) => {
      // A rebuild in the middle of a camera drag would dispose the very body that the handles are
      // holding, so it is skipped.
      if (!live || !shown || (dragging() && selectedId)) return
      for (const body of live.bodies.values()) body.dispose()
      live.bodies.clear()
      for (const anchor of shown) {
        const body = buildDirectorCameraBody(view.resolved(anchor), aspect, anchor.id === selectedId)
        live.bodies.set(anchor.id, body)
        live.cameraBodies.add(body.group)
      }
      // The handles may still hold the group of a discarded body. The count makes the watcher
      // further down attach them to the new one.
      bodyBuilds.value++
    },
  )

  function poseBodies(which: CameraAnchor[]) {
    for (const anchor of which) state.live?.bodies.get(anchor.id)?.updatePose(view.resolved(anchor))
  }
  watch(
    () => state.moves,
    () => poseBodies(shownAnchors.value.filter(({ camera }) => camera.tracking)),
  )

  // Cameras are not scaled: selecting one in scale mode, or choosing scale with one selected,
  // falls back to translate.
  watch(
    () => state.selectedAnchor && state.gizmoMode === 'scale',
    refused => refused && (state.gizmoMode = 'translate'),
  )
  const holds = () => state.viewMode === 'stage' && !state.editLocked && !state.recordingError
  watch(
    [
      () => state.live,
      holds,
      view.selectedId,
      bodyBuilds,
      () => host.scene,
      () => state.gizmoMode,
      () => host.sceneSettings.snapToGrid,
    ],
    ([live, enabled, id, , , mode, snaps]) => {
      if (!live) return
      const target = enabled ? targetOf(live, id) : undefined
      if (target) live.gizmo.attach(target)
      else live.gizmo.detach()
      live.gizmo.setMode(mode)
      live.gizmo.setTranslationSnap(snaps ? SNAP.metres : null)
      live.gizmo.setRotationSnap(snaps ? SNAP.radians : null)
      live.stage.invalidate()
    },
  )

  function targetOf({ bodies, stage, pivot }: LiveStage, id: string) {
    const single = bodies.get(id)?.group ?? stage.objectOf(id)
    const prop = !single && objectEditOf(host.scene.objectList, id)
    if (!prop) return single
    // During a drag the pivot is returned as it is, since copying the scene's values into it would
    // undo the movement so far.
    if (dragging()) return pivot
    const { x, y, z } = rotationVector(prop.rotation)
    pivot.position.copy(prop.position)
    pivot.rotation.set(x, y, z)
    pivot.scale.setScalar(prop.scale.scaleX)
    return pivot
  }

  /**
   * A prop grows evenly, by the axis that is dragged. Where a plan shows the object elsewhere than the scene has it,
   * only the drag itself counts, unless it becomes a keyframe.
   */
  function draggedEdit({ gizmo, pivot }: LiveStage, begun?: Transform): ObjectEdit {
    if (gizmo.object === pivot && gizmo.mode === 'scale') {
      // With the Y handle and a pivot scale of -1.5 on y, all three axes get 1.5. A handle that
      // spans several axes counts by the first of x, y and z in its name, and the result stays
      // between 0.01 and 100.
      const axis = (['x', 'y', 'z'] as const).find(name => gizmo.axis?.includes(name.toUpperCase())) ?? 'x'
      pivot.scale.setScalar(clamp(Math.abs(pivot.scale[axis]), 0.01, 100))
    }
    const { name, color, ...base } = objectEditOf(host.scene.objectList, host.selectedObjectId)!
    const [start, end] = [
      { position: base.position, rotation: rotationVector(base.rotation), scale: scaleVector(base.scale) },
      transformOf(gizmo.object!),
    ]
    // Only a commit passes the transform from the start of the drag, so a preview takes the
    // handles' transform unchanged. So does a commit while an actor is recorded, because the
    // keyframe holds the object as it was placed.
    const { position, rotation, scale } = begun && !state.actorRecording ? repeatMove(start, begun, end) : end
    return {
      name,
      color,
      position,
      rotation: asRotation(rotation),
      scale: asScale(byAxis(axis => Math.max(leastScale(state.selectedObject), scale[axis]))),
    }
  }

  /** A camera's bindings stay, with offsets that keep it where it was dropped. */
  async function dropCamera({ gizmo, stage }: LiveStage, anchor: CameraAnchor) {
    const moved = viewFromPose(view.resolved(anchor), gizmo.object!.position, gizmo.object!.quaternion)
    // Follow bindings get new offsets after either kind of drag, other kinds only after a turn, so
    // a mere move leaves those untouched.
    const tracking = mapBindings(anchor, (binding, kind) =>
      kind === 'follow' || gizmo.mode === 'rotate'
        ? holdBinding(moved, binding, kind, stage.resolveTarget)
        : binding,
    )
    await anchors.update(withTracking({ ...anchor, ...moved }, tracking)).catch(() => undefined) // beyond the stage's edge
    // Reached even when the update was refused, so the body returns to its anchor's pose and does
    // not stay where it was dropped.
    poseBodies(shownAnchors.value)
    stage.invalidate()
  }

  watch(
    () => state.live,
    live => {
      if (!live) return
      const { gizmo, orbit, pivot, stage } = live
      let before: Transform | undefined
      orbit.addEventListener('start', () => gizmo.axis || (state.framingTarget = undefined))
      gizmo.addEventListener('objectChange', () => {
        if (state.selectedAnchor) return
        if (gizmo.object === pivot) selection.preview(host.selectedObjectId, draggedEdit(live))
        else fitSunShadow(stage)
        state.moves++
      })
      gizmo.addEventListener('dragging-changed', ({ value: begins }) => {
        orbit.enabled = !begins && state.viewMode === 'stage'
        const transform = gizmo.object && transformOf(gizmo.object)
        // A press that moves nothing ends with the transform it began with and stops at the
        // comparison below, so it causes no save and no keyframe.
        if (begins) before = transform
        else if (!transform || sameJson(transform, before)) return
        else if (state.effectiveAnchor) void dropCamera(live, state.effectiveAnchor)
        else void selection.commit(host.selectedObjectId, draggedEdit(live, before))
      })
    },
  )
}
