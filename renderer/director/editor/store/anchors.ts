import { ElMessage } from 'element-plus'
import { Vector3, type Object3D } from 'three'
import { reactive, ref } from 'vue'
import { storableFov } from '#director-document/camera/lens'
import { rebindViewTracking } from '#director-document/camera/recording-views'
import { frameShotPreset, headOf, shotPresets } from '#director-document/camera/shot-presets'
import { bindView, type BindingKind } from '#director-document/camera/tracking'
import { copyAnchor, freeAnchorName, nextAnchorName } from '#director-document/edits/anchors'
import { copyVector, distance } from '#director-document/math/vectors'
import {
  cameraAnchorSchema,
  MOST_ANCHORS,
  type CameraAnchor,
  type CameraView,
} from '#director-document/schema/camera'
import { isMannequin } from '#director-document/schema/scene'
import type { EditorHost } from '#renderer/director/model/editor-host'
import { applyViewToCamera } from '#renderer/director/stage/cameras'
import { boxOf } from '#renderer/director/stage/boxes'
import { translateUi } from '#renderer/i18n'
import type { EditorState } from './editor-state.ts'
import type { EditorLayout } from './layout.ts'
import type { Recording } from './recording.ts'
import type { EditorView } from './view.ts'

export type Anchors = ReturnType<typeof useAnchors>

