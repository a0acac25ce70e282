import { finite, recordOf } from '#renderer/scene-engine/basics/values'
import type { NormalizedScene } from '#renderer/scene-engine/document/scene-document'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { Scope } from '#renderer/scene-engine/scope/runtime-context'

declare module '#renderer/scene-engine/scope/runtime-context' {
  interface AddedSlots {
    infoPanelDeploy: ReturnType<typeof createInfoPanelDeployState>
  }
}

const DEFAULT_WIDTH = 4

/** Turning HTML into a picture is heavy, so only a few are made at a time, in the order in which they came. */
export function createInfoPanelDeployState() {
  const state = {
    maxInflightAsync: DEFAULT_WIDTH,
    inflight: 0,
    waitQueue: [] as (() => void)[],
    async passGate<T>(capture: () => Promise<T>) {
      if (state.inflight >= state.maxInflightAsync)
        await new Promise<void>(enter => state.waitQueue.push(enter))
      else state.inflight++
      try {
        return await capture()
      } finally {
        // the place goes straight to the next in the queue
        const next = state.waitQueue.shift()
        if (next) next()
        else state.inflight--
      }
    },
    reset: () => void (state.maxInflightAsync = DEFAULT_WIDTH),
    dispose: () => state.reset(),
  }
  return state
}

export function configureInfoPanelConcurrency(
  { sceneConfig }: Pick<NormalizedScene, 'sceneConfig'>,
  scope: Scope,
) {
  const { maxInFlightAsync } = recordOf(sceneConfig.infoPanel)
  const width = maxInFlightAsync === undefined ? undefined : finite(Number(maxInFlightAsync))
  completeContext(scope).infoPanelDeploy.maxInflightAsync =
    width === undefined ? DEFAULT_WIDTH : Math.max(1, Math.floor(width))
}
