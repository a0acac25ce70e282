// What turns the render loop's and the scheduler's calls into events of the bus.
import { cancelFrame, requestFrame } from '#renderer/scene-engine/basics/platform'
import type { DeployProgress } from '#renderer/scene-engine/deploy/deploy-jobs'
import type { FrameHooks } from '#renderer/scene-engine/runtime/render-loop'
import type { SceneRuntime } from '#renderer/scene-engine/runtime/scene-runtime'
import type { LifecycleBus } from './lifecycle-bus.ts'
import {
  buildFrameEventPayload,
  FRAME_EVENTS,
  LOAD_EVENTS,
  type DeployReport,
  type LoadEvent,
} from './lifecycle-events.ts'

/** Each hook counts its own `deltaSeconds`. */
export function createFrameHookBridge(bus: LifecycleBus, runtime: () => SceneRuntime): FrameHooks {
  const hookFor = (eventName: string) => {
    let previous: number | undefined
    return (now: number) => {
      if (!bus.has(eventName)) return
      const deltaSeconds = (now - (previous ?? now)) / 1000
      previous = now
      bus.emitSync(eventName, buildFrameEventPayload(eventName, { now, deltaSeconds, runtime: runtime() }))
    }
  }
  return Object.fromEntries(
    Object.entries(FRAME_EVENTS).map(([hook, eventName]) => [hook, hookFor(eventName)]),
  )
}

/** Emits at most one report in each interval; the latest waits for the next frame, or for `flush`. */
export function createDeployProgressEmitter(
  bus: LifecycleBus,
  event: LoadEvent,
  { minIntervalMs = 16 } = {},
) {
  let lastEmission = -Infinity
  let pending: DeployReport | undefined
  let frame: number | undefined

  function cancel() {
    if (frame !== undefined) cancelFrame(frame)
    frame = pending = undefined
  }
  function flush() {
    if (!pending) return
    event.deploy = pending
    lastEmission = performance.now()
    cancel()
    bus.emitLoadSync(LOAD_EVENTS.onDeployProgress, event)
  }
  function report({ done, total, id, phase }: DeployProgress) {
    pending = { done, total, id, jobPhase: phase }
    if (performance.now() - lastEmission >= minIntervalMs) flush()
    else frame ??= requestFrame(flush)
  }
  return { report, flush, cancel }
}
