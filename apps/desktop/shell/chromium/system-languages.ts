import { isLanguageTag } from '#contracts/i18n/languages'

/**
 * The user's languages in their order, as the browser wants them. By itself it knows only those that its own menus
 * speak, and on many systems these are English alone.
 */
export function systemLanguages({ LANGUAGE = '', LC_ALL, LC_MESSAGES, LANG = '' }: NodeJS.ProcessEnv) {
  const locales = [...LANGUAGE.split(':'), LC_ALL || LC_MESSAGES || LANG]
  const tags = locales.map(locale => locale.replace(/[.@].*/, '').replaceAll('_', '-'))
  return [...new Set(tags)].filter(isLanguageTag).join(',')
}
