import { spawnSync } from 'node:child_process'

/** What `npm run <name>` does once the packages are there: the steps run in order, the first failure ends it. */
const commands: Record<string, string[][]> = {
  check: [
    ['eslint', '.'],
    ['prettier', '--check', '--log-level=warn', '.'],
    ['vue-tsc', '--noEmit'],
  ],
  test: [
    ['eslint', '.'],
    ['prettier', '--check', '--log-level=warn', '.'],
    ['vue-tsc', '--noEmit'],
    ['vitest', 'run'],
  ],
}

const [name = '', ...rest] = process.argv.slice(2)
const steps = commands[name]
if (!steps) throw new Error(`There is no command "${name}".`)
for (const [program = '', ...args] of steps) {
  const { status } = spawnSync(program, [...args, ...rest], { stdio: 'inherit' })
  if (status !== 0) process.exit(status ?? 1)
}
