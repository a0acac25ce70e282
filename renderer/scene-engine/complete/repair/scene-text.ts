// Models write JSON that is almost right: fenced, commented, with -Math.PI/2 for a number and a comma too many.
import { evaluateArithmetic } from './numeric-expression.ts'

/**
 * The closing quote is optional, so an unclosed string takes the rest of the text and nothing in
 * it is changed. It must stay free of capturing groups, because replaceOutsideStrings passes on
 * the groups of the pattern placed after it.
 */
const STRING = /"[^"\\]*(?:\\[^][^"\\]*)*"?/
const OPENING_FENCE = /^```[ \t]*(?:(?:json|halvix|javascript|js|commands?)[ \t]*)?(?:\r\n?|\n|$)/i
const CLOSING_FENCE = /(?:^|[\r\n])[ \t]*```$/
const COMMENT = /\/\/[^\r\n]*|\/\*[^]*?(?:\*\/|$)/
const MATH_CONSTANT = /Math\.(SQRT1_2|LOG10E|LOG2E|SQRT2|LN10|LN2|PI|E)/
/**
 * A run starts only after a colon, an opening bracket or a comma, where JSON expects a value.
 */
const ARITHMETIC = /([:[,]\s*)([-+(.\d][-+*/().\deE\s]*)/
const TRAILING_COMMA = /,\s*(?=[}\]])/
const MAX_FOLDING_PASSES = 48
const CONTEXT_LENGTH = 48

/** Fails with a diagnosis that the model can act on. */
export function parseSceneJsonText(text: unknown): unknown {
  const sanitized = sanitizeSceneJsonText(text)
  try {
    return JSON.parse(sanitized)
  } catch (error) {
    throw new Error(describeSanitizeFailure(sanitized, error), { cause: error })
  }
}

/** Never fails: what it can't repair is left to the parser. */
export function sanitizeSceneJsonText(written: unknown) {
  let text = String(written ?? '').trim()
  // The order of the steps matters. Constants become digits before folding, so that -Math.PI/2 is
  // plain arithmetic by then, and trailing commas go last, since removing a comment can leave a
  // comma right before its bracket.
  text = text.replace(OPENING_FENCE, '').replace(CLOSING_FENCE, '').trim()
  text = replaceOutsideStrings(text, COMMENT, () => '')
  text = replaceOutsideStrings(text, MATH_CONSTANT, name => String(Reflect.get(Math, name)))
  // Ends at the first pass that changes nothing: -0.50 becomes -0.5 in the first and stays so in
  // the second.
  for (let pass = 0, before; pass < MAX_FOLDING_PASSES && text !== before; pass++) {
    before = text
    text = replaceOutsideStrings(text, ARITHMETIC, (separator, run) => separator + fold(run))
  }
  return replaceOutsideStrings(text, TRAILING_COMMA, () => '')
}

function describeSanitizeFailure(text: string, failure: unknown) {
  const message = failure instanceof Error ? failure.message : String(failure)
  // Not every parser message names a position. Without one, the context is left out and hintFor
  // takes the end of the text as the place of failure.
  const position = /at position (\d+)/.exec(message)?.[1]
  const offset = position === undefined ? undefined : Number(position)
  const parts = [`Invalid scene JSON after sanitization: ${message}`]
  if (offset !== undefined)
    parts.push(`Context: ...${text.slice(Math.max(0, offset - CONTEXT_LENGTH), offset + CONTEXT_LENGTH)}...`)
  return [...parts, hintFor(text, offset)].join(' ')
}

function hintFor(text: string, offset = text.length) {
  // Brackets inside strings must not count as structure.
  const structure = text.replace(new RegExp(STRING, 'g'), '')
  const unclosed = (open: string, close: string) =>
    structure.split(open).length - structure.split(close).length
  const brackets = unclosed('[', ']')
  const braces = unclosed('{', '}')
  // Unclosed brackets mean truncation only if parsing failed within the last two characters; an
  // earlier failure has another cause.
  if ((brackets > 0 || braces > 0) && offset >= text.length - 2)
    return `JSON appears truncated (missing ${brackets} ']' and ${braces} '}'). Use command mode, a stronger model, or higher max output tokens.`
  if (/\bMath\./.test(text)) return 'Unresolved Math.* identifiers may remain in the text.'
  if (/[\d.)]\s*[-+*/]\s*[\d.(]/.test(text))
    return 'An arithmetic expression may not have been folded to a number.'
  return 'This is often invalid JSON structure. Prefer numeric literals (e.g. 1.5708) in LLM output.'
}

function replaceOutsideStrings(
  text: string,
  pattern: RegExp,
  replace: (first: string, second: string) => string,
) {
  // Strings are tried first at each place, so a whole string is consumed and put back before the
  // pattern could match inside it.
  return text.replace(new RegExp(`${STRING.source}|${pattern.source}`, 'g'), (match, first, second) =>
    match.startsWith('"') ? match : replace(first, second),
  )
}

function fold(run: string) {
  let end = 0
  for (let depth = 0; end < run.length; end++) {
    if (run[end] === '(') depth++
    // Stops at a parenthesis that the run never opened: of "1+2)" only "1+2" is calculated, which
    // gives "3)".
    if (run[end] === ')' && --depth < 0) break
  }
  const candidate = run.slice(0, end).trimEnd()
  // A number without sign or operator stays as it was written, and so does a run that can't be
  // evaluated.
  const value = /[-+*/()]/.test(candidate) ? evaluateArithmetic(candidate) : undefined
  return value === undefined ? run : value + run.slice(candidate.length)
}
