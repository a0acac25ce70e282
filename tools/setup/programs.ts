import { spawn, spawnSync, type SpawnOptions } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'

/** "node" or the name of a package that is a program, and its arguments. */
export type Command = [program: string, ...args: string[]]

/** Ends this process when the program fails. */
export function runProgram(command: Command) {
  const { status, error } = spawnSync(process.execPath, argumentsOfNode(command), { stdio: 'inherit' })
  if (error) throw error
  if (status !== 0) process.exit(status ?? 1)
}

/** Goes on beside this process. */
export function startProgram(command: Command) {
  const program = spawnBeside(command, { stdio: 'inherit' })
  return { kill: () => program.kill(), succeeded: once(program, 'exit').then(([status]) => status === 0) }
}

/** Lets all of them end, so that one run tells everything that is wrong. */
export async function runSideBySide(commands: Command[]) {
  const ends = await Promise.all(commands.map(command => startProgram(command).succeeded))
  return ends.every(Boolean)
}

/** Runs it in silence, and gives what it has said if it fails. */
export async function findFault(command: Command) {
  const program = spawnBeside(command, {
    stdio: ['ignore', 'pipe', 'pipe'],
    env: { ...process.env, ...(process.stdout.isTTY && { FORCE_COLOR: '1' }) },
  })
  const [[status], ...said] = await Promise.all([
    once(program, 'close'),
    text(program.stdout!),
    text(program.stderr!),
  ])
  return status === 0 ? '' : `\n${command.join(' ')} failed:\n${said.join('')}`
}

/** It ends with this process: whoever ends that by its id reaches no other. */
function spawnBeside(command: Command, options: SpawnOptions) {
  const program = spawn(process.execPath, argumentsOfNode(command), options)
  process.once('exit', () => program.kill())
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const)
    if (!process.listenerCount(signal)) process.once(signal, () => process.exit(1))
  return program
}

/** Node runs a package's script itself: the commands that npm makes of them can't be started like this on Windows. */
function argumentsOfNode([program, ...args]: Command) {
  if (program === 'node') return args
  const { bin } = JSON.parse(readFileSync(join('node_modules', program, 'package.json'), 'utf8'))
  return [join('node_modules', program, typeof bin === 'string' ? bin : bin[program]), ...args]
}
