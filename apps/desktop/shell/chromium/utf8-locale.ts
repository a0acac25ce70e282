import { spawnSync } from 'node:child_process'

/**
 * What a program's environment needs for texts that aren't plain ASCII. Without a UTF-8 locale, or with any that the
 * system lacks, Chromium calls their downloads "download", and zenity shows no dialog of theirs. Menus keep their
 * language.
 */
export function utf8Locale(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const { LC_ALL, LC_CTYPE, LC_MESSAGES, LANG = '', LANGUAGE } = env
  const { stdout, stderr } = spawnSync('locale', ['charmap'], { env, encoding: 'utf8' })
  const charset = stdout || LC_ALL || LC_CTYPE || LANG
  if (/utf-?8/i.test(charset) && !stderr) return {}
  return { LC_ALL: 'C.UTF-8', LANGUAGE: LANGUAGE || (LC_ALL || LC_MESSAGES || LANG).replace(/\..*/, '') }
}
