import type { AgentMention } from '#contracts/agent/chat-message'
import { itemText, type PromptItem, type PromptModel } from '#creative-core/prompt-model'
import {
  mentionChipName,
  mentionToken,
  splitMentionTokens,
} from '#renderer/agent-chat/mentions/mention-texts'

/** What the input holds, as the text of a message. */
export const composerText = (lines: PromptModel) =>
  lines
    .map(line =>
      line.map(item => (item.type === 'Mention' ? mentionToken(item.id) : itemText(item))).join(''),
    )
    .join('\n')
    .replace(/[\ufeff\u200b]/g, '')

export const composerLinesFromText = (text: string, mentions: readonly AgentMention[]): PromptModel =>
  text
    .split('\n')
    .map(line =>
      splitMentionTokens(line, mentions).map(({ text, mention }) =>
        mention ? chipOf(mention) : { type: 'Write', text },
      ),
    )

export const chipOf = (mention: AgentMention): PromptItem => ({
  type: 'Mention',
  id: mention.id,
  name: mentionChipName(mention),
})

/** What is being typed after an "@" that begins a word; an e-mail address has none. */
export const detectMentionQuery = (beforeCaret: string) => /(?:^|[^\w@])@([^\s@]*)$/.exec(beforeCaret)?.[1]
