/*
 * Builds the live stage and keeps it showing the host's scene and plan. A change of scene or plan
 * goes one of two ways: if the structure is the same, `showDocument` repaints the existing objects
 * and rebuilds the player; otherwise `load` builds a new stage beside the old one and `install`
 * swaps them. Loads can overlap, so each takes a number and counts only while it is the latest.
 * Lighting and settings take a path of their own, without a rebuild.
 */
import { useEventListener } from '@vueuse/core'
import { ElMessage } from 'element-plus'
import { onScopeDispose, watch } from 'vue'
import { vector } from '#director-document/math/vectors'
import type { DirectorScene } from '#director-document/schema/scene'
import { localizeDirectorError, showDirectorError } from '#renderer/director/errors'
import type { EditorHost } from '#renderer/director/model/editor-host'
import { applyViewToCamera } from '#renderer/director/stage/cameras'
import { applyStageSettings, createDirectorStage } from '#renderer/director/stage/director-stage'
import { applyStageLighting } from '#renderer/director/stage/lighting'
import { applyObjectTransforms, paintObject } from '#renderer/director/stage/live-objects'
import { ownViewOf } from '#renderer/director/stage/own-view'
import { buildPlanAnimation } from '#renderer/director/stage/plan-player'
import type { DirectorStage } from '#renderer/director/stage/stage-types'
import { translateUi } from '#renderer/i18n'
import type { EditorState } from './editor-state.ts'
import { createLiveStage } from './live-stage.ts'
import type { EditorView } from './view.ts'

export type StageLoading = ReturnType<typeof useStageLoading>

/** All of a scene that can't be changed on the live objects. */
const structureOf = ({ objectList, ...rest }: DirectorScene) =>
  JSON.stringify([
    rest,
    objectList.map(
      ({ name, hidden, position, rotation, scale, pose, posePresetHeight, assembly, material, ...built }) => [
        built,
        { ...material, color: '', roughness: undefined, metalness: undefined },
      ],
    ),
  ])

