import { spawn, spawnSync } from 'node:child_process'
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
  const program = spawn(process.execPath, argumentsOfNode(command), { stdio: 'inherit' })
  return { kill: () => program.kill(), succeeded: once(program, 'exit').then(([status]) => status === 0) }
}

/** Lets all of them end, so that one run tells everything that is wrong. */
export async function runSideBySide(commands: Command[]) {
  const ends = await Promise.all(commands.map(command => startProgram(command).succeeded))
  return ends.every(Boolean)
}

/** Runs them side by side, and gives what those have said that failed. */
export async function findFaults(commands: Command[]) {
  const reports = await Promise.all(
    commands.map(async command => {
      const program = spawn(process.execPath, argumentsOfNode(command), {
        stdio: ['ignore', 'pipe', 'pipe'],
        env: { ...process.env, ...(process.stdout.isTTY && { FORCE_COLOR: '1' }) },
      })
      const [[status], ...said] = await Promise.all([
        once(program, 'close'),
        text(program.stdout),
        text(program.stderr),
      ])
      return status === 0 ? '' : `\n${command.join(' ')} failed:\n${said.join('')}`
    }),
  )
  return reports.join('')
}

/** Node runs a package's script itself: the commands that npm makes of them can't be started like this on Windows. */
function argumentsOfNode([program, ...args]: Command) {
  if (program === 'node') return args
  const { bin } = JSON.parse(readFileSync(join('node_modules', program, 'package.json'), 'utf8'))
  return [join('node_modules', program, typeof bin === 'string' ? bin : bin[program]), ...args]
}
