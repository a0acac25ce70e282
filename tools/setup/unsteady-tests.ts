import type { Reporter } from 'vitest/node'

/** Names the tests that passed only at their second try: each is to be mended at the next opportunity. */
export const unsteadyTests: Reporter = {
  onTestRunEnd(modules) {
    const names = modules
      .flatMap(module => [...module.children.allTests()])
      .filter(test => test.diagnostic()?.flaky)
      .map(test => `  ${test.module.relativeModuleId} > ${test.fullName}`)
    if (names.length) console.log(['Unsteady', ...names].join('\n'))
  },
}
