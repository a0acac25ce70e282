/*
 * Limits a conversation's name to 1–80 UTF-16 units, and translates only the default name when it
 * is shown.
 */
import { NEW_CONVERSATION_NAME } from '#contracts/agent/conversation-ids'
import { translateUi } from '#renderer/i18n'

export const LONGEST_NAME = 80
export const NAME_RULE = '请输入 1–80 个字符的对话名称'

export const isConversationName = (name: string) => name !== '' && name.length <= LONGEST_NAME

export const shownName = (name: string) => (name === NEW_CONVERSATION_NAME ? translateUi(name) : name)
