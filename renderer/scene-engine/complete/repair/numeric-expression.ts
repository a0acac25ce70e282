/*
 * Works out arithmetic written as text. The text is cut into tokens, which a recursive descent
 * then reads once from left to right: sums call products, products call powers, and so on down to
 * single numbers, names and brackets, all moving one shared position. One entry knows constants,
 * functions and variables and throws on any error; the other refuses names and gives undefined
 * instead.
 */
import { numeric, ownField } from '#renderer/scene-engine/basics/values'

type Token = { kind: 'number' | 'name' | 'sign'; text: string }
type Variables = Record<string, unknown>

export const NUMERIC_CONSTANTS = new Map([
  ['PI', Math.PI],
  ['E', Math.E],
  ['TAU', 2 * Math.PI],
])

const { abs, acos, asin, atan, atan2, ceil, cos, floor, max, min, pow, round, sign, sin, sqrt, tan } = Math
export const NUMERIC_FUNCTIONS = new Map<string, (...values: number[]) => number>(
  Object.entries({
    abs,
    acos,
    asin,
    atan,
    atan2,
    ceil,
    cos,
    floor,
    max,
    min,
    pow,
    round,
    sign,
    sin,
    sqrt,
    tan,
  }),
)

/**
 * The order matters: "**" is tried before "*", or a power would be read as two signs. The final \S
 * catches any other character outside the groups, which makes tokenize throw; spaces match nothing
 * and are skipped.
 */
const TOKEN = /((?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?)|([a-z_]\w*)|(\*\*|[-+*/%^(),])|\S/gi

/** A calculator that runs no code. A sign binds tighter than a power: -2^2 is 4. */
export function evaluateNumericExpression(expression: unknown, variables: Variables = {}) {
  if (typeof expression === 'number') return mustBeFinite(expression, 'Numeric value must be finite')
  return calculate(tokenize(String(expression ?? '')), variables)
}

/** The value of plain arithmetic as JavaScript would read it; nothing where that would be an error. */
export function evaluateArithmetic(text: string) {
  if (/^[+-]?(\d+(\.\d+)?|\.\d+)(e[+-]?\d+)?$/i.test(text)) return numeric(text)
  try {
    const tokens = tokenize(text)
    // "1--1" is refused because JavaScript sees a decrement there, while "1 - -1" passes. Numbers
    // with a leading zero, such as 010, are refused too.
    const refused =
      /\+\+|--/.test(text) || tokens.some(token => token.kind === 'name' || /^0\d/.test(token.text))
    // With signedBase off, "-2**2" throws and so ends as undefined, but "(-2)**2" gives 4.
    return refused ? undefined : calculate(tokens, {}, { signedBase: false })
  } catch {
    return undefined // it stays in the text, for the parser's diagnosis
  }
}

function tokenize(text: string) {
  return [...text.matchAll(TOKEN)].map(({ 0: text, 1: number, 2: name, 3: sign, index }): Token => {
    if (number || name || sign) return { kind: number ? 'number' : name ? 'name' : 'sign', text }
    throw new Error(
      text === '.' ? `Invalid number at ${index}` : `Unexpected character "${text}" at ${index}`,
    )
  })
}

function calculate(tokens: Token[], variables: Variables, { signedBase = true } = {}) {
  let next = 0
  const sees = (...signs: string[]) => signs.includes(tokens[next]?.text ?? '')
  // Moves on only when the token matches, so a failed try costs nothing.
  const take = (...signs: string[]) => (sees(...signs) ? tokens[next++]?.text : undefined)
  const result = sum()
  // Catches what is left after a complete expression, such as the 3 in "2 3".
  if (next < tokens.length) throw new Error(`Unexpected token "${tokens[next]?.text}"`)
  return mustBeFinite(result, 'Numeric expression result must be finite')

  function sum(): number {
    let value = product()
    // Works from left to right: 7 - 2 - 1 is 5 - 1 = 4.
    for (let sign; (sign = take('+', '-'));) value = sign === '+' ? value + product() : value - product()
    return value
  }
  function product() {
    let value = power()
    for (let sign; (sign = take('*', '/', '%'));)
      value = sign === '*' ? value * power() : sign === '/' ? value / power() : value % power()
    return value
  }
  function power(): number {
    // Has to be looked up before signed() consumes the sign.
    const isSigned = sees('+', '-')
    const base = signed()
    if (!take('**', '^')) return base
    if (isSigned && !signedBase) throw new Error('Unexpected token "**"')
    // Calls itself for the exponent, so powers group from the right: 2^3^2 is 2^9 = 512. The
    // exponent may carry a sign: 2^-1 is 0.5.
    return base ** power()
  }
  function signed(): number {
    if (take('+')) return signed()
    return take('-') ? -signed() : primary()
  }
  function primary() {
    if (take('(')) return closed(sum())
    const token = tokens[next++]
    if (token?.kind === 'number') return Number(token.text)
    if (token?.kind === 'name') return take('(') ? call(token.text) : valueOf(token.text)
    throw new Error('Expected a number, constant, function, or parenthesized expression')
  }
  function call(name: string) {
    // An empty pair of brackets is a call without arguments.
    const values = sees(')') ? [] : [sum()]
    while (take(',')) values.push(sum())
    closed(values)
    const apply = NUMERIC_FUNCTIONS.get(name.toLowerCase())
    if (!apply) throw new Error(`Unknown numeric function "${name}"`)
    // Checked here as well as at the end, since a later step could hide it: max() is -Infinity,
    // and 1 / max() would pass as zero.
    return mustBeFinite(apply(...values), `Function "${name}" returned a non-finite value`)
  }
  function valueOf(name: string) {
    // Constants come first and in any case of letters, so a variable named "e" or "pi" is not
    // reached.
    const value = NUMERIC_CONSTANTS.get(name.toUpperCase()) ?? numeric(ownField(variables, name))
    if (value === undefined) throw new Error(`Unknown numeric constant or variable "${name}"`)
    return value
  }
  function closed<T>(value: T) {
    if (!take(')')) throw new Error('Expected ")"')
    return value
  }
}

function mustBeFinite(value: number, complaint: string) {
  if (!Number.isFinite(value)) throw new Error(complaint)
  return value
}
