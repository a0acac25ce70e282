/*
 * Makes the function that runs one binding. A handler in the payload comes first and ends the
 * matter; otherwise the script text runs, as a page script or as a DSL script depending on the
 * scene's settings and the event's entry. A binding without either is logged, and so is a page
 * script where those are not enabled.
 */
import type { JsonRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { recordOf } from '#renderer/scene-engine/basics/values'
import type { MutationOptions } from '#renderer/scene-engine/complete/editing/patch-object'
import { runDslScript, runPageScript } from '#renderer/scene-engine/complete/scripts/run-script'
import { eventScriptMode } from '#renderer/scene-engine/complete/scripts/script-settings'
import type { TimerScheduler } from '#renderer/scene-engine/complete/scripts/timers'
import { getBindingScriptText } from './event-bindings.ts'
import type { EventContext, EventHandler } from './event-context.ts'

export type ExecutorOptions = {
  sceneConfig?: JsonRecord
  timerScheduler?: TimerScheduler
  mutationOptions?: MutationOptions
  /** Lets documents run code of the page. Only for a host that trusts every document it shows. */
  enablePageScripts?: boolean
}

/** Runs the handler or the script of one binding. */
export function createCoreBindingExecutor(options: ExecutorOptions = {}): EventHandler {
  return function execute(context: EventContext) {
    const { binding, sceneRuntime } = context
    if (!binding) return undefined
    const { handler, eventConfig } = binding.payload ?? {}
    // A handler gets the context as it came, without the fallbacks filled in below for scripts.
    if (typeof handler === 'function') return handler(context)
    const { halvixId, eventName, id: bindingId } = binding
    const text = getBindingScriptText(binding)
    if (text === null)
      return sceneLogger.warn('[eventMechanism] core binding has no script or handler', {
        halvixId,
        eventName,
        bindingId,
      })
    // The options given at creation win over the runtime's config, and that over the context's.
    // The script later receives the same config that its mode is read from.
    const sceneConfig = recordOf(
      options.sceneConfig ?? recordOf(sceneRuntime).sceneConfig ?? context.sceneConfig,
    )
    const isPageScript = eventScriptMode(sceneConfig, eventConfig) === 'javascript'
    // Needs a literal true. Otherwise the script doesn't run, and it isn't tried as DSL either.
    if (isPageScript && options.enablePageScripts !== true)
      return sceneLogger.warn('[eventMechanism] page scripts are switched off', {
        halvixId,
        eventName,
        bindingId,
      })
    const { timerScheduler, mutationOptions } = options
    // Null counts as not given, so a context with `camera: null` gets the runtime's camera if
    // there is one.
    const scriptContext = {
      ...context,
      scene: context.scene ?? sceneRuntime?.scene ?? null,
      camera: context.camera ?? sceneRuntime?.camera ?? null,
      renderer: context.renderer ?? sceneRuntime?.renderer ?? null,
      controls: context.controls ?? sceneRuntime?.controls ?? null,
      sceneConfig,
    }
    const run = isPageScript ? runPageScript : runDslScript
    return run(text, scriptContext, { sceneConfig, timerScheduler, mutationOptions })
  }
}
