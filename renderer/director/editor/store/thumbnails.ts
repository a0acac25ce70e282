/*
 * Draws small pictures of what cameras see, using the live stage's own renderer in the page's idle
 * time. Watchers put requests into `waiting`, and `drawSome` works them off in short slices,
 * storing each picture through the request's `keep`. As renderer, scene and player are shared with
 * the editor, a slice borrows them and has to give them back as they were before the next frame.
 */
import { PerspectiveCamera, Vector2 } from 'three'
import { onScopeDispose, reactive, ref, shallowReactive, watch } from 'vue'
import type { CameraView } from '#director-document/schema/camera'
import type { EditorHost } from '#renderer/director/model/editor-host'
import { applyViewToCamera } from '#renderer/director/stage/cameras'
import type { EditorState } from './editor-state.ts'
import type { LiveStage } from './live-stage.ts'

const WIDTH = 192
/** How long one idle slice may draw, and how long it waits for the page to be idle. */
const SLICE = { workMs: 12, timeout: 400 }

/** What each anchor sees, drawn while nothing else goes on. An old picture stays until the new one is there. */
export function useThumbnails(host: EditorHost, state: EditorState) {
  const byAnchor = shallowReactive(new Map<string, string>())
  /** Of the view that is being recorded. */
  const recorded = ref('')
  // Keyed by anchor or timeline camera, so a newer request replaces an older one. The map's order
  // is the order of drawing.
  const waiting = new Map<string, { view: CameraView; time: number; keep(picture: string): void }>()
  const camera = new PerspectiveCamera()
  let slice = 0

  function schedule() {
    // Cancelling first leaves at most one slice pending, however often this is called.
    cancelIdleCallback(slice)
    if (waiting.size) slice = requestIdleCallback(drawSome, { timeout: SLICE.timeout })
  }

  function drawSome() {
    const { live } = state
    // The requests stay waiting. A watcher below schedules again when these conditions change.
    if (!live || !state.ready || !state.inSync || state.playing || state.interrupted) return
    // The end of a drag isn't watched, so this asks again by itself.
    if (live.gizmo.dragging) return schedule()
    const { renderer } = live.stage
    const [size, ratio, began] = [
      renderer.getSize(new Vector2()),
      renderer.getPixelRatio(),
      performance.now(),
    ]
    // Remembers the time the objects stand at, so that successive views of the same moment pose
    // them just once.
    let posedAt = state.time
    const poseAt = (time: number) => time !== posedAt && live.player?.setTime((posedAt = time))

    live.aids.visible = false
    // For an aspect of 16:9 this gives 192 by 108 pixels.
    renderer.setDrawingBufferSize(WIDTH, Math.round(WIDTH / host.aspect), 1)
    try {
      for (const [key, { view, time, keep }] of waiting) {
        // Removing the current entry doesn't disturb a map's iteration, and a request whose
        // drawing fails isn't repeated without end.
        waiting.delete(key)
        poseAt(time)
        keep(pictureOf(live, view))
        // Checked after drawing, so that even a slow picture gets done and each slice makes
        // progress.
        if (performance.now() - began > SLICE.workMs) break
      }
    } finally {
      // Pose, aids and size are restored even if drawing fails. The canvas still holds a
      // thumbnail's size and content, so a new frame is requested.
      poseAt(state.time)
      live.aids.visible = true
      renderer.setDrawingBufferSize(size.x, size.y, ratio)
      live.stage.invalidate()
      schedule()
    }
  }

  function pictureOf({ stage }: LiveStage, view: CameraView) {
    camera.aspect = host.aspect
    applyViewToCamera(camera, view, stage.resolveTarget)
    stage.renderer.render(stage.scene, camera)
    // Read in the same task as the rendering, since the browser may clear the drawing buffer
    // afterwards.
    return stage.renderer.domElement.toDataURL('image/jpeg', 0.75)
  }

  const backdrop = [
    () => state.live,
    () => state.shownScene,
    () => host.result,
    () => host.look,
    () => state.backdrops,
  ]
  watch([() => host.anchors, ...backdrop], () => {
    for (const key of [...waiting.keys(), ...byAnchor.keys()]) {
      // The timeline camera's request belongs to the other watcher and must not be dropped for
      // having no anchor.
      if (key === state.timelineCameraId || host.anchors.some(({ id }) => id === key)) continue
      waiting.delete(key)
      byAnchor.delete(key)
    }
    // those without any picture come first
    for (const anchor of host.anchors.toSorted(
      (a, b) => Number(byAnchor.has(a.id)) - Number(byAnchor.has(b.id)),
    )) {
      // Setting an existing key would keep its old place; removing it first makes the order follow
      // the sorting.
      waiting.delete(anchor.id)
      waiting.set(anchor.id, {
        view: anchor,
        time: anchor.time ?? 0,
        keep: picture => byAnchor.set(anchor.id, picture),
      })
    }
    schedule()
  })

  // Playing counts as no view here, so stopping triggers a new picture at the time then reached.
  watch([() => !state.playing && state.recordingView, ...backdrop], () => {
    const { recordingView: view, time, timelineCameraId } = state
    waiting.delete(timelineCameraId)
    if (view) waiting.set(timelineCameraId, { view, time, keep: picture => (recorded.value = picture) })
    else recorded.value = ''
    schedule()
  })
  watch(() => state.ready && state.inSync && !state.playing && !state.interrupted, schedule)
  onScopeDispose(() => cancelIdleCallback(slice))

  return reactive({ byAnchor, recorded })
}
