/*
 * Turns script text into a syntax tree by recursive descent. The nested functions share one token
 * list and one cursor, `next`, which only moves forward: `peek` and `sees` look, the others
 * consume. Statements call down into `expression`, which passes through the binary levels, power,
 * unary and postfix to `primary`, and parentheses lead back up to `expression`. Nothing is
 * recovered: the first token that does not fit throws with its line and column.
 */
import type { Block, Expression, Program, Statement } from './program.ts'
import { tokenizeEventScript, type Token, type TokenType } from './tokens.ts'

/** From the loosest to the tightest; all read from left to right. */
const BINARY_LEVELS = [
  ['||'],
  ['&&'],
  ['==', '!=', '===', '!=='],
  ['<', '>', '<=', '>='],
  ['+', '-'],
  ['*', '/', '%'],
]

export function parseEventScript(text: string): Program {
  const tokens = tokenizeEventScript(text)
  let next = 0
  const body = statementsUntil('eof')
  return { type: 'Program', body }

  function peek(ahead = 0) {
    // Looking past the end gives the closing `eof` token again, so lookahead needs no bounds
    // check.
    return tokens[Math.min(next + ahead, tokens.length - 1)]!
  }
  function sees(...signs: string[]) {
    const { type, value } = peek()
    // A quoted text may read ";" or "if", so string tokens must not count as signs.
    return type !== 'string' && signs.includes(value as string)
  }
  function take(...signs: string[]) {
    return sees(...signs) ? (tokens[next++]?.value as string) : undefined
  }
  function expect(sign: string) {
    if (!take(sign)) throw new Error(`Expected ${sign} but got ${peek().value} at ${placeOf(peek())}`)
  }
  function expectType(type: TokenType) {
    if (peek().type !== type) throw new Error(`Expected ${type} but got ${peek().type} at ${placeOf(peek())}`)
    return String(tokens[next++]?.value)
  }

  function statementsUntil(end: '}' | 'eof') {
    const statements: Statement[] = []
    for (;;) {
      // Semicolons are optional and line breaks leave no token, so `a = 1 b = 2` is two
      // statements, while a line that begins with `(` continues the expression before it.
      while (take(';'));
      // At the end of the text an open block does not return here; it goes on to `primary`, which
      // throws.
      if (end === '}' ? sees('}') : peek().type === 'eof') return statements
      statements.push(statement())
    }
  }
  function block(): Block {
    expect('{')
    const statements = statementsUntil('}')
    expect('}')
    return { type: 'BlockStatement', body: statements }
  }
  function inParentheses() {
    expect('(')
    const value = expression()
    expect(')')
    return value
  }

  function statement(): Statement {
    if (take('await')) {
      expect('wait')
      return { type: 'AwaitWait', ms: inParentheses() }
    }
    if (take('if')) {
      const test = inParentheses()
      const consequent = block()
      // `else` needs a block of its own, so `else if` is refused.
      return { type: 'IfStatement', test, consequent, alternate: take('else') ? block() : null }
    }
    // The fields are evaluated in written order, which is also the order of the tokens; swapping
    // them would break the parse.
    if (take('while')) return { type: 'WhileStatement', test: inParentheses(), body: block() }
    if (take('repeat')) return { type: 'RepeatStatement', count: inParentheses(), body: block() }
    if (take('for')) return forStatement()
    if (take('break')) return { type: 'BreakStatement' }
    if (take('continue')) return { type: 'ContinueStatement' }
    // `declaration` consumes nothing when it returns undefined, so `evaluation` starts at the same
    // token.
    return declaration() ?? evaluation()
  }
  function forStatement(): Statement {
    expect('(')
    // An empty part is known by the sign that ends it: `for (;;) {}` gives null three times.
    const init = sees(';') ? null : sees('var') ? declaration()! : evaluation()
    expect(';')
    const test = sees(';') ? null : expression()
    expect(';')
    const update = sees(')') ? null : expression()
    expect(')')
    return { type: 'ForStatement', init, test, update, body: block() }
  }
  /** `var name = …`, or with a kind of object in place of `var`. */
  function declaration() {
    // The `=` must be checked too, because two names in a row may be two statements.
    const isTyped = peek().type === 'ident' && peek(1).type === 'ident' && peek(2).value === '='
    if (!isTyped && !sees('var')) return undefined
    const objType = isTyped ? expectType('ident') : (take('var'), null)
    const name = expectType('ident')
    expect('=')
    return { type: 'VarDeclaration' as const, name, init: expression(), objType }
  }
  function evaluation() {
    return { type: 'ExpressionStatement' as const, expression: expression() }
  }

  function expression(): Expression {
    const left = binary()
    const sign = peek()
    if (!take('=')) return left
    if (left.type !== 'Identifier' && left.type !== 'MemberExpression')
      throw new Error(`Invalid assignment target at ${placeOf(sign)}`)
    // The right side recurses, so `a = b = 1` assigns to `b` first in the tree.
    return { type: 'AssignmentExpression', left, right: expression() }
  }
  function binary(level = 0): Expression {
    const operators = BINARY_LEVELS[level]
    if (!operators) return power()
    // Operands come from the next tighter level: `1 + 2 * 3` takes `2 * 3` as its right side, and
    // the loop makes `5 - 2 - 1` into `(5 - 2) - 1`.
    let left = binary(level + 1)
    for (let operator; (operator = take(...operators));)
      left = { type: 'BinaryExpression', operator, left, right: binary(level + 1) }
    return left
  }
  function power(): Expression {
    const left = unary()
    const operator = take('**', '^')
    // Groups from the right, so `2 ^ 3 ^ 2` is `2 ^ (3 ^ 2)`; a sign binds tighter, so `-2 ^ 2` is
    // `(-2) ^ 2`.
    return operator ? { type: 'BinaryExpression', operator, left, right: power() } : left
  }
  function unary(): Expression {
    const operator = take('!', '-')
    return operator ? { type: 'UnaryExpression', operator, argument: unary() } : postfix()
  }
  function postfix() {
    let value = primary()
    for (;;)
      if (take('.')) value = { type: 'MemberExpression', object: value, property: expectType('ident') }
      else if (take('(')) value = { type: 'CallExpression', callee: value, args: callArguments() }
      else return value
  }
  function callArguments() {
    const args: Expression[] = []
    if (!sees(')'))
      do args.push(expression())
      while (take(','))
    expect(')')
    return args
  }
  function primary(): Expression {
    const { type, value } = peek()
    if (type === 'number' || type === 'string') {
      next++
      return { type: 'Literal', value: value! }
    }
    if (sees('true', 'false')) return { type: 'Literal', value: take('true', 'false') === 'true' }
    // `$` is also an ordinary name and means a lookup only before `(`. This must come before the
    // test for names, or `$(…)` would become a call.
    if (sees('ref') || (sees('$') && peek(1).value === '(')) {
      next++
      return { type: 'ResolveExpression', token: inParentheses() }
    }
    if (type === 'ident') return { type: 'Identifier', name: expectType('ident') }
    if (sees('(')) return inParentheses()
    throw new Error(`Unexpected token ${type}:${value} at ${placeOf(peek())}`)
  }
}

const placeOf = ({ line, column }: Token) => `${line}:${column}`
