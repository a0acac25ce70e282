// The two ways to run the script of a binding.
import type { EventContext } from '#renderer/scene-engine/complete/events/event-context'
import type { MutationOptions } from '#renderer/scene-engine/complete/editing/patch-object'
import { runEventScript, type ScriptOptions } from './interpreter.ts'
import { createObjectHandle, resolveScriptRefHandle } from './object-handle.ts'
import { runEventScriptCommand } from './script-commands.ts'
import { parseEventScriptText } from './script-text.ts'
import { createTimerScheduler } from './timers.ts'

type RunOptions = Pick<ScriptOptions, 'sceneConfig' | 'timerScheduler'> & {
  mutationOptions?: MutationOptions
}
type PageScript = { run(...values: unknown[]): Promise<unknown> }

/**
 * The native event wins over the payload; a payload of 0 or false is kept, as only null and
 * undefined fall through.
 */
const payloadOf = (context: EventContext) => context.nativeEvent ?? context.payload ?? null

/** In the engine's own language, which reaches nothing but the scene. */
export function runDslScript(text: string, context: EventContext, options: RunOptions = {}) {
  // The interpreter gets the mutation options with the script's environment, and the remaining
  // options separately.
  const { mutationOptions, ...scriptOptions } = options
  const self = createObjectHandle(context.object, { mutationOptions, runtimeScope: context })
  const { eventName } = context
  return runEventScript(
    parseEventScriptText(text),
    { self, eventName, payload: payloadOf(context), mutationOptions, dispatchCtx: context },
    scriptOptions,
  )
}

/** As a module of the page, which can do all that the page can: only for a host that trusts its documents. */
export async function runPageScript(text: string, context: EventContext, options: RunOptions = {}) {
  const { mutationOptions, sceneConfig } = options
  // A scheduler passed in belongs to the caller; one made here belongs to this run and is cleared
  // at its end.
  const timers = options.timerScheduler ?? createTimerScheduler()
  const values = {
    self: createObjectHandle(context.object, { mutationOptions, runtimeScope: context }),
    event: context.eventName ?? null,
    payload: payloadOf(context),
    scene: context.scene ?? context.sceneRuntime?.scene ?? null,
    halvixId: context.halvixId ?? null,
    ref: (token: unknown) => resolveScriptRefHandle(token, { mutationOptions, runtimeScope: context }),
    wait: timers.wait,
    runCommand: (command: string) => runEventScriptCommand(command, context, { sceneConfig }),
  }
  // As the body of an async function the text may use `await` and `return`. The line break before
  // the closing brace keeps a `//` comment on the last line from swallowing it.
  const source = `export async function run(self, event, payload, ctx, ref, wait, runCommand) {\n${text}\n}`
  // Each run gets a new address, so the same text is loaded again as a new module.
  const address = URL.createObjectURL(new Blob([source], { type: 'text/javascript' }))
  try {
    const script: PageScript = await import(/* @vite-ignore */ address)
    const { self, event, payload, ref, wait, runCommand } = values
    // Arguments go by position and must keep the order of the parameters in `source`; the whole
    // `values` record arrives as `ctx`.
    await script.run(self, event, payload, values, ref, wait, runCommand)
  } finally {
    // Runs as well when the text does not parse or the script throws.
    URL.revokeObjectURL(address)
    if (!options.timerScheduler) timers.clearAll()
  }
}
