import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vitest/config'
import { unsteadyTests } from './tools/setup/unsteady-tests.ts'

const TESTS = '{packages,apps,renderer,tools,tests}/**/*.test.ts'
/** Tests that need a browser or the built page say so in their names: `npm run quick` leaves them out. */
const IN_BROWSER = TESTS.replace('*.test.ts', '*.browser.test.ts')

if (Number(process.versions.node.split('.')[0]) < 24) {
  console.error(
    `The tests need Node 24 or later, and this is ${process.versions.node}. \`npm test -- FILE\` brings its own.`,
  )
  process.exit(1)
}

export default defineConfig({
  plugins: [vue()],
  test: {
    globalSetup: 'tools/i18n/vitest-setup.ts',
    reporters: ['default', unsteadyTests],
    // limits for what hangs, not for what a busy machine makes slow
    testTimeout: 120_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 60_000 } },
    projects: [
      {
        extends: true,
        test: {
          name: 'node',
          include: [TESTS],
          exclude: [IN_BROWSER],
          maxWorkers: '90%',
          sequence: { groupOrder: 0 },
        },
      },
      {
        extends: true,
        test: {
          name: 'browser',
          include: [IN_BROWSER],
          // a test of the whole app keeps nearly two processors busy: its browser, its main process and its cloud
          maxWorkers: '60%',
          sequence: { groupOrder: 1 },
          testTimeout: 400_000, // a walk through half the app
          retry: process.env.CI ? 1 : 0,
        },
      },
    ],
  },
})
