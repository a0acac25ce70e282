/*
 * Runs one command line for a script: parse it, check its op, build a command context from the
 * event, execute it. An op must be on the scene's allowed list and outside a fixed forbidden set.
 * A line that is refused gives `{ ok: false, op, error }`, so callers can look at `ok` whatever
 * stage it reached.
 */
import type { JsonRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { trimmed } from '#renderer/scene-engine/basics/values'
import { parseCommandLine } from '#renderer/scene-engine/complete/commands/command-line'
import { createCommandContext } from '#renderer/scene-engine/complete/commands/command-result'
import { executeSceneCommand } from '#renderer/scene-engine/complete/commands/execute'
import type { EventContext } from '#renderer/scene-engine/complete/events/event-context'
import { eventScriptAllowedCommands } from './script-settings.ts'

/** No scene can allow these to its scripts. */
const EVENT_SCRIPT_FORBIDDEN_OPS = new Set(
  'scene.validate scene.applyPatch scene.load scene.export scene.list material.patch camera.fit'.split(' '),
)

/**
 * The forbidden set wins: a scene that lists `scene.load` still gets it refused.
 */
const isEventScriptCommandAllowed = (op: unknown, sceneConfig: unknown) =>
  !EVENT_SCRIPT_FORBIDDEN_OPS.has(trimmed(op)) &&
  eventScriptAllowedCommands(sceneConfig).includes(trimmed(op))

/** Never fails: a command that does is logged, and the script goes on. */
export async function runEventScriptCommand(
  text: string,
  dispatchCtx: EventContext,
  options: { sceneConfig?: JsonRecord; commandOptions?: JsonRecord } = {},
) {
  const refuse = (message: string, op: string, error: string) => {
    sceneLogger.warn(`[eventMechanism] run command ${message}`, { text, op, error })
    return { ok: false, op, error }
  }
  let command
  try {
    command = parseCommandLine(text)
  } catch (error) {
    // The op is empty because nothing was parsed to take it from.
    return refuse('parse failed', '', (error as Error).message)
  }
  const { sceneRuntime } = dispatchCtx
  // Settings given by the caller go before those of the event.
  const sceneConfig = options.sceneConfig ?? dispatchCtx.sceneConfig
  if (!isEventScriptCommandAllowed(command.op, sceneConfig))
    return refuse('blocked by whitelist', command.op, `command not allowed: ${command.op}`)
  const context = createCommandContext({
    scene: dispatchCtx.scene ?? sceneRuntime?.scene,
    camera: dispatchCtx.camera ?? sceneRuntime?.camera,
    renderer: dispatchCtx.renderer ?? sceneRuntime?.renderer,
    controls: dispatchCtx.controls ?? sceneRuntime?.controls,
    options: options.commandOptions,
  })
  const result = await executeSceneCommand(context, command)
  // Called only for its log entry; the script receives the command's own result.
  if (!result.ok) refuse('failed', command.op, result.error ?? '')
  return result
}
