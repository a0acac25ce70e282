export { hasInternalErrorDetails } from '#contracts/error-copy/internal-details'
export { msg, type Message, type MessageValues } from '#contracts/i18n/message'
export { listText } from './list-text.ts'
export {
  currentMessageLanguage,
  loadMessageCatalog,
  setMessageLanguage,
  translateFormat,
  translateMessage,
  translateUi,
} from './message-runtime.ts'
export { loadShellCatalog, t, translateShellText, type ShellKey } from './shell-texts.ts'
export { translateUserError, userErrorText } from './user-error-text.ts'
