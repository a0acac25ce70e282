/*
 * Takes a command from text or record to a result. The name selects a handler from the registry
 * and also tells whether the command counts as a document or a runtime one; the mode asked for and
 * the presence of a scene then decide whether it is skipped, refused or run. Handlers get the
 * caller's context itself, so what one command stores there is seen by the next. Errors thrown by
 * a handler become results with `ok: false`.
 */
import { isRecord, recordOf } from '#contracts/json'
import { isScene } from '#renderer/scene-engine/scope/context-binding'
import { trimmed } from '#renderer/scene-engine/basics/values'
import { parseCommandLine } from './command-line.ts'
import {
  commandExecuteMode,
  commandResult,
  RUNTIME_COMMAND_OPS,
  type CommandContext,
  type CommandMode,
  type CommandResult,
} from './command-result.ts'
import { createSceneCommandRegistry, type SceneCommandRegistry } from './registry.ts'

type ExecuteOptions = {
  registry?: SceneCommandRegistry
  /** "document" refuses what needs a live scene, "auto" skips it where there is none. */
  executeMode?: CommandMode | 'auto'
  skipRuntimeGuard?: boolean
}

/** These find their scene themselves. */
const UNGUARDED = ['scene.load', 'object.get']

let shared: SceneCommandRegistry | undefined

/** A host adds its own commands here. */
export const sharedCommandRegistry = () => (shared ??= createSceneCommandRegistry())

/** Runs a command, given as a record or as text. Only text that is no command makes it fail. */
export async function executeSceneCommand(
  context: CommandContext,
  command: unknown,
  { registry = sharedCommandRegistry(), executeMode = 'runtime', skipRuntimeGuard }: ExecuteOptions = {},
): Promise<CommandResult> {
  // Parsing stands outside the `try` below, so unreadable text rejects the promise. A record skips
  // the parser, and its missing or malformed `args` become an empty record later.
  const { op: written, args } = isRecord(command) ? command : parseCommandLine(command)
  const op = trimmed(written)
  const mode = commandExecuteMode(op)
  const refuse = (error: string) => commandResult(op, { mode, error })
  const handler = registry.getHandler(op)
  if (!handler) return refuse(`unknown command "${op}".`)
  const isLive = isScene(context.scene)
  // A name outside the document list counts as runtime, a host's own commands included. Under
  // "auto" without a scene, `host.greet` is therefore skipped too.
  const needsScene = mode === 'runtime' && op !== 'scene.load'
  if (executeMode === 'auto' && needsScene && !isLive)
    return commandResult(op, {
      ok: true,
      mode,
      data: { skipped: true, reason: 'no runtime context (auto mode)' },
      warnings: [`skipped ${op}: ctx.scene not available in auto executeMode`],
    })
  if (executeMode === 'document' && needsScene)
    return refuse(`${op} is runtime-only; executeMode is document.`)
  // This guard covers the built-in names only, so in runtime mode a host command runs without a
  // scene.
  if (!skipRuntimeGuard && !isLive && RUNTIME_COMMAND_OPS.includes(op) && !UNGUARDED.includes(op))
    return refuse(
      `${op} requires ctx.scene. Use document-mode commands (e.g. scene.validate) or scene.load first.`,
    )
  try {
    const value = await handler(context, recordOf(args))
    // A handler may return a finished result, even one with `ok: false`, which passes through
    // unchanged. Another record becomes `data`, and a value that is no record is dropped.
    if (isCommandResult(value)) return value
    return commandResult(op, { ok: true, mode, data: isRecord(value) ? value : undefined })
  } catch (error) {
    return refuse(error instanceof Error ? error.message : String(error))
  }
}

const isCommandResult = (value: unknown): value is CommandResult =>
  isRecord(value) && typeof value.ok === 'boolean' && trimmed(value.op) !== ''