/** Keeps the live stage like the document: in place where that is possible, else by building it anew. */
export function useStageLoading(
  host: EditorHost,
  state: EditorState,
  view: EditorView,
  beforeFrame: () => void,
) {
  // Number of the latest load. Raising it makes any load still under way obsolete.
  let loads = 0

  /** Puts objects and plan as the document has them, at the playhead. */
  function showDocument() {
    const { live, shownScene } = state
    // While a new stage is being built the shown scene can lag behind the host's, and its objects
    // need not match.
    if (!live || shownScene !== host.scene) return
    const { stage, gizmo } = live
    // a drag that has begun meanwhile keeps what it holds
    const objectList = shownScene.objectList.filter(
      ({ halvixId }) => !gizmo.dragging || stage.objectOf(halvixId) !== gizmo.object,
    )
    for (const object of objectList) paintObject(stage.objectOf(object.halvixId)!, object)
    applyObjectTransforms(stage, { objectList })
    try {
      // Cleared first, so that a plan that fails to build doesn't leave the previous player
      // running on the changed objects.
      live.player = undefined
      live.player = host.result && buildPlanAnimation(stage, host.result)
    } catch (error) {
      showDirectorError(error, '动画载入失败')
    }
    // A shorter plan may end before the playhead: at 8 s with a duration of 5 s it moves to 5 s.
    // This precedes the refresh, which poses the stage at that time.
    state.time = Math.min(state.time, state.duration)
    view.refresh()
  }

  /** The old stage stays on the screen until the new one can take its place. */
  async function load() {
    // Scene and look are taken once, before the wait, so that they can be compared with the host's
    // afterwards.
    const [token, { scene, look }] = [++loads, host]
    state.halt()
    Object.assign(state, { ready: false, loadError: '' })
    try {
      const stage = await createDirectorStage(document.createElement('canvas'), scene, look, beforeFrame)
      // A later load or the end of the scope has overtaken this one; its stage was never
      // installed, so it must be disposed of here.
      if (token !== loads) return stage.dispose()
      install(stage, scene)
      // The look may have changed during the build, when there was no new stage to apply it to.
      if (host.look !== look) applyLook()
    } catch (error) {
      if (token !== loads) return
      // The old stage shows a different state of the document, so it goes as well. The error that
      // is kept lets a change of look try again.
      drop()
      state.loadError = localizeDirectorError(error, '场景载入失败')
      showDirectorError(error, '场景载入失败')
    }
  }

  function install(stage: DirectorStage, scene: DirectorScene) {
    const old = state.live
    // The camera is carried over except in stage view of an empty scene, where the first objects
    // get a fresh framing.
    const keeps = old && (state.shownScene!.objectList.length > 0 || state.viewMode === 'camera')
    // View, target and focus have to be read before `drop`, which disposes of the old stage and
    // clears it from the state.
    const kept = keeps && { view: view.currentView(), target: old.orbit.target.clone() }
    const focused = document.activeElement === old?.canvas
    drop()
    const canvas = Object.assign(stage.renderer.domElement, {
      tabIndex: 0,
      ariaLabel: translateUi('导演台场景'),
    })
    // Inline styles would win over the page's style sheet.
    canvas.removeAttribute('style')
    view.picture!.prepend(canvas)
    if (focused) canvas.focus({ preventScroll: true })
    const live = createLiveStage(stage)
    Object.assign(state, { live, shownScene: scene })
    live.orbit.enabled = state.viewMode === 'stage'

    // the orbit controls have turned the camera as they were made
    applyViewToCamera(stage.camera, kept ? kept.view : ownViewOf(stage, host.aspect))
    if (kept) live.orbit.target.copy(kept.target)
    else if (state.viewMode === 'stage') {
      view.lookFrom(vector(6, 2, 10), vector(0, 1.2, 0))
      // The empty id means the whole scene. It is framed further down, once the objects are in
      // their places.
      if (scene.objectList.length) state.framingTarget = ''
    }
    // The order matters: fitting sets the aspect that framing uses, and framing measures objects
    // that `showDocument` has placed. `ready` comes last, as it lets other watchers work with the
    // stage.
    view.fit()
    showDocument()
    view.frameAgain()
    stage.start()
    state.ready = true
  }

  function drop() {
    state.live?.dispose()
    Object.assign(state, { live: undefined, shownScene: undefined })
  }

  function applyLook() {
    const stage = state.live?.stage
    // what couldn't be built may have been the panorama
    if (!stage) return void (state.loadError && load())
    applyStageLighting(stage, host.lighting)
    // Settings finish later than the lighting; the counter then tells the thumbnails that their
    // background has changed.
    applyStageSettings(stage, host.sceneSettings).then(
      () => state.backdrops++,
      () => ElMessage.error(translateUi('全景背景读取失败')),
    )
  }

  const canvas = () => state.live?.canvas
  useEventListener(canvas, 'webglcontextlost', () => (state.interrupted = true))
  useEventListener(canvas, 'webglcontextrestored', () => (state.interrupted = false))
  // A new canvas has its own context, so a loss on the old one no longer counts.
  watch(canvas, () => (state.interrupted = false))
  watch(
    () => view.picture,
    picture => picture && load(),
    { flush: 'post' },
  )
  watch([() => host.scene, () => host.result], ([scene, plan], [, planBefore]) => {
    // a new plan is shown through its own camera
    if (plan && plan.id !== planBefore?.id && !state.recording)
      Object.assign(state, { activeAnchorId: '', filmingId: '', heldView: false })
    const { shownScene } = state
    // Comparing references first spares the costly comparison of structures when just the plan has
    // changed. Moving or recolouring an object keeps the structure; a different light in the scene
    // doesn't.
    if (!state.ready || (scene !== shownScene && structureOf(scene) !== structureOf(shownScene!)))
      return void load()
    state.playing = false
    // Must come before `showDocument`, which does nothing while the shown scene differs from the
    // host's.
    state.shownScene = scene
    showDocument()
  })
  watch([() => host.lighting, () => host.sceneSettings], applyLook)
  watch([() => host.anchors, () => host.aspect], view.refresh)

  onScopeDispose(() => {
    // A stage that is still being built will find its number outdated and dispose of itself.
    loads++
    state.halt()
    drop()
  })
  return { showDocument }
}
