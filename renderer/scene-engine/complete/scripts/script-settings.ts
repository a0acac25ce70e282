/*
 * Reads the `eventScript` settings of a scene and puts a default in place of what is absent or
 * unusable.
 */
import { finite, isFilledList, kindKey, recordOf, trimmed } from '#renderer/scene-engine/basics/values'

/** "dsl" is the engine's own small language; "javascript" runs only where a host has allowed it. */
export type ScriptMode = 'dsl' | 'javascript'

const DEFAULT_MAX_STEPS = 1000
const DEFAULT_COMMANDS = ['object.patch', 'object.get', 'object.reconcile', 'object.add', 'object.remove']

const settingsOf = (sceneConfig: unknown) => recordOf(recordOf(sceneConfig).eventScript)

export function eventScriptMode(sceneConfig: unknown, eventConfig?: unknown): ScriptMode {
  // The event's own mode is tried before the scene's. An unknown word is passed over, so the
  // scene's mode can still count.
  const modes = [recordOf(eventConfig).mode, settingsOf(sceneConfig).mode].map(kindKey)
  return modes.find(mode => mode === 'dsl' || mode === 'javascript') ?? 'dsl'
}

export function eventScriptMaxSteps(sceneConfig: unknown) {
  const steps = finite(settingsOf(sceneConfig).maxSteps)
  return steps !== undefined && steps > 0 ? Math.floor(steps) : DEFAULT_MAX_STEPS
}

export function eventScriptAllowedCommands(sceneConfig: unknown) {
  const { allowedCommands } = settingsOf(sceneConfig)
  // A scene's own list replaces the defaults instead of adding to them.
  return isFilledList(allowedCommands) ? allowedCommands.map(trimmed).filter(Boolean) : DEFAULT_COMMANDS
}
