/** Texts in the language of the page. */

export { formatMinutes, formatSeconds, formatSecondsRange, secondsUnit } from './format-seconds.ts'
export { followLanguage, languageOfAddress, requestLanguage } from './language.ts'
export { listText } from './list-text.ts'
export {
  currentMessageLanguage,
  loadMessageCatalog,
  messageCatalog,
  setMessageLanguage,
  translateEither,
  translateFormat,
  translateMessage,
  translateUi,
} from './message-runtime.ts'
export { loadShellCatalog, type ShellKey, t } from './shell-texts.ts'
export { translateUserError, userErrorText } from './user-error-text.ts'
