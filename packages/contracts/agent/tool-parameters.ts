import { z } from 'zod'
import type { ToolParameters } from './tool-definition.ts'

const known = new WeakMap<z.ZodObject, ToolParameters>()

/** What a model is told of the arguments that a schema takes. */
export function toolParameters(schema: z.ZodObject) {
  const parameters =
    known.get(schema) ?? (z.toJSONSchema(schema, { target: 'draft-7', io: 'input' }) as ToolParameters)
  known.set(schema, parameters)
  return parameters
}
