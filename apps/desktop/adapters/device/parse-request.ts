import { z } from 'zod'
import { failure } from '#contracts/errors'

/** What was asked, with its defaults. A refusal lists what is wrong, so that a model can do better. */
export function parseRequest<Value>(schema: z.ZodType<Value>, request: unknown): Value {
  const { data, error } = schema.safeParse(request)
  if (error) throw failure(z.prettifyError(error), 400, { issues: error.issues })
  return data
}
