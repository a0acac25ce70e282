import type { z } from 'zod'
import { isRecord, type JsonRecord } from '#contracts/json'

type Issue = z.core.$ZodIssue

export type ToolArgumentOptions = {
  /** Keeps empty values that the schema takes as they are: an empty text may be meant. */
  onlyRejected?: boolean
  /** False doesn't warn of what was left out. */
  log?: boolean
}

const MOST_ISSUES = 12

/** Arguments that a function of the canvas can't take, worded so that an agent can mend its call. */
class ToolArgumentError extends Error {
  override name = 'ToolArgumentError'
  issues: { path: string; code: string; message: string }[]

  constructor(tool: string, issues: readonly Issue[], args: unknown, fields: readonly string[]) {
    const told = issues.slice(0, MOST_ISSUES)
    const listed = told.map(({ path, code, message }) => ({ path: path.join('.'), code: code!, message }))
    const more = issues.length - told.length
    const lines = [
      `Invalid arguments for ${tool}:`,
      ...told.map(issue => `- ${issue.path.join('.') || '(arguments)'}: ${wordIssue(issue, args, fields)}`),
      ...(more > 0 ? [`- …and ${more} more`] : []),
      `issues: ${shorten(JSON.stringify(listed), 1500)}`,
    ]
    super(lines.join('\n'))
    this.issues = listed
  }
}

/** Checks what an agent sent. It often fills fields that it means to leave out with nothing: these are left out. */
export async function parseToolArguments<Schema extends z.ZodObject>(
  tool: string,
  schema: Schema,
  args: unknown,
  options: ToolArgumentOptions = {},
): Promise<z.output<Schema>> {
  const given = isRecord(args) ? withoutEmpty(tool, schema, args, options) : args
  const parsed = await schema.safeParseAsync(given)
  if (parsed.success) return parsed.data
  throw new ToolArgumentError(tool, parsed.error.issues, given, Object.keys(schema.shape))
}

function withoutEmpty(
  tool: string,
  { shape }: z.ZodObject,
  args: JsonRecord,
  { onlyRejected, log = true }: ToolArgumentOptions,
) {
  const isEmpty = (value: unknown) =>
    typeof value === 'string' ? !value.trim() : Array.isArray(value) && !value.length
  const fields = Object.keys(args).filter(field => {
    const schema = Object.hasOwn(shape, field) ? shape[field]! : undefined
    if (!schema || !isEmpty(args[field]) || !accepts(schema, undefined)) return false
    return !onlyRejected || !accepts(schema, args[field])
  })
  if (!fields.length) return args
  if (log) console.warn('[canvas] empty optional arguments treated as omitted', { tool, fields })
  return Object.fromEntries(Object.entries(args).filter(([field]) => !fields.includes(field)))
}

function accepts(schema: z.core.$ZodType, value: unknown) {
  try {
    return (schema as z.ZodType).safeParse(value).success
  } catch {
    return false // it can only be checked while waiting
  }
}

function wordIssue(issue: Issue, args: unknown, fields: readonly string[]) {
  const value = valueAt(args, issue.path)
  const received = value === undefined ? '' : ` (received ${show(value)})`
  switch (issue.code) {
    case 'unrecognized_keys': {
      const unknown = `unknown field ${issue.keys.map(key => `"${key}"`).join(', ')}.`
      // the fields are those of the arguments themselves, not of what they hold
      if (issue.path.length) return unknown
      return `${unknown} ${fields.length ? `Allowed fields: ${fields.join(', ')}.` : 'It takes no fields.'}`
    }
    case 'invalid_type':
      return received ? issue.message + received : `required, expected ${issue.expected}`
    case 'invalid_value':
      return `must be one of ${issue.values.map(show).join(', ')}${received}`
    case 'invalid_union': {
      const forms = issue.errors.slice(0, 4).flatMap(([first]) => first ?? [])
      const reasons = forms.map(({ path, message }) => `${path.join('.') || 'value'}: ${message}`)
      return `matches none of the allowed forms${reasons.length ? ` (${reasons.join(' | ')})` : ''}${received}`
    }
    default:
      return issue.message + received
  }
}

const valueAt = (args: unknown, path: readonly PropertyKey[]) =>
  path.reduce<unknown>(
    (value, key) =>
      typeof value === 'object' && value && Object.hasOwn(value, key) ? value[key as never] : undefined,
    args,
  )

const show = (value: unknown) => {
  try {
    return shorten(JSON.stringify(value) ?? String(value), 80)
  } catch {
    return shorten(String(value), 80)
  }
}

const shorten = (text: string, most: number) => (text.length > most ? `${text.slice(0, most)}…` : text)
