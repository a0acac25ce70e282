/*
 * Describes what a turn is given, what it works on and what it reports. A caller fills in
 * `DirectorTurnRequest` with the starting state, the stage services and a `runModel` function; the
 * turn hands its tools to that function and sends a `DirectorToolEvent` through `onTool` as each
 * call starts and ends.
 */
import type { JsonRecord } from '#contracts/json'
import type { SnapshotRequest } from '#director-document/camera/tracking'
import type { DirectorMode } from '#director-document/schema/activity'
import type { CameraAnchor, CameraView } from '#director-document/schema/camera'
import type { DirectorScene } from '#director-document/schema/scene'
import type { CameraDraft } from '#renderer/director/drafts/camera-draft'
import type { DocumentDraft, DocumentDraftOptions } from '#renderer/director/drafts/document-draft'
import type { StageDraft, StageState } from '#renderer/director/drafts/stage-draft'
import type { renderInspectionKeyframes } from '#renderer/director/inspect/keyframes'
import type { inspectTrajectory } from '#renderer/director/inspect/trajectory'
import type { planCameraMove } from '#renderer/director/motion/camera-move'
import type { resolveOwnView } from '#renderer/director/stage/offscreen'
import type { StageLook } from '#renderer/director/stage/stage-types'
import type { NodeTextTool } from '#renderer/generation'

/** All of a turn that needs a live stage. */
export type StageServices = {
  inspect: typeof renderInspectionKeyframes
  inspectTrajectory: typeof inspectTrajectory
  planCameraMove: typeof planCameraMove
  resolveOwnView: typeof resolveOwnView
  /**
   * Views are expected in the order of the requests: the turn asks for a single one and takes the
   * first.
   */
  resolveViews(
    scene: DirectorScene,
    requests: SnapshotRequest[],
    look: StageLook,
    signal?: AbortSignal,
  ): Promise<CameraView[]>
}

export type DirectorTurnRequest = DocumentDraftOptions & {
  mode: DirectorMode
  signal: AbortSignal
  /**
   * Counts as 0 when absent.
   */
  currentTime?: number
  stage: StageState
  anchors: CameraAnchor[]
  selectedAnchorId?: string
  /**
   * When absent, the turn resolves the scene's own view before any tool exists.
   */
  editorView?: CameraView
  services: StageServices
  lookOf(stage: StageState): StageLook
  onTool?(event: DirectorToolEvent): void
  /**
   * A rejection ends the turn. The text, trimmed, becomes the summary, and a blank one gives way
   * to the reason for giving up, if there is one.
   */
  runModel(tools: NodeTextTool[], document: JsonRecord): Promise<{ text: string }>
}

export type Drafts = { document: DocumentDraft; cameras: CameraDraft; stage: StageDraft }

/** With the drafts as they are at that moment. */
export type DirectorToolEvent = {
  type: 'start' | 'end'
  /**
   * Shared by the start and the end of one call, which lets a listener pair them.
   */
  id: string
  name: string
  args: JsonRecord
  startedAt: number
  durationMs?: number
  scene: DirectorScene
  anchors: CameraAnchor[]
  selectedAnchorId?: string
  result?: unknown
  error?: unknown
  /**
   * Set with `error` only; true when the call's signal was aborted, which sets a cancelled call
   * apart from one that failed by itself.
   */
  interrupted?: boolean
}

/** Its message is worded for the user already. */
export class DirectorTurnError extends Error {
  override name = 'DirectorTurnError'
}
