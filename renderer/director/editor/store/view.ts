/*
 * Steers the one camera that stage view and camera view share, and fits its picture into the
 * viewport. In stage view the user moves it around an orbit target; in camera view `refresh` sets
 * it from the plan, an anchor or the scene's own view, unless it is held. `framingTarget` decides
 * whether a resize frames again: undefined leaves the camera alone, the empty id means the whole
 * scene. Boxes and labels are measured on the live stage, so most methods need one to exist.
 */
import { useResizeObserver } from '@vueuse/core'
import { Vector3 } from 'three'
import { reactive, shallowRef, watch } from 'vue'
import { sameJson } from '#contracts/json'
import { frameBoxInViewport, type SafeArea } from '#director-document/camera/frame-box'
import { focalLengthOfFov, storableFov } from '#director-document/camera/lens'
import type { Screen } from '#director-document/camera/still'
import { resolveViewTracking } from '#director-document/camera/tracking'
import { vector, type Vector } from '#director-document/math/vectors'
import type { CameraView } from '#director-document/schema/camera'
import type { EditorHost } from '#renderer/director/model/editor-host'
import { applyViewToCamera, poseCameraAtTime, viewFromCamera } from '#renderer/director/stage/cameras'
import { ownViewOf } from '#renderer/director/stage/own-view'
import type { EditorState, ViewMode } from './editor-state.ts'
import { actorLabels, framingBox, projectBoxToScreen, selectionBox, type ActorLabel } from './stage-boxes.ts'

export type EditorView = ReturnType<typeof useView>

/**
 * The offsets lead from the orbit target to the camera. The tiny z of the top view keeps the line
 * of sight from being parallel to the up axis, where the picture's rotation would be undefined.
 */
export const viewDirections = {
  front: { label: '正视', offset: (far: number) => vector(0, 0, far) },
  side: { label: '侧视', offset: (far: number) => vector(far, 0, 0) },
  top: { label: '俯视', offset: (far: number) => vector(0, far, 0.001) },
}
export type ViewDirection = keyof typeof viewDirections

