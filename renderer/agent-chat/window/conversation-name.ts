import { NEW_CONVERSATION_NAME } from '#contracts/agent/conversation-ids'
import { translateUi } from '#renderer/shell'

export const LONGEST_NAME = 80
export const NAME_RULE = '请输入 1–80 个字符的对话名称'

export const isConversationName = (name: string) => name !== '' && name.length <= LONGEST_NAME

/** The server names a conversation after its first message as it stands, tokens of mentions included. */
export const shownName = (name: string) =>
  name === NEW_CONVERSATION_NAME ? translateUi(name) : name.replace(/\{\{mention:[^{}]*\}{0,2}/g, '@…')
