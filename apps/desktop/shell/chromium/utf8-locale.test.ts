/*
 * Checks against the system's own `locale` program when an environment is left alone and when it
 * gets `C.UTF-8`.
 */
import { expect, test } from 'vitest'
import { utf8Locale } from './utf8-locale.ts'

// no system has the locale xx_XX
test.each([
  [{ LANG: 'C.UTF-8' }, {}],
  [{ LANG: 'C' }, { LC_ALL: 'C.UTF-8', LANGUAGE: 'C' }],
  [{ LANG: 'xx_XX.UTF-8' }, { LC_ALL: 'C.UTF-8', LANGUAGE: 'xx_XX' }],
  [
    { LANG: 'C.UTF-8', LC_TIME: 'xx_XX.UTF-8' },
    { LC_ALL: 'C.UTF-8', LANGUAGE: 'C' },
  ],
])('%o gets %o', (env, change) => {
  // Without `PATH` the `locale` program might not be found.
  expect(utf8Locale({ PATH: process.env.PATH, ...env })).toEqual(change)
})
