/*
 * The rows check which variable wins, that charset and modifier are cut off, and that `C` and
 * `POSIX` count as no language.
 */
import { expect, test } from 'vitest'
import { systemLanguages } from './system-languages.ts'

test.each<[NodeJS.ProcessEnv, string]>([
  [{ LANG: 'ru_RU.UTF-8' }, 'ru-RU'],
  [{ LANGUAGE: 'de_AT:ta:en', LANG: 'de_AT.UTF-8' }, 'de-AT,ta,en'],
  [{ LC_ALL: '', LC_MESSAGES: 'ca_ES@valencia', LANG: 'en_US.UTF-8' }, 'ca-ES'],
  [{ LANG: 'C.UTF-8' }, ''],
  [{ LC_ALL: 'POSIX' }, ''],
  [{}, ''],
])('%o speaks “%s”', (env, languages) => expect(systemLanguages(env)).toBe(languages))
