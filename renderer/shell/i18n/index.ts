export { msg, type Message, type MessageValues } from '#contracts/i18n/message'
export * from './message-runtime.ts'
