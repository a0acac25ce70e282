/*
 * Wraps a function and its zod schema as a tool that takes unknown arguments. `execute` parses
 * them first, so `run` receives the schema's output, with defaults filled in.
 */
import { z } from 'zod'
import type { DirectorToolName } from '#contracts/agent/director-tools'
import type { JsonRecord } from '#contracts/json'

export type DraftTool = {
  name: DirectorToolName
  schema: z.ZodObject
  execute(args: unknown, signal?: AbortSignal): Promise<JsonRecord>
}

export const noArguments = z.strictObject({})

export const draftTool = <Schema extends z.ZodObject>(
  name: DirectorToolName,
  schema: Schema,
  run: (args: z.output<Schema>, signal?: AbortSignal) => JsonRecord | Promise<JsonRecord>,
): DraftTool => ({
  name,
  schema,
  async execute(args, signal) {
    // A call that is already aborted rejects here, before `run` can change anything.
    signal?.throwIfAborted()
    return run(schema.parse(args), signal)
  },
})

export const jsonSchemaOf = (schema: z.ZodType): JsonRecord => z.toJSONSchema(schema, { io: 'input' })
