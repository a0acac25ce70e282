import { failure } from '#contracts/errors'
import type { CameraView } from '#director-document/schema/camera'
import type { AnimationPlan } from '#director-document/schema/plan'
import type { DirectorScene } from '#director-document/schema/scene'
import { translateUi } from '#renderer/i18n'
import { applyViewToCamera } from './cameras.ts'
import { withOffscreenStage } from './offscreen.ts'
import { buildPlanAnimation } from './plan-player.ts'
import type { DirectorStage, StageLook } from './stage-types.ts'

/** Objects stand as the plan has them at the time. Without a view, the plan's camera counts, or else the scene's. */
export type Moment = { view?: CameraView; plan?: AnimationPlan; time: number }

export function renderKeyframePng(
  scene: DirectorScene,
  moment: Moment,
  look: StageLook,
  signal?: AbortSignal,
) {
  async function encode(stage: DirectorStage) {
    showMoment(stage, moment)
    const drawn = stage.draw()
    const picture = await new Promise<Blob | null>(resolve => drawn.toBlob(resolve, 'image/png'))
    if (!picture) throw failure('关键帧渲染失败')
    signal?.throwIfAborted()
    return new File([picture], `${translateUi('关键帧')}.png`, { type: 'image/png' })
  }
  return withOffscreenStage(scene, look, encode, signal)
}

/** A data URL of what the stage's camera sees. */
function captureCameraJpeg(stage: DirectorStage) {
  const picture = stage.draw().toDataURL('image/jpeg', 0.85)
  if (!picture.startsWith('data:image/jpeg;base64,')) throw failure('镜头截图失败')
  return picture
}

/** The last moment of a plan, or the base scene, as a data URL. */
export function renderDirectorPreview(
  scene: DirectorScene,
  plan: AnimationPlan | undefined,
  look: StageLook,
  signal?: AbortSignal,
) {
  function capture(stage: DirectorStage) {
    showMoment(stage, { plan, time: plan?.duration ?? 0 })
    return captureCameraJpeg(stage)
  }
  return withOffscreenStage(scene, look, capture, signal)
}

function showMoment(stage: DirectorStage, { view, plan, time }: Moment) {
  if (plan) buildPlanAnimation(stage, plan).setTimeAndCamera(time)
  if (view) applyViewToCamera(stage.camera, view)
}