/** The editor's camera: where it stands in each mode, and what of the viewport it fills. */
export function useView(host: EditorHost, state: EditorState) {
  /** `picture` holds the canvas: all of the viewport in stage view, the frame's shape in camera view. */
  const elements = {
    viewport: shallowRef<HTMLElement>(),
    picture: shallowRef<HTMLElement>(),
    toolbar: shallowRef<HTMLElement>(),
    footer: shallowRef<HTMLElement>(),
  }
  const labels = shallowRef<ActorLabel[]>([])
  // The view in which each mode was left. A camera that wasn't held leaves nothing, so that coming
  // back follows the plan again.
  const remembered: Partial<Record<ViewMode, CameraView>> = {}
  const objects = () => state.shownScene?.objectList ?? []
  const currentView = () => viewFromCamera(state.live!.stage)
  const selectedId = () => state.selectedAnchor?.id ?? host.selectedObjectId

  function fit() {
    const { clientWidth: width = 0, clientHeight: height = 0 } = elements.picture.value ?? {}
    // Before layout the element measures 0, which would give a useless buffer and no valid aspect.
    if (!state.live || !width || !height) return
    const { camera, renderer, invalidate } = state.live.stage
    // The pixel ratio is capped: a screen with 3 is drawn at 2.
    renderer.setDrawingBufferSize(width, height, Math.min(2, devicePixelRatio))
    camera.aspect = state.viewMode === 'stage' ? width / height : host.aspect
    camera.updateProjectionMatrix()
    invalidate()
  }
  useResizeObserver(elements.picture, () => {
    fit()
    frameAgain()
    // the new buffer is blank, and this frame's drawing is over
    state.live?.stage.render()
  })
  // Runs after the page is updated, because the mode and the aspect change the size that `fit`
  // reads.
  watch(() => [state.viewMode, host.aspect], fit, { flush: 'post' })

  /** Whether the camera of camera view is the plan's, or without a plan the scene's own. */
  const isUnheld = () =>
    state.viewMode === 'camera' &&
    (!state.heldView || (state.timelineCamera !== undefined && state.recordingError !== undefined))

  /** Brings objects, camera and camera bodies to the playhead. */
  function refresh() {
    const { live } = state
    if (!live) return
    // The objects are posed before the camera, since a view may depend on where they are.
    live.player?.setTime(state.time)
    state.moves++
    live.stage.invalidate()
    // In stage view the camera is the user's and doesn't follow the playhead.
    if (state.viewMode === 'stage' || !state.inSync) return
    const { camera } = live.stage
    if (isUnheld() && host.result) poseCameraAtTime(camera, host.result.cameraFrames, state.time)
    else if (isUnheld()) applyViewToCamera(camera, ownViewOf(live.stage, host.aspect))
    else if (!state.lookingThrough) {
      // The anchor being filmed goes first, except during a camera recording; without one the
      // effective anchor is shown.
      const shown = (!state.cameraRecording && state.filmingAnchor) || state.effectiveAnchor
      if (shown) applyViewToCamera(camera, shown)
    }
  }

  /** What hangs on camera and objects is worked out only for frames that are drawn. */
  function beforeFrame() {
    const { live } = state
    if (!live) return
    const onStage = state.viewMode === 'stage'
    state.focalLength = focalLengthOfFov(live.stage.camera.fov, host.aspect)
    live.cameraBodies.visible = onStage
    for (const body of live.bodies.values()) body.faceViewer(live.stage.camera)
    if (live.gizmo.object) live.outline.box.copy(selectionBox(live, objects(), selectedId()))
    live.outline.visible = live.gizmo.object !== undefined && !live.outline.box.isEmpty()
    const placed = onStage && host.sceneSettings.labelsVisible ? actorLabels(live, objects()) : []
    // Runs for each drawn frame, so an equal list isn't assigned again; that would update whatever
    // displays the labels.
    if (!sameJson(placed, labels.value)) labels.value = placed
  }

  function lookFrom(position: Vector, target: Vector) {
    const { stage, orbit } = state.live!
    stage.camera.position.copy(position)
    orbit.target.copy(target)
    // Turns the camera towards the target, so both points have to be set before.
    orbit.update()
    stage.invalidate()
  }

  function orbitAhead(far: number) {
    const { stage, orbit } = state.live!
    // The direction is written into the orbit target itself, then stretched and moved. A camera at
    // (0, 1, 5) looking along -z gets (0, 1, 3) for a distance of 2, so orbiting starts without a
    // jump.
    stage.camera.getWorldDirection(orbit.target).multiplyScalar(far).add(stage.camera.position)
  }

  /** Only switches; the camera stays where it is. */
  function enter(mode: ViewMode) {
    if (state.viewMode === mode) return
    // Must precede the switch, as `isUnheld` and the slot both depend on the mode being left.
    remembered[state.viewMode] = isUnheld() ? undefined : currentView()
    state.viewMode = mode
    state.framingTarget = undefined
    state.live!.orbit.enabled = mode === 'stage'
  }

  function setViewMode(mode: ViewMode) {
    const { live } = state
    if (!live || state.viewMode === mode) return
    state.halt()
    enter(mode)
    if (mode === 'camera' && !state.cameraRecording && state.selectedAnchor)
      state.filmingId = state.selectedAnchor.id
    // Entering camera view prefers the effective anchor to the remembered view. With neither, the
    // camera is not held and `refresh` places it.
    const shown = (mode === 'camera' && state.effectiveAnchor) || remembered[mode]
    if (shown) applyViewToCamera(live.stage.camera, shown)
    state.heldView = shown !== undefined
    if (!shown) refresh()
    // The camera may have been moved by the view just applied, so the target is put back on its
    // line of sight, at least 2 units ahead.
    if (mode === 'stage') orbitAhead(Math.max(2, live.orbit.target.distanceTo(live.stage.camera.position)))
    live.stage.invalidate()
  }

  function safeArea(): SafeArea | undefined {
    const [view, toolbar, footer] = [elements.viewport, elements.toolbar, elements.footer].map(part =>
      part.value?.getBoundingClientRect(),
    )
    if (!view || !toolbar || !footer) return undefined
    const { width, height } = view
    // Measured from the viewport's top: with a height of 600, a toolbar ending at 40 and a footer
    // starting at 560, the free strip runs from 52 to 536.
    const [top, bottom] = [
      Math.max(16, toolbar.bottom - view.top + 12),
      Math.min(height - 16, footer.top - view.top - 24),
    ]
    // The margins of 16 on both sides need more than 32 pixels, else left and right would cross.
    return width > 32 && bottom > top
      ? { width, height, left: 16, right: width - 16, top, bottom }
      : undefined
  }

  const boxFor = (id: string) =>
    framingBox(state.live!, objects(), id, Boolean(host.sceneSettings.labelsVisible))

  function frameAgain() {
    const area = safeArea()
    // Compared with undefined because the empty id is a valid target.
    if (!state.live || !area || state.framingTarget === undefined) return
    const { stage, orbit } = state.live
    const lens = { fov: stage.camera.fov, near: stage.camera.near, aspect: area.width / area.height }
    // Keeping the present direction means that framing changes distance and centre but not the
    // angle.
    const direction = new Vector3().subVectors(stage.camera.position, orbit.target)
    const { position, target } = frameBoxInViewport(lens, boxFor(state.framingTarget), direction, area)
    lookFrom(position, target)
  }

  function takeStageView() {
    state.halt()
    setViewMode('stage')
    // Set afterwards, because switching the mode clears it when there was no view to return to.
    state.heldView = true
  }

  return reactive({
    ...{ ...elements, labels, remembered, currentView, selectedId },
    ...{ fit, refresh, beforeFrame, lookFrom, enter, setViewMode, frameAgain },

    /** An object, a prop or an anchor; the whole scene for the empty id. */
    focus(id: string) {
      if (!state.live) return
      takeStageView()
      // Has to follow the switch to stage view, which forgets the framing target.
      state.framingTarget = id
      frameAgain()
    },

    setDirection(direction: ViewDirection) {
      if (!state.live) return
      takeStageView()
      const { stage, orbit } = state.live
      const far = Math.max(3, orbit.target.distanceTo(stage.camera.position))
      lookFrom(orbit.target.clone().add(viewDirections[direction].offset(far)), orbit.target)
      // If something is being framed, the distance is worked out anew for this direction;
      // otherwise the one above stays.
      frameAgain()
    },

    /** Changes the lens of the live camera, and of no anchor. */
    zoomTo(focalLength: number) {
      const { camera, invalidate } = state.live!.stage
      state.playing = false
      state.heldView = true
      // Otherwise the next resize would frame again and undo the chosen view by moving the camera.
      state.framingTarget = undefined
      camera.fov = storableFov(focalLength, host.aspect)
      // A changed field of view takes effect in three.js only once the projection is recomputed.
      camera.updateProjectionMatrix()
      state.focalLength = focalLength
      state.leaveAnchor()
      invalidate()
    },

    resolved: <View extends CameraView>(view: View) => resolveViewTracking(view, state.resolver()),

    /** What a still of this moment can show. */
    screen: (): Screen => ({
      playhead: state.time,
      throughCamera: state.viewMode === 'camera',
      shown: state.live && !isUnheld() ? currentView() : undefined,
      selected: state.timelineCamera ? undefined : state.selectedAnchor,
      filming: state.filmingAnchor,
    }),

    /** Where scene and selection lie on the screen. */
    framing() {
      const area = safeArea()
      if (!area || !state.inSync || state.viewMode !== 'stage') return null
      // Projected on the full viewport, not just its safe part, so the rectangles share the
      // coordinates of `safeArea`.
      const onScreen = (id: string) =>
        projectBoxToScreen(state.live!.stage.camera, boxFor(id), area.width, area.height)
      return {
        target: state.framingTarget ?? null,
        safeArea: area,
        content: onScreen(''),
        selection: onScreen(selectedId()),
      }
    },
  })
}
