import { buildPage } from './page-build.ts'
import { type Command, findFault, runSideBySide, startProgram } from './programs.ts'
import { startApp } from './start-app.ts'
import { installSystemTools } from './system-tools.ts'

type Step = Command | ((args: string[]) => void | Promise<void>)

const [name = '', ...rest] = process.argv.slice(2)
const own = (command: string): Command => ['node', 'tools/setup/commands.ts', command]

/** Writes the texts that the checks and the build read. */
const joinTexts: Step = ['node', 'tools/i18n/run.ts', 'join']
const checks: Command[] = [
  ['node', 'tools/i18n/run.ts', 'check'],
  ['eslint', '.'],
  ['eslint', '--config', 'tools/setup/promises.config.js', '**/*.ts'],
  ['eslint', '--config', 'tools/setup/promises.config.js', '**/*.vue'],
  ['prettier', '--check', '--log-level=warn', '.'],
  ['vue-tsc', '--noEmit'],
]

/** The tests begin once `needed` is done, while checks still run. The first fault that these find ends the tests. */
const testBesideChecks = (needed: string[], ...vitest: Command): Step[] => [
  joinTexts,
  async () => {
    let tests: ReturnType<typeof startProgram> | undefined
    let sound = true
    const unfinished = new Set(checks.map(check => check.join(' ')))
    const ready = runSideBySide(needed.map(own))
    const checking = checks.map(async check => {
      const fault = await findFault(check)
      unfinished.delete(check.join(' '))
      if (!fault) return
      sound = false
      tests?.kill()
      await Promise.all([ready, tests?.succeeded]) // they may still be writing
      console.error(fault)
    })
    const isReady = await ready
    if (isReady && needed.includes('build')) await buildPage()
    if (isReady && sound) tests = startProgram(vitest)
    void tests?.succeeded.then(
      () => unfinished.size && console.log(`Still checking: ${[...unfinished].join(', ')}`),
    )
    await Promise.all(checking)
    const passed = (await tests?.succeeded) && sound
    console.log(passed ? 'All passed.' : 'Something failed: see above.')
    if (!passed) process.exit(1)
  },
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
  check: [joinTexts, async () => process.exit((await runSideBySide(checks)) ? 0 : 1)],
  tools: [installSystemTools],
  // whoever names files wants their result soon, and may share the tree with others' unfinished work
  test: rest.length
    ? [installSystemTools, buildPage, ['vitest', 'run']]
    : testBesideChecks(['tools', 'build'], 'vitest', 'run'),
  quick: rest.length
    ? [installSystemTools, ['vitest', 'run', '--project', 'node']]
    : testBesideChecks(['tools'], 'vitest', 'run', '--project', 'node'),
}

const steps = commands[name]
if (!steps) throw new Error(`There is no command "${name}".`)
for (const step of steps) {
  const args = step === steps.at(-1) ? rest : []
  if (typeof step === 'function') await step(args)
  else if (!(await startProgram([...step, ...args]).succeeded)) process.exit(1)
}
