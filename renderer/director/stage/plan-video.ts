import { failure } from '#contracts/errors'
import type { AnimationPlan } from '#director-document/schema/plan'
import type { DirectorScene } from '#director-document/schema/scene'
import { nextTurn } from '#renderer/page'
import { renderSize } from './director-stage.ts'
import { withOffscreenStage } from './offscreen.ts'
import { buildPlanAnimation } from './plan-player.ts'
import type { DirectorStage, StageLook } from './stage-types.ts'

const FRAME_RATE = 30
const LARGEST_FILE = 100 * 1024 * 1024

export type VideoOptions = { signal?: AbortSignal; onProgress?: (percent: number) => void }

/** Drawn and encoded frame by frame, so that a slow machine takes longer and loses nothing. */
export async function exportPlanVideo(
  scene: DirectorScene,
  plan: AnimationPlan,
  look: StageLook,
  { signal, onProgress }: VideoOptions = {},
) {
  const { BufferTarget, canEncodeVideo, CanvasSource, Mp4OutputFormat, Output } =
    await import('./mp4-encoder.ts')
  const bitrate = Math.min(6_000_000, Math.floor((LARGEST_FILE * 0.8 * 8) / plan.duration))
  const encoding = { bitrate, fullCodecString: 'avc1.420028' }
  if (!(await canEncodeVideo('avc', { ...renderSize(look.aspect ?? 16 / 9), ...encoding })))
    throw failure('当前设备不支持 MP4 导出，请更新桌面应用后重试')
  if (document.hidden) throw failure('请在当前窗口保持可见时导出视频')

  async function film(stage: DirectorStage) {
    const player = buildPlanAnimation(stage, plan)
    // the player asks for new shadows whenever it moves something
    Object.assign(stage.renderer.shadowMap, { autoUpdate: false, needsUpdate: true })
    const output = new Output({
      format: new Mp4OutputFormat({ fastStart: 'in-memory' }),
      target: new BufferTarget(),
    })
    let size = 0
    const source = new CanvasSource(stage.renderer.domElement, {
      codec: 'avc',
      ...encoding,
      onEncodedPacket: packet => (size += packet.byteLength),
    })
    output.addVideoTrack(source, { frameRate: FRAME_RATE })
    try {
      await encoded(output.start())
      const count = Math.round(plan.duration * FRAME_RATE)
      for (let frame = 0; frame < count; frame++) {
        signal?.throwIfAborted()
        if (document.hidden) throw failure('窗口已隐藏，视频导出已停止，请保持窗口可见后重试')
        if (size > LARGEST_FILE) throw failure('导出视频超过 100 MB，请缩短动画时长')
        // the last frame shows the plan's very end, where its last camera stands
        player.setTimeAndCamera(frame === count - 1 ? plan.duration : frame / FRAME_RATE)
        stage.draw()
        await encoded(source.add(frame / FRAME_RATE, 1 / FRAME_RATE))
        onProgress?.(Math.floor((frame / count) * 100))
        await nextTurn()
      }
      await encoded(output.finalize())
    } finally {
      if (output.state !== 'finalized') await output.cancel()
    }
    signal?.throwIfAborted()
    const { buffer } = output.target
    if (!buffer?.byteLength) throw failure('未能生成视频内容')
    return new File([buffer], `${plan.name}.mp4`, { type: 'video/mp4' })
  }
  return withOffscreenStage(scene, look, film, signal)
}

const encoded = (step: Promise<void>) =>
  step.catch((cause: unknown) => Promise.reject(failure('MP4 编码失败，请重试', 500, { cause })))
