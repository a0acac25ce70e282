/*
 * Turns one command, given as a record, as JSON or as a short line of `key=value` pairs, into the
 * record the executor runs. Text is trimmed and reduced to one line, whose first word decides the
 * syntax: a dotted name means pairs, anything else is read as JSON. The pairs are read from left
 * to right by passing an offset along, each value reporting where it ended. Whatever can't be read
 * is thrown as an error.
 */
import { isRecord, type JsonRecord } from '#contracts/json'
import { isPrototypeKey } from '#renderer/scene-engine/basics/values'
import { parseSceneJsonText } from '#renderer/scene-engine/complete/repair/scene-text'
import { COMMAND_ENVELOPE_VERSION, readCommand, type SceneCommand } from './command-result.ts'

const OP_WITH_DOTS = /^[a-z][a-z\d]*(\.[a-z][a-z\d]*)+(?=\s|$)/i
/**
 * There is no check of what follows the word, unlike for numbers: `flag=trueish` reads `true`, and
 * the rest, "ish", is then refused as a key without "=".
 */
const WORD = /true|false|null/y
/**
 * A number must end at a space or at the end of the text, so `12px` is not cut to 12 but falls
 * through to plain text.
 */
const NUMBER = /-?\d+(\.\d+)?(e[+-]?\d+)?(?=\s|$)/iy
const BARE = /\S+/y
const QUOTED = /"(?:\\[^]|[^"\\])*"/y

/** A command as text: `object.patch id=lamp partial={"visible":false}`, or the same as JSON. */
export function parseCommandLine(input: unknown): SceneCommand {
  if (isRecord(input) && typeof input.op === 'string') return readCommand(input)
  const text = String(input ?? '').trim()
  if (!text) throw new Error('command input is empty.')
  // Comment lines are dropped only from text with a line break. A lone line starting with "#"
  // reaches `parseLine`, which refuses it.
  const lines = /[\r\n]/.test(text) ? linesOf(text) : [text]
  if (lines.length !== 1)
    throw new Error('parseCommandLine expects a single command; use parseCommandScript for multiple lines.')
  return parseLine(lines[0]!)
}

const isMicroDslLine = (line: string) => OP_WITH_DOTS.test(line.trim())

function parseMicroDslLine(line: string): SceneCommand {
  const text = line.trim()
  if (!text) throw new Error('empty micro DSL line.')
  const [op = ''] = text.split(' ', 1)
  if (!op.includes('.')) throw new Error(`micro DSL requires dotted op (e.g. object.add), got "${op}".`)
  return { v: COMMAND_ENVELOPE_VERSION, op, args: parseMicroDslArgs(text.slice(op.length).trim()) }
}

function parseMicroDslArgs(text: string) {
  const args: JsonRecord = {}
  let offset = skipSpaces(text, 0)
  while (offset < text.length) {
    const [key = ''] = text.slice(offset).split(/[= ]/, 1)
    if (!key || isPrototypeKey(key)) throw new Error('invalid micro DSL argument key.')
    offset = skipSpaces(text, offset + key.length)
    if (text[offset] !== '=') throw new Error(`micro DSL argument "${key}" requires '=' value.`)
    const { value, end } = parseMicroDslValue(text, offset + 1)
    args[key] = value
    offset = skipSpaces(text, end)
  }
  return args
}

function parseMicroDslValue(text: string, offset: number): { value: unknown; end: number } {
  const start = skipSpaces(text, offset)
  if (start >= text.length) throw new Error('missing argument value in micro DSL.')
  // The patterns are sticky and shared by the module, so each use must first set where to look;
  // otherwise they would go on from the previous match.
  const match = (pattern: RegExp) => {
    pattern.lastIndex = start
    return pattern.exec(text)?.[0]
  }
  const ending = (value: unknown, written: string) => ({ value, end: start + written.length })
  if (text[start] === '{' || text[start] === '[') {
    const json = text.slice(start, endOfJson(text, start))
    return ending(parseSceneJsonText(json), json)
  }
  if (text[start] === '"') {
    const quoted = match(QUOTED)
    if (!quoted) throw new Error('unterminated string in micro DSL.')
    return ending(JSON.parse(quoted), quoted)
  }
  // The order decides the type: `true` becomes a boolean, `0.5` a number and `red` a string.
  // Quotes, handled above, keep `"0.5"` a string.
  const word = match(WORD)
  if (word) return ending(JSON.parse(word), word)
  const number = match(NUMBER)
  if (number) return ending(Number(number), number)
  const bare = match(BARE) ?? ''
  return ending(bare, bare)
}

function parseLine(line: string) {
  if (line.startsWith('#')) throw new Error('empty command line.')
  if (isMicroDslLine(line)) return parseMicroDslLine(line)
  let command: unknown
  try {
    command = parseSceneJsonText(line)
  } catch (error) {
    throw new Error(
      `invalid command line (expected JSON object or micro DSL like "object.add descriptor={...}"): ${(error as Error).message}`,
      { cause: error },
    )
  }
  return readCommand(command)
}

const linesOf = (text: string) =>
  text
    .split(/\r\n?|\n/)
    .map(line => line.trim())
    .filter(line => line && !line.startsWith('#'))

function skipSpaces(text: string, offset: number) {
  while (text[offset] === ' ') offset++
  return offset
}

/**
 * Returns the offset just past the closing bracket. In `{"a":{"b":1}}` the depth goes 1, 2, 1, 0.
 * Quoted strings are matched whole, so a bracket inside one isn't counted, and an unclosed string
 * swallows the rest and ends in the error.
 */
function endOfJson(text: string, start: number) {
  const [open, close] = text[start] === '{' ? '{}' : '[]'
  const signs = /"(?:\\[^]|[^"\\])*"?|[^]/g
  signs.lastIndex = start
  for (let depth = 0, match; (match = signs.exec(text));) {
    if (match[0] === open) depth++
    if (match[0] === close && --depth === 0) return signs.lastIndex
  }
  throw new Error('unbalanced JSON value in micro DSL.')
}
