import type { z } from 'zod'

/** Arguments that a function of the canvas can't take, worded so that an agent can mend its call. */
export class ToolArgumentError extends Error {
  override name = 'ToolArgumentError'
  issues: { path: string; code: string; message: string }[]

  constructor(tool: string, issues: readonly z.core.$ZodIssue[]) {
    const listed = issues
      .slice(0, 12)
      .map(({ path, code, message }) => ({ path: path.join('.'), code, message }))
    const lines = listed.map(({ path, message }) => `- ${path || '(arguments)'}: ${message}`)
    super([`Invalid arguments for ${tool}:`, ...lines].join('\n'))
    this.issues = listed
  }
}

export async function parseToolArguments<Schema extends z.ZodType>(
  tool: string,
  schema: Schema,
  args: unknown,
): Promise<z.output<Schema>> {
  const parsed = await schema.safeParseAsync(args)
  if (parsed.success) return parsed.data
  throw new ToolArgumentError(tool, parsed.error.issues)
}
