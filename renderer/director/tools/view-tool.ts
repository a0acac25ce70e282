import { nextTick } from 'vue'
import { z } from 'zod'
import { failure } from '#contracts/errors'
import { shotPresetCatalogText } from '#director-document/camera/shot-presets'
import { membersOf } from '#director-document/edits/assemblies'
import { cameraViewSchema, MOST_ANCHORS, viewOf, type CameraAnchor } from '#director-document/schema/camera'
import { findObject, isMannequin } from '#director-document/schema/scene'
import { textSchema, timeSchema } from '#director-document/schema/values'
import type { EditorStore } from '#renderer/director/editor/store/editor-store'
import { shotPresetIdSchema } from '#renderer/director/motion/camera-path'
import { applyViewToCamera } from '#renderer/director/stage/cameras'
import { VIEW_TOOL_DESCRIPTION, viewRefusals } from './descriptions.ts'
import { assertFree } from './director-tool.ts'

const parameters = z.strictObject({
  action: z.enum([
    'status',
    'play',
    'pause',
    'seek',
    'setCamera',
    'captureAnchor',
    'restoreAnchor',
    'selectAnchor',
    'frameScene',
    'focusObject',
    'recordCamera',
    'addShot',
  ]),
  presetId: shotPresetIdSchema.optional().describe(shotPresetCatalogText),
  objectId: textSchema(100).optional(),
  time: timeSchema.optional(),
  view: cameraViewSchema.optional(),
  focalLength: z.number().min(6).max(110).optional(),
  anchorId: z.string().min(1).optional(),
})
type Request = z.infer<typeof parameters>

/** Lets agents read and steer an open editor. */
export function directorViewTool(editor: EditorStore) {
  const { host, state, view, playback, anchors } = editor
  const isAnchor = (wanted?: string) => host.anchors.some(({ id }) => id === wanted)
  const needRoom = () => need(host.anchors.length < MOST_ANCHORS, '最多记录 100 个机位')
  const existing = ({ anchorId }: Request) => (
    need(isAnchor(anchorId), viewRefusals.unknownAnchor),
    anchorId!
  )

  /** An action that makes an anchor gives it. */
  const actions: Record<
    Exclude<Request['action'], 'status'>,
    (request: Request) => CameraAnchor | void | Promise<void>
  > = {
    pause: state.halt,
    frameScene: () => view.focus(''),
    selectAnchor: request => anchors.select(existing(request)),
    restoreAnchor: request => anchors.lookThrough(existing(request)),
    captureAnchor: () => (needRoom(), anchors.capture()),
    play() {
      need(host.result, viewRefusals.noPlan)
      if (!state.playing) playback.play()
    },
    seek({ time }) {
      need(time !== undefined && host.result && time <= state.duration, viewRefusals.badTime)
      playback.seekTime(time)
    },
    setCamera({ view: wanted, focalLength }) {
      need(wanted ?? focalLength, viewRefusals.noCamera)
      state.halt()
      Object.assign(state, { heldView: true, framingTarget: undefined, activeAnchorId: '', filmingId: '' })
      if (wanted) {
        applyViewToCamera(state.live!.stage.camera, wanted)
        state.live!.orbit.target.copy(view.resolved(wanted).controls.target)
      }
      if (focalLength) view.zoomTo(focalLength)
    },
    focusObject({ objectId = '' }) {
      need(
        isAnchor(objectId) || membersOf(host.scene.objectList, objectId).length,
        viewRefusals.unknownObject,
      )
      if (isAnchor(objectId)) anchors.select(objectId)
      else host.selectedObjectId = objectId
      view.focus(objectId)
    },
    addShot({ presetId, objectId }) {
      need(presetId, viewRefusals.noPreset)
      need(!objectId || isMannequin(findObject(host.scene, objectId)), viewRefusals.noMannequin)
      need(host.scene.objectList.some(isMannequin), '请先添加人偶')
      needRoom()
      return anchors.addShot(presetId, objectId)
    },
    async recordCamera({
      time = state.time,
      view: framing = state.cameraRecording ? state.recordingView : view.currentView(),
    }) {
      need(host.result, '请先选择动画方案')
      const recorded =
        framing &&
        (await host.editTimeline({
          action: 'edit',
          operations: [{ action: 'recordCamera', time, view: viewOf(framing) }],
        }))
      need(recorded, state.recordingError ?? '镜头录帧参数无效，原方案已保留')
    },
  }

  return {
    name: 'controlDirectorView',
    description: VIEW_TOOL_DESCRIPTION,
    parameters,
    async execute(request: Request, { signal }: { signal: AbortSignal }) {
      const { action } = request
      if (action === 'status') return editor.getContext()
      need(
        state.ready && state.inSync && !host.documentUnavailable && !host.documentLoading,
        viewRefusals.notReady,
      )
      need(!state.busy, viewRefusals.busy)
      assertFree(editor)
      const anchor = await actions[action](request)
      state.live?.stage.invalidate()
      await nextTick()
      signal.throwIfAborted()
      if (action === 'focusObject' || action === 'frameScene') view.frameAgain() // panels may have moved
      view.beforeFrame() // the answer tells of the new lens, which no frame has shown yet
      return { ...editor.getContext(), ...(anchor && { anchor }) }
    },
  }
}

function need(condition: unknown, refusal: string): asserts condition {
  if (!condition) throw failure(refusal)
}
