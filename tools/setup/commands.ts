import { buildPage } from './page-build.ts'
import { type Command, runProgram, runSideBySide } from './programs.ts'
import { startApp } from './start-app.ts'
import { installSystemTools } from './system-tools.ts'

type Step = Command | ((args: string[]) => void | Promise<void>)

const [name = '', ...rest] = process.argv.slice(2)
const own = (command: string): Command => ['node', 'tools/setup/commands.ts', command]

/** The checks, and beside them what else has to be done before the tests. */
const checksBeside = (...others: string[]): Step[] => [
  ['node', 'tools/i18n/run.ts', 'check'],
  () =>
    runSideBySide([
      ['eslint', '.'],
      ['prettier', '--check', '--log-level=warn', '.'],
      ['vue-tsc', '--noEmit'],
      ...others.map(own),
    ]),
]

/**
 * What `npm run <name>` does once the packages are there: the steps run in order, the first failure ends it. The
 * last one gets the arguments of the command line.
 */
const commands: Record<string, Step[]> = {
  start: [installSystemTools, buildPage, startApp],
  build: [buildPage],
  package: [buildPage, ['node', 'apps/desktop/scripts/main.ts']],
  bench: [installSystemTools, buildPage, ['node', 'tools/bench/main.ts']],
  check: checksBeside(),
  tools: [installSystemTools],
  // whoever names files wants their result soon, and may share the tree with others' unfinished work
  test: [
    ...(rest.length ? [installSystemTools] : checksBeside('tools', 'build')),
    buildPage,
    ['vitest', 'run'],
  ],
  quick: [
    ...(rest.length ? [installSystemTools] : checksBeside('tools')),
    ['vitest', 'run', '--project', 'node'],
  ],
}

const steps = commands[name]
if (!steps) throw new Error(`There is no command "${name}".`)
for (const step of steps) {
  const args = step === steps.at(-1) ? rest : []
  if (typeof step === 'function') await step(args)
  else runProgram([...step, ...args])
}
