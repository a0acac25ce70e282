import { computed, reactive, ref, shallowRef } from 'vue'
import { interpolatedCameraView } from '#director-document/camera/recording-views'
import { anchorNames } from '#director-document/edits/anchors'
import { isDirectorActivityActive } from '#director-document/schema/activity'
import type { CameraAnchor, CameraView } from '#director-document/schema/camera'
import { findObject, isMannequin, type DirectorScene } from '#director-document/schema/scene'
import { localizeDirectorError } from '#renderer/director/errors'
import type { EditorHost } from '#renderer/director/model/editor-host'
import { translateUi } from '#renderer/i18n'
import type { LiveStage } from './live-stage.ts'

/** "stage": the director circles the stage. "camera": the view through a camera. */
export type ViewMode = 'stage' | 'camera'
export type GizmoMode = 'translate' | 'rotate' | 'scale'
export type EditorState = ReturnType<typeof createEditorState>

export const BAD_CAMERA_FRAME = '镜头录帧参数无效，原方案已保留'

/** What an open editor knows, and what follows from it. It holds no part of the document. */
export function createEditorState(host: EditorHost) {
  /** Stands for the plan's own camera among the anchors. */
  const timelineCameraId: string = crypto.randomUUID()
  const own = {
    live: shallowRef<LiveStage>(),
    /** The scene that the live stage shows. */
    shownScene: shallowRef<DirectorScene>(),
    /** Grows whenever live objects have moved; whoever reads them reads this too. */
    moves: ref(0),
    /** Grows whenever a backdrop has been applied, which may take a while. */
    backdrops: ref(0),
    ready: ref(false),
    loadError: ref(''),
    /** The graphics card has dropped the stage, as after a crash of its driver. It comes back by itself. */
    interrupted: ref(false),
    viewMode: ref<ViewMode>('stage'),
    gizmoMode: ref<GizmoMode>('translate'),
    /** What the inspector shows and edits. */
    activeAnchorId: ref(''),
    /** The saved camera through which plans are played and exported; the empty id is the plan's own. */
    filmingId: ref(''),
    /** The camera shows what somebody chose. Otherwise, in camera view, it follows the plan. */
    heldView: ref(false),
    lookingThrough: ref(false),
    /** What the last focus framed; the empty id is the whole scene. */
    framingTarget: ref<string>(),
    focalLength: ref(35),
    playing: ref(false),
    time: ref(0),
    recording: ref(false),
    /** An edit by hand is being saved. */
    saving: ref(false),
    /** The last one couldn't be. */
    refused: ref(false),
    timelineVisible: ref(true),
  }
  const { live, ready, activeAnchorId, time } = own

  const inSync = computed(() => {
    const [shown, wanted] = [own.shownScene.value?.objectList, host.scene.objectList]
    return (
      !!live.value &&
      shown?.length === wanted.length &&
      wanted.every(({ halvixId }, index) => shown[index]!.halvixId === halvixId)
    )
  })
  const running = computed(() => host.tasks.some(isDirectorActivityActive))
  /** The node takes no edit now. */
  const hostBusy = computed(
    () =>
      own.saving.value ||
      host.documentUnavailable ||
      host.documentLoading ||
      host.exportingVideo ||
      host.exportingImage !== '' ||
      host.addingMannequin ||
      running.value,
  )
  /** An edit by hand is being saved, or the stage built anew after it. Fields stay as they were. */
  const settling = computed(() => own.saving.value || (!ready.value && !own.loadError.value))
  const busy = computed(() => hostBusy.value || !ready.value || !inSync.value)
  const editLocked = computed(() => busy.value || own.playing.value)

  const selectedObject = computed(() => findObject(host.scene, host.selectedObjectId))
  const timelineCamera = computed((): CameraAnchor | undefined => {
    if (host.selectedObjectId || activeAnchorId.value !== timelineCameraId || !host.result) return undefined
    return {
      ...host.result.cameraFrames[0]!.view,
      id: timelineCameraId,
      name: translateUi('动画镜头'),
      time: 0,
    }
  })
  const selectedAnchor = computed(() =>
    host.selectedObjectId
      ? undefined
      : (timelineCamera.value ?? host.anchors.find(({ id }) => id === activeAnchorId.value)),
  )
  const names = computed(() => anchorNames(host.anchors, translateUi))

  const recordsNow = () => own.recording.value && own.timelineVisible.value && host.result !== undefined
  const actorRecording = computed(() => recordsNow() && isMannequin(selectedObject.value))
  const cameraRecording = computed(() => recordsNow() && selectedAnchor.value !== undefined)
  /** Where bound objects are at this moment. */
  const resolver = () => (own.moves.value, inSync.value ? live.value!.stage.resolveTarget : undefined)
  const recorded = computed((): { view?: CameraView; error?: string } => {
    if (!cameraRecording.value) return {}
    try {
      return {
        view: interpolatedCameraView(host.result!, Math.min(time.value, host.result!.duration), resolver()),
      }
    } catch (error) {
      return { error: localizeDirectorError(error, BAD_CAMERA_FRAME) }
    }
  })

  return reactive({
    ...own,
    ...{ timelineCameraId, inSync, running, settling, busy, editLocked, resolver },
    ...{ selectedObject, selectedAnchor, timelineCamera, actorRecording, cameraRecording },
    filmingAnchor: computed(() => host.anchors.find(({ id }) => id === own.filmingId.value)),
    /** A stage that can't be built must still let go of what it can't build. */
    removalLocked: computed(() => (own.loadError.value ? hostBusy.value : editLocked.value)),
    selectionLocked: computed(() => (own.loadError.value ? hostBusy.value : busy.value)),
    duration: computed(() => host.result?.duration ?? 0),
    canRecord: computed(() => isMannequin(selectedObject.value) || selectedAnchor.value !== undefined),
    recordingView: computed(() => recorded.value.view),
    recordingError: computed(() => recorded.value.error),
    /** The selected anchor; while the camera is being recorded, with the plan's view at the playhead. */
    effectiveAnchor: computed((): CameraAnchor | undefined =>
      cameraRecording.value
        ? { ...selectedAnchor.value!, ...recorded.value.view, time: time.value }
        : selectedAnchor.value,
    ),
    nameOfAnchor: ({ id, name = '' }: CameraAnchor) =>
      names.value[host.anchors.findIndex(anchor => anchor.id === id)] ?? name,

    /** A camera that moves freely stands for no anchor. */
    leaveAnchor() {
      if (!cameraRecording.value) activeAnchorId.value = own.filmingId.value = ''
    },

    /** Locks the stage while an edit by hand is saved; what somebody types meanwhile follows. */
    async save(edit: () => Promise<boolean>) {
      own.saving.value = own.refused.value = true
      try {
        const made = await edit()
        own.refused.value = !made
        return made
      } finally {
        own.saving.value = false
      }
    },

    /** Stops playback and ends look-through, as nearly everything that the user does begins. */
    halt() {
      own.playing.value = own.lookingThrough.value = false
      if (live.value?.canvas === document.pointerLockElement) document.exitPointerLock()
    },
  })
}
