/*
 * Runs a parsed script by walking its tree with generators. Statements and expressions are
 * evaluated recursively, and whatever may take time is yielded up to runSteps, which drives the
 * whole walk. All levels share one step counter, one table of variables and the time of the last
 * resume. Loops and pauses use these to keep to the step limit, to give the page time and to stop
 * once the scene is disposed.
 */
import type { JsonRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { runSteps, type Steps } from '#renderer/scene-engine/basics/pending'
import { kindKey, recordOf } from '#renderer/scene-engine/basics/values'
import type { MutationOptions } from '#renderer/scene-engine/complete/editing/patch-object'
import type { EventContext } from '#renderer/scene-engine/complete/events/event-context'
import {
  NUMERIC_CONSTANTS,
  NUMERIC_FUNCTIONS,
} from '#renderer/scene-engine/complete/repair/numeric-expression'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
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
 * A scheduler passed in belongs to the caller and isn't cleared here. The script's own is cleared
 * at the end unless disposeTimer is false.
 */
export type ScriptOptions = {
  stepLimit?: number
  sceneConfig?: JsonRecord
  timerScheduler?: TimerScheduler
  disposeTimer?: boolean
}

/** Passed up from a `break` or `continue` to its loop. */
type Signal = 'break' | 'continue' | undefined

/** After so long, a script leaves the page as much time to draw and answer. Its steps are for its scene to limit. */
const MOST_AT_ONCE_MS = 8

/** Runs a parsed script to its end, its first failure or its last step. Without waits, all of it happens at once. */
export const runEventScript = (program: Program, context?: ScriptContext, options?: ScriptOptions) =>
  runSteps(interpret(program, context, options))

function* interpret(program: Program, context: ScriptContext = {}, options: ScriptOptions = {}): Steps<void> {
  const { dispatchCtx = {}, mutationOptions } = context
  const sceneConfig = options.sceneConfig ?? dispatchCtx.sceneConfig
  const limit = options.stepLimit ?? eventScriptMaxSteps(sceneConfig)
  const timers = options.timerScheduler ?? createTimerScheduler()
  const runtimeScope = completeContext(dispatchCtx)
  const variables = new Map<string, unknown>()
  // These names are looked up before variables, so a script that assigns to self still reads the
  // original.
  const known = new Map<string, unknown>([
    ['self', asHandle(context.self ?? null)],
    ['event', context.eventName ?? null],
    ['payload', plainPayload(context.payload ?? null)],
  ])
  let steps = 0
  let resumedAt = performance.now()
  try {
    // The signal is ignored here, so a break outside a loop simply ends the script.
    yield* runList(program.body)
  } finally {
    // Runs after a failure too, so that no timer of a failed script is left behind.
    if (!options.timerScheduler && options.disposeTimer !== false) timers.clearAll()
  }

  function step() {
    // Statements, expressions and loop rounds all count. With a limit of 1000, the 1001st step
    // throws.
    if (++steps > limit) throw new Error(`EventScript exceeded maxSteps (${limit})`)
  }

  function* runList(statements: Statement[]): Steps<Signal> {
    for (const statement of statements) {
      const signal = yield* run(statement)
      // Skips the rest of the list. Blocks and branches pass the signal on until a loop takes it.
      if (signal) return signal
    }
  }

  function* run(statement: Statement): Steps<Signal> {
    step()
    switch (statement.type) {
      case 'BlockStatement':
        return yield* runList(statement.body)
      case 'BreakStatement':
        return 'break'
      case 'ContinueStatement':
        return 'continue'
      case 'ExpressionStatement':
        // The value is dropped, because a returned string such as "break" would be taken for a
        // signal.
        return void (yield* evaluate(statement.expression))
      case 'VarDeclaration':
        // There is one table for the whole script, so a variable declared in a block or loop head
        // stays visible after it.
        return void variables.set(statement.name, ofKind(yield* evaluate(statement.init), statement))
      case 'AwaitWait': {
        const milliseconds = yield* evaluate(statement.ms)
        return yield* pause(() => timers.wait(milliseconds))
      }
      case 'Run':
      case 'AwaitRun':
        // A command is waited for whether or not the script says await.
        return yield* pause(() => runEventScriptCommand(statement.commandText, dispatchCtx, { sceneConfig }))
      case 'IfStatement': {
        const branch = (yield* evaluate(statement.test)) ? statement.consequent : statement.alternate
        return branch ? yield* run(branch) : undefined
      }
      case 'WhileStatement':
        while (yield* evaluate(statement.test)) if (yield* isLastRound(statement.body)) break
        return undefined
      case 'RepeatStatement': {
        // The count is evaluated once and rounded down, so 2.9 gives two rounds. A negative count
        // or NaN gives none.
        const count = Math.floor(toNumber(yield* evaluate(statement.count)))
        for (let round = 0; round < count; round++) if (yield* isLastRound(statement.body)) break
        return undefined
      }
      case 'ForStatement': {
        const { init, test, update, body } = statement
        if (init) yield* run(init)
        while (!test || (yield* evaluate(test))) {
          if (yield* isLastRound(body)) break
          // Reached after a continue too, but not after a break, so a loop that continues still
          // advances its counter.
          if (update) yield* evaluate(update)
        }
        return undefined
      }
    }
  }

  /** Runs a loop's body once. */
  function* isLastRound(body: Statement): Steps<boolean> {
    step()
    // The time is checked once a round, which is enough because a script can only run long by
    // looping.
    if (performance.now() - resumedAt > MOST_AT_ONCE_MS) yield* pause(() => timers.wait(MOST_AT_ONCE_MS))
    // A continue has already ended the body, so it counts as an ordinary round.
    return (yield* run(body)) === 'break'
  }

  /** A script that waits while its scene is disposed never goes on. */
  function* pause(wait: () => Promise<unknown>): Steps<undefined> {
    // The work comes as a function, so that a scene already disposed doesn't even start it.
    if (!runtimeScope.disposed) yield wait()
    // The scene may also have gone during the wait. A promise that never settles holds the script
    // here, without an error and without another step.
    if (runtimeScope.disposed) yield new Promise(() => {})
    resumedAt = performance.now()
  }

  /** A variable declared as a kind of object holds such an object, or null. */
  function ofKind(value: unknown, { name, objType }: { name: string; objType: string | null }) {
    // A mismatch only warns and gives null, so the script goes on and can test for it.
    if (objType === null || isObjType(value, objType)) return value
    sceneLogger.warn('[eventMechanism] EventScript typed resolve mismatch', {
      name,
      expected: objType,
      actual: kindKey(recordOf(value).objType) || null,
    })
    return null
  }

  function* evaluate(expression: Expression): Steps<unknown> {
    step()
    switch (expression.type) {
      case 'Literal':
        return expression.value
      case 'Identifier':
        return lookUp(expression.name)
      case 'MemberExpression':
        return readMember(yield* evaluate(expression.object), expression.property)
      case 'ResolveExpression': {
        const reference = String((yield* evaluate(expression.token)) ?? '')
        return asHandle(resolveScriptRefHandle(reference, { mutationOptions, runtimeScope }))
      }
      case 'CallExpression':
        return yield* call(expression.callee, expression.args)
      case 'AssignmentExpression': {
        const { left, right } = expression
        // The right side is evaluated before the object that is written to, which matters if both
        // have effects.
        const value = yield* evaluate(right)
        if (left.type === 'Identifier') variables.set(left.name, value)
        else if (left.type === 'MemberExpression')
          writeMember(yield* evaluate(left.object), left.property, value)
        else throw new Error('Invalid assignment target')
        return value
      }
      case 'UnaryExpression': {
        const value = yield* evaluate(expression.argument)
        // What has no number value counts as 0 under a minus, so the result isn't NaN.
        return expression.operator === '!' ? !value : -(toNumber(value) || 0)
      }
      case 'BinaryExpression': {
        const left = yield* evaluate(expression.left)
        return OPERATORS[expression.operator]?.(left, yield* evaluate(expression.right))
      }
    }
  }

  function lookUp(name: string) {
    // The order decides: a variable that shares its name with an entry of an earlier table can be
    // set but is never read. Constants and functions are found in any case, variables only as
    // written.
    const tables = [
      [known, name],
      [NUMERIC_CONSTANTS, name.toUpperCase()],
      [NUMERIC_FUNCTIONS, name.toLowerCase()],
      [variables, name],
    ] as const
    // Asking with has lets a known name hold null or undefined without counting as unknown.
    for (const [table, key] of tables) if (table.has(key)) return table.get(key)
    throw new Error(`Unknown identifier "${name}"`)
  }

  function* call(callee: Expression, written: Expression[]): Steps<unknown> {
    const values: unknown[] = []
    // Arguments are evaluated before the callee, so their effects happen even if the method turns
    // out to be missing.
    for (const argument of written) values.push(yield* evaluate(argument))
    const apply = yield* evaluate(callee)
    // The function is called without its object, so what scripts may call can't rely on this. Its
    // result is yielded like a wait, so a promise is settled before the script goes on.
    if (typeof apply === 'function') return yield apply(...values)
    throw new Error(
      callee.type === 'MemberExpression'
        ? `Attempted to call missing method "${callee.property}"`
        : 'Attempted to call a non-function value',
    )
  }
}

/**
 * Two strings are compared as text, so "10" < "9" is true. If either side is no string, both are
 * compared as numbers.
 */
const compare =
  (order: (left: string | number, right: string | number) => boolean) => (a: unknown, b: unknown) =>
    typeof a === 'string' && typeof b === 'string' ? order(a, b) : order(toNumber(a), toNumber(b))

/**
 * Plus goes through here as well, so it adds and never joins texts.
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
