import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'

/** "node" or the name of a package that is a program, and its arguments. */
export type Command = [program: string, ...args: string[]]

/** Ends this process when the program fails. */
export function runProgram(command: Command) {
  const { status, error } = spawnSync(process.execPath, argumentsOfNode(command), { stdio: 'inherit' })
  if (error) throw error
  if (status !== 0) process.exit(status ?? 1)
}

/** Lets all of them end before it fails, so that one run tells everything that is wrong. */
export async function runSideBySide(commands: Command[]) {
  const ends = await Promise.all(
    commands.map(command =>
      once(spawn(process.execPath, argumentsOfNode(command), { stdio: 'inherit' }), 'exit'),
    ),
  )
  if (ends.some(([status]) => status !== 0)) process.exit(1)
}

/** Node runs a package's script itself: the commands that npm makes of them can't be started like this on Windows. */
function argumentsOfNode([program, ...args]: Command) {
  if (program === 'node') return args
  const { bin } = JSON.parse(readFileSync(join('node_modules', program, 'package.json'), 'utf8'))
  return [join('node_modules', program, typeof bin === 'string' ? bin : bin[program]), ...args]
}
