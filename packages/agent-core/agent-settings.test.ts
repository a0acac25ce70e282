/*
 * Checks which source wins for the context window: a positive known size, then a positive
 * environment value, then the default.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { resolveContextWindow } from './agent-settings.ts'

afterEach(() => void vi.unstubAllEnvs())

test.each([
  [500, '200000', 500],
  [0, '200000', 200_000],
  [undefined, '-1', 1_000_000],
])('a context window of %s with %s in the environment is %s', (known, set, window) => {
  vi.stubEnv('KVT_TEXT_CONTEXT_WINDOW', set)
  expect(resolveContextWindow(known)).toBe(window)
})
