/*
 * Keeps a map from op names to handlers, with an optional spec beside each. The factory fills it
 * from the given handlers, pairing each with the spec of the same op, and later calls to register
 * go through the same checks. Lookups trim the op just as registering does, so stray blanks don't
 * matter. Handlers are only stored and handed out here; running one is up to the caller.
 */
import type { JsonRecord } from '#contracts/json'
import { trimmed } from '#renderer/scene-engine/basics/values'
import type { CommandContext, CommandMode, SceneCommand } from './command-result.ts'
import { SCENE_COMMAND_HANDLERS } from './handlers.ts'
import { SCENE_COMMAND_SPECS } from './specs.ts'

/** Gives a command result, or any other value, which then becomes the data of a successful one. */
export type CommandHandler = (context: CommandContext, args: JsonRecord) => unknown

/** What an agent is told of a command. */
export type SceneCommandSpec = {
  op: string
  mode: CommandMode
  summary: string
  args: Record<string, string>
  example: SceneCommand
  microDslExample?: string
}
type Entry = { handler: CommandHandler; spec: SceneCommandSpec | null }
export type SceneCommandRegistry = ReturnType<typeof createSceneCommandRegistry>

export function createSceneCommandRegistry(
  handlers: Record<string, CommandHandler> = SCENE_COMMAND_HANDLERS,
  specs: SceneCommandSpec[] = SCENE_COMMAND_SPECS,
) {
  const entries = new Map<string, Entry>()
  // The dot keeps groups apart: "object" takes in "object.add" but not "objects.add". A blank or
  // absent prefix lets everything through.
  const inGroup = (prefix?: string) => (op: string) =>
    !trimmed(prefix) || op.startsWith(`${trimmed(prefix)}.`)

  function register(op: string, handler: CommandHandler, spec: SceneCommandSpec | null = null) {
    if (!trimmed(op)) throw new Error('register requires non-empty op.')
    if (typeof handler !== 'function')
      throw new Error(`register("${trimmed(op)}") requires a handler function.`)
    // Registering an op again replaces the whole entry, so leaving out the spec drops the earlier
    // one too.
    entries.set(trimmed(op), { handler, spec })
  }
  for (const [op, handler] of Object.entries(handlers))
    register(
      op,
      handler,
      specs.find(spec => spec.op === op),
    )

  return {
    register,
    getHandler: (op: unknown) => entries.get(trimmed(op))?.handler ?? null,
    has: (op: unknown) => entries.has(trimmed(op)),
    listOps: (prefix?: string) => [...entries.keys()].filter(inGroup(prefix)).sort(),
    // An op without a spec is left out here, though listOps still names it.
    listSpecs: (prefix?: string) =>
      [...entries.values()]
        .flatMap(({ spec }) => spec ?? [])
        .filter(({ op }) => inGroup(prefix)(op))
        .sort((a, b) => a.op.localeCompare(b.op)),
  }
}
