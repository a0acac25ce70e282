/*
 * Runs a program without input and resolves with its exit code and both trimmed outputs, also when
 * it can't start.
 */
import { spawn } from 'node:child_process'
import { text } from 'node:stream/consumers'
import { utf8Locale } from './utf8-locale.ts'

export type ProgramResult = { code: number; output: string; errors: string }

let utf8: NodeJS.ProcessEnv | undefined

/** Runs a program to its end. One that isn't there ends with code 127, as in a shell. */
export async function runProgram(
  program: string,
  args: string[],
  signal?: AbortSignal,
): Promise<ProgramResult> {
  const env = { ...process.env, ...(utf8 ??= utf8Locale(process.env)) }
  const child = spawn(program, args, { stdio: ['ignore', 'pipe', 'pipe'], signal, env })
  const ended = new Promise<{ code: number; errors?: string }>(resolve => {
    // An abort through `signal` arrives here too and gives 127; the later `close` can't change a
    // settled promise.
    child.on('error', error => resolve({ code: 127, errors: error.message }))
    child.on('close', code => resolve({ code: code ?? 1 }))
  })
  // Both pipes are read while the program runs, since a full one would stall it.
  const [end, output, errors] = await Promise.all([ended, text(child.stdout), text(child.stderr)])
  return { code: end.code, output: output.trim(), errors: end.errors ?? errors.trim() }
}