/** The saved cameras. */
export function useAnchors(
  host: EditorHost,
  state: EditorState,
  view: EditorView,
  recording: Recording,
  layout: EditorLayout,
) {
  /** Grows with each anchor that is made; the viewport flashes then. */
  const flashes = ref(0)

  function activate(id: string) {
    host.selectedObjectId = ''
    state.activeAnchorId = id
    layout.rightTab = 'properties'
  }

  function lookThrough(id: string) {
    if (!state.ready) return
    state.halt()
    activate(id)
    view.enter('camera')
    state.heldView = true
    const lent = state.cameraRecording && host.anchors.find(anchor => anchor.id === id)
    if (lent) {
      applyViewToCamera(state.live!.stage.camera, lent)
      return state.live!.stage.invalidate()
    }
    if (!state.cameraRecording) {
      state.filmingId = id
      state.time = Math.min(state.selectedAnchor?.time ?? state.time, state.duration)
    }
    view.refresh()
  }

  function select(id: string) {
    if (state.busy) return
    state.halt()
    if (state.viewMode === 'camera') lookThrough(id)
    else activate(id)
  }

  /** While the camera is being recorded, it becomes a keyframe, and the anchor stays as it is. */
  async function update(changed: CameraAnchor) {
    if (state.editLocked || state.recordingError) return
    const anchor = cameraAnchorSchema.parse(changed)
    if (state.cameraRecording) await recording.recordCamera(anchor)
    else host.anchors = host.anchors.map(other => (other.id === anchor.id ? anchor : other))
  }

  function hasRoom() {
    if (host.anchors.length >= MOST_ANCHORS) ElMessage.warning(translateUi('最多记录 100 个机位'))
    return host.anchors.length < MOST_ANCHORS
  }

  function append(framing: CameraView, name: string) {
    const anchor = cameraAnchorSchema.parse({ ...framing, name, time: state.time })
    host.anchors = [...host.anchors, anchor]
    activate(anchor.id)
    flashes.value++
    return anchor
  }

  function capture() {
    if (state.busy || !hasRoom()) return undefined
    state.playing = false
    return append(view.currentView(), nextAnchorName(host.anchors, translateUi))
  }

  const reframed = (anchor: CameraAnchor) => ({
    ...anchor,
    ...rebindViewTracking(view.currentView(), anchor, state.resolver()),
  })

  /** While the camera is being recorded, its picture may be one that isn't recorded yet. */
  const shownFraming = (anchor: CameraAnchor) =>
    state.cameraRecording && state.viewMode === 'camera' ? reframed(anchor) : anchor

  /** A keyframe while the camera is being recorded, else a new anchor. */
  function record() {
    const anchor = state.cameraRecording && state.effectiveAnchor
    if (anchor) void recording.recordCamera(shownFraming(anchor))
    else capture()
  }

  function isBaseEditable(refusal: string) {
    if (state.cameraRecording) ElMessage.info(translateUi(refusal))
    return !state.cameraRecording
  }

  return reactive({
    ...{ flashes, select, lookThrough, update, capture, record },

    recordOnTimeline() {
      state.timelineVisible = true
      record()
    },

    /** Frames a mannequin as it stands now: the one named, or else the first. */
    addShot(presetId: string, subjectId = host.selectedObjectId) {
      if (state.busy || !hasRoom()) return undefined
      const { stage } = state.live!
      const cast = host.scene.objectList
        .filter(isMannequin)
        .map(({ halvixId: id }) => ({ id, ...measure(stage.objectOf(id)!) }))
      const subject = cast.find(({ id }) => id === subjectId) ?? cast[0]
      if (!subject) return undefined
      const [other] = cast
        .filter(one => one !== subject)
        .map(headOf)
        .sort((a, b) => distance(a, subject.origin) - distance(b, subject.origin))
      const shot = frameShotPreset(presetId, { ...subject, other }, host.aspect)
      Object.assign(shot.camera, { near: stage.camera.near, far: stage.camera.far })
      const name = translateUi(shotPresets.find(({ id }) => id === presetId)!.name)
      const anchor = append(shot, freeAnchorName(host.anchors, name, translateUi))
      lookThrough(anchor.id)
      return anchor
    },

    takeCurrentView: () => state.effectiveAnchor && update(reframed(state.effectiveAnchor)),

    /** The empty id frees the camera. */
    bind: (kind: BindingKind, objectId: string) =>
      state.effectiveAnchor &&
      !state.editLocked &&
      update(bindView(state.effectiveAnchor, kind, objectId, state.resolver()!)),

    /** Of the selected anchor, or else of the live camera. */
    setFocalLength(focalLength: number) {
      if (!state.live || !Number.isFinite(focalLength)) return
      if (!state.effectiveAnchor) return view.zoomTo(focalLength)
      const anchor = shownFraming(state.effectiveAnchor)
      void update({ ...anchor, camera: { ...anchor.camera, fov: storableFov(focalLength, host.aspect) } })
    },

    /** Plays and exports go through this camera from now on; the empty id is the plan's own. */
    filmThrough(id: string) {
      state.halt()
      state.filmingId = id
      if (state.viewMode !== 'camera') return
      if (id) return lookThrough(id)
      Object.assign(state, { activeAnchorId: '', heldView: false })
      view.refresh()
    },

    copy(anchor: CameraAnchor) {
      if (!isBaseEditable('请先关闭镜头录帧，再复制基础机位') || state.editLocked || !hasRoom()) return
      const copy = copyAnchor(anchor, state.nameOfAnchor(anchor), translateUi)
      host.anchors = [...host.anchors, copy]
      select(copy.id)
    },

    remove(id: string) {
      if (!isBaseEditable('请先关闭镜头录帧，再删除基础机位') || state.busy) return
      host.anchors = host.anchors.filter(anchor => anchor.id !== id)
      if (state.activeAnchorId === id) state.activeAnchorId = ''
    },

    reorder(from: number, to: number) {
      if (!state.busy) host.anchors = host.anchors.toSpliced(from, 1).toSpliced(to, 0, host.anchors[from]!)
    },
  })
}

function measure(mannequin: Object3D) {
  const { min, max } = boxOf(mannequin)
  const origin = copyVector(mannequin.position)
  const facing = mannequin.getWorldDirection(new Vector3())
  return { origin, root: { ...origin, y: min.y }, height: max.y - min.y, yaw: Math.atan2(facing.x, facing.z) }
}
