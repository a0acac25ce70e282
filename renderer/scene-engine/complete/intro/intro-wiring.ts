/*
 * Ties the intro to a scene's lifecycle: the ready event plays the slides, and the event before
 * disposal aborts them through a shared signal.
 */
import type { LifecycleBus } from '#renderer/scene-engine/load/lifecycle-bus'
import { LOAD_EVENTS, TEARDOWN_EVENTS } from '#renderer/scene-engine/load/lifecycle-events'
import type { LoadOptions } from '#renderer/scene-engine/load/load-options'
import { showSceneIntro } from './intro-overlay.ts'

/** Before anyone hears that the scene is ready. */
export function wireIntro(bus: LifecycleBus, options: LoadOptions) {
  const gone = new AbortController()
  bus.on(LOAD_EVENTS.onSceneReady, {
    name: 'intro',
    priority: -1,
    // Returns the intro's promise to the bus, or a falsy value without a normalized scene.
    handler: ({ normalized }) => normalized && showSceneIntro(normalized, options, gone.signal),
  })
  bus.on(TEARDOWN_EVENTS.beforeDispose, { name: 'intro', handler: () => gone.abort() })
}
