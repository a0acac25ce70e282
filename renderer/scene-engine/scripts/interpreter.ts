/*
 * Walks a parsed script and carries it out, one awaited node at a time. Statements go through
 * `run`, expressions through `evaluate`, and both draw on one budget of steps that ends a script
 * which would loop forever. Variables, step count and timers belong to a single call of
 * `runEventScript`, so scripts running side by side don't mix. `break` and `continue` travel
 * upwards as return values, while failures travel as thrown errors and end the script.
 */
import type { JsonRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { kindKey, recordOf } from '#renderer/scene-engine/basics/values'
import type { MutationOptions } from '#renderer/scene-engine/editing/patch-object'
import type { EventContext } from '#renderer/scene-engine/events/event-context'
import { NUMERIC_CONSTANTS, NUMERIC_FUNCTIONS } from '#renderer/scene-engine/repair/numeric-expression'
import { getRuntimeContext } from '#renderer/scene-engine/scope/runtime-context'
import { isObjType, resolveScriptRefHandle, type ObjectHandle } from './object-handle.ts'
import type { Expression, Program, Statement } from './program.ts'
import { runEventScriptCommand } from './script-commands.ts'
import { eventScriptMaxSteps } from './script-settings.ts'
import { asHandle, looselyEqual, plainPayload, readMember, toNumber, writeMember } from './script-values.ts'
import { createTimerScheduler, type TimerScheduler } from './timers.ts'

export type ScriptContext = {
  self?: ObjectHandle | null
  eventName?: string | null
  payload?: unknown
  mutationOptions?: MutationOptions
  dispatchCtx?: EventContext
}
/**
 * `sceneConfig` here wins over the one in `dispatchCtx`, and `stepLimit` wins over the limit read
 * from that config. A `timerScheduler` that is passed in stays the caller's to clear.
 */
export type ScriptOptions = {
  stepLimit?: number
  sceneConfig?: JsonRecord
  timerScheduler?: TimerScheduler
  disposeTimer?: boolean
}

/** Passed up from a `break` or `continue` to its loop. */
type Signal = 'break' | 'continue' | undefined

/** Runs a parsed script to its end, its first failure or its last step. */
export async function runEventScript(
  program: Program,
  context: ScriptContext = {},
  options: ScriptOptions = {},
) {
  const { dispatchCtx = {}, mutationOptions } = context
  const sceneConfig = options.sceneConfig ?? dispatchCtx.sceneConfig
  const limit = options.stepLimit ?? eventScriptMaxSteps(sceneConfig)
  const timers = options.timerScheduler ?? createTimerScheduler()
  // Found once at the start, so a scene that is bound while the script waits doesn't change which
  // one it works on.
  const runtimeScope = getRuntimeContext(dispatchCtx)
  // One flat table for the whole script. Blocks open no scope of their own, so a declaration
  // inside a loop overwrites an outer variable of the same name and outlives the loop.
  const variables = new Map<string, unknown>()
  const known = new Map<string, unknown>([
    ['self', asHandle(context.self ?? null)],
    ['event', context.eventName ?? null],
    ['payload', plainPayload(context.payload ?? null)],
  ])
  let steps = 0
  try {
    // The signal is dropped here: a `break` outside of a loop ends the script quietly, without an
    // error.
    await runList(program.body)
  } finally {
    // Only a scheduler made by this call is cleared, and not even that when `disposeTimer` is
    // false, which lets timers outlive the script.
    if (!options.timerScheduler && options.disposeTimer !== false) timers.clearAll()
  }

  function step() {
    // Statements, expressions and loop rounds all count. `x = 1 + 2` takes five steps: the
    // statement, the assignment, the sum and its two numbers. With a limit of 5 it still passes;
    // the sixth step throws.
    if (++steps > limit) throw new Error(`EventScript exceeded maxSteps (${limit})`)
  }

  async function runList(statements: Statement[]): Promise<Signal> {
    for (const statement of statements) {
      const signal = await run(statement)
      // A signal skips the rest of this list and goes on up, through nested blocks and branches,
      // until a loop takes it.
      if (signal) return signal
    }
  }

  async function run(statement: Statement): Promise<Signal> {
    step()
    switch (statement.type) {
      case 'BlockStatement':
        return runList(statement.body)
      case 'BreakStatement':
        return 'break'
      case 'ContinueStatement':
        return 'continue'
      case 'ExpressionStatement':
        return void (await evaluate(statement.expression))
      case 'VarDeclaration':
        return void variables.set(statement.name, ofKind(await evaluate(statement.init), statement))
      case 'AwaitWait':
        return pause(async () => timers.wait(await evaluate(statement.ms)))
      case 'Run':
      case 'AwaitRun':
        return pause(() => runEventScriptCommand(statement.commandText, dispatchCtx, { sceneConfig }))
      case 'IfStatement': {
        const branch = (await evaluate(statement.test)) ? statement.consequent : statement.alternate
        return branch ? run(branch) : undefined
      }
      case 'WhileStatement':
        return loop(statement.body, () => evaluate(statement.test))
      case 'RepeatStatement': {
        // The count is evaluated once, before the first round, so the body can't change it. 2.7
        // gives two rounds; NaN, zero or a negative number gives none.
        let left = Math.floor(toNumber(await evaluate(statement.count)))
        return loop(statement.body, () => left-- > 0)
      }
      case 'ForStatement': {
        const { init, test, update, body } = statement
        if (init) await run(init)
        return loop(
          body,
          () => !test || evaluate(test),
          () => update && evaluate(update),
        )
      }
    }
  }

  /** A script that waits while its scene is disposed never goes on. */
  async function pause(wait: () => Promise<unknown>): Promise<undefined> {
    if (!runtimeScope.disposed) await wait()
    // Checked again because the scene may have been disposed during the wait. This promise never
    // settles, so whoever awaits the script keeps waiting too, and code placed after that await
    // doesn't run.
    if (runtimeScope.disposed) await new Promise(() => {})
  }

  async function loop(body: Statement, goesOn: () => unknown, update?: () => unknown): Promise<Signal> {
    // The await matters: a test comes back as a promise, which would count as true in itself and
    // keep the loop going.
    while (await goesOn()) {
      step()
      // Only `break` leaves the loop. After `continue` the update still runs, so a `for` loop
      // moves on. Neither signal reaches a loop further out.
      if ((await run(body)) === 'break') return undefined
      await update?.()
    }
  }

  /** A variable declared as a kind of object holds such an object, or null. */
  function ofKind(value: unknown, { name, objType }: { name: string; objType: string | null }) {
    // A mismatch doesn't stop the script: it is logged and the variable becomes null. Without a
    // declared kind any value passes.
    if (objType === null || isObjType(value, objType)) return value
    sceneLogger.warn('[eventMechanism] EventScript typed resolve mismatch', {
      name,
      expected: objType,
      actual: kindKey(recordOf(value).objType) || null,
    })
    return null
  }

  async function evaluate(expression: Expression): Promise<unknown> {
    step()
    switch (expression.type) {
      case 'Literal':
        return expression.value
      case 'Identifier':
        return lookUp(expression.name)
      case 'MemberExpression':
        return readMember(await evaluate(expression.object), expression.property)
      case 'ResolveExpression': {
        const reference = String((await evaluate(expression.token)) ?? '')
        return asHandle(resolveScriptRefHandle(reference, { mutationOptions, runtimeScope }))
      }
      case 'CallExpression':
        return call(expression.callee, expression.args)
      case 'AssignmentExpression': {
        const { left, right } = expression
        // The right side comes first, before the object on the left is evaluated. Its value is
        // also the result, so `a = b = 3` sets both. A name needs no declaration before it is
        // assigned.
        const value = await evaluate(right)
        if (left.type === 'Identifier') variables.set(left.name, value)
        else if (left.type === 'MemberExpression')
          writeMember(await evaluate(left.object), left.property, value)
        else throw new Error('Invalid assignment target')
        return value
      }
      case 'UnaryExpression': {
        const value = await evaluate(expression.argument)
        // Each operator other than `!` is taken as a minus. NaN becomes zero before the sign is
        // turned, so it doesn't spread through a sum.
        return expression.operator === '!' ? !value : -(toNumber(value) || 0)
      }
      case 'BinaryExpression': {
        const left = await evaluate(expression.left)
        // An operator that the table doesn't hold gives undefined, and its right side is then not
        // evaluated at all.
        return OPERATORS[expression.operator]?.(left, await evaluate(expression.right))
      }
    }
  }

  // The first table that has the name wins, so a script's variable can't hide `self`, `event`,
  // `payload` or a numeric name. Numeric names are found in any letter case, the others only as
  // written.
  function lookUp(name: string) {
    const tables = [
      [known, name],
      [NUMERIC_CONSTANTS, name.toUpperCase()],
      [NUMERIC_FUNCTIONS, name.toLowerCase()],
      [variables, name],
    ] as const
    // Asks with `has`, so a variable that holds undefined or null counts as known and doesn't
    // throw.
    for (const [table, key] of tables) if (table.has(key)) return table.get(key)
    throw new Error(`Unknown identifier "${name}"`)
  }

  // Arguments are evaluated from left to right, and before the callee. The function is called
  // without a `this`, so a method has to work when detached from its object. A promise that it
  // returns is awaited before the script goes on.
  async function call(callee: Expression, written: Expression[]) {
    const values: unknown[] = []
    for (const argument of written) values.push(await evaluate(argument))
    const apply = await evaluate(callee)
    if (typeof apply === 'function') return apply(...values)
    throw new Error(
      callee.type === 'MemberExpression'
        ? `Attempted to call missing method "${callee.property}"`
        : 'Attempted to call a non-function value',
    )
  }
}

/**
 * Two strings are compared as text, so '10' comes before '9'. As soon as one side is no string,
 * both go through `toNumber`.
 */
const compare =
  (order: (left: string | number, right: string | number) => boolean) => (a: unknown, b: unknown) =>
    typeof a === 'string' && typeof b === 'string' ? order(a, b) : order(toNumber(a), toNumber(b))

/**
 * Both sides become numbers first, `+` included, so it adds and never joins text.
 */
const calculate = (combine: (left: number, right: number) => number) => (a: unknown, b: unknown) =>
  combine(toNumber(a), toNumber(b))

/** Both sides have been evaluated, also of `&&` and `||`, which give true or false. */
const OPERATORS: Record<string, (left: unknown, right: unknown) => unknown> = {
  '||': (a, b) => Boolean(a || b),
  '&&': (a, b) => Boolean(a && b),
  '==': looselyEqual,
  '===': looselyEqual,
  '!=': (a, b) => !looselyEqual(a, b),
  '!==': (a, b) => !looselyEqual(a, b),
  '<': compare((a, b) => a < b),
  '>': compare((a, b) => a > b),
  '<=': compare((a, b) => a <= b),
  '>=': compare((a, b) => a >= b),
  '+': calculate((a, b) => a + b),
  '-': calculate((a, b) => a - b),
  '*': calculate((a, b) => a * b),
  '/': calculate((a, b) => a / b),
  '%': calculate((a, b) => a % b),
  '**': calculate((a, b) => a ** b),
  '^': calculate((a, b) => a ** b),
}
