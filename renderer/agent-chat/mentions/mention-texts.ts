import type { AgentMention } from '#contracts/agent/chat-message'
import { msg } from '#contracts/i18n/message'
import { isNamedById } from '#contracts/workspace/placeholder-label'
import type { AgentPendingInput } from '#renderer/agent-chat/drafts/conversation-draft'
import { translateUi } from '#renderer/i18n'
import type { MentionThumbnail } from './mention-picker.ts'

export const MOST_MENTIONS = 20
export const TOO_MANY_MENTIONS = '每条消息最多提及 20 个输出或素材'

export const mentionToken = (id: string) => `{{mention:${id}}}`

const TOKEN = /(\{\{mention:[^{}]+\}\})/

/** A text in pieces, each token with the mention that it stands for. */
export const splitMentionTokens = (text: string, mentions: readonly AgentMention[] = []) =>
  text
    .split(TOKEN)
    .filter(Boolean)
    .map(text => ({ text, mention: mentions.find(({ id }) => mentionToken(id) === text) }))

/** A file that is named by its id is called by what it is. `type` is a data type or a MIME type. */
export function readableName(name: string, type: string) {
  if (!isNamedById(name)) return name
  const words = [
    [/^(image|mask)/i, '图片'],
    [/^video/i, '视频'],
    [/^audio/i, '音频'],
  ] as const
  return translateUi(words.find(([kind]) => kind.test(type))?.[1] ?? '文件')
}

export const mentionDisplayLabel = ({ label, source, dataType }: AgentMention) =>
  source.kind === 'asset' ? readableName(label, dataType) : label

export function mentionChipName(mention: AgentMention) {
  const place = mention.source.kind === 'asset' ? translateUi('工作区素材') : mention.source.canvasName
  return `${place} / ${mentionDisplayLabel(mention)}`
}

/** Where exactly it comes from. */
export function mentionSourceLine(mention: AgentMention) {
  const { source } = mention
  return source.kind === 'asset'
    ? `${translateUi(msg`工作区素材 / ${mentionDisplayLabel(mention)}`)}\n${source.path}`
    : translateUi(msg`${source.canvasName} / ${source.nodeName} / ${source.outputName}（${source.nodeId}）`)
}

export const hasPicture = (dataType: string) => ['IMAGE', 'MASK', 'VIDEO'].includes(dataType)

export const mentionThumbnailSource = ({ dataType, value }: AgentMention): MentionThumbnail | undefined =>
  hasPicture(dataType) && typeof value === 'object' ? value : undefined

/** A message as plain text, for the clipboard and for names. */
export const mentionDisplayText = (text: string, mentions?: readonly AgentMention[]) =>
  splitMentionTokens(text, mentions)
    .map(({ text, mention }) => (mention ? `@${mentionChipName(mention)}` : text))
    .join('')

type InputWords = Pick<AgentPendingInput, 'prompt' | 'mentions' | 'attachments'>

export const inputPreview = ({ prompt, mentions, attachments }: InputWords) =>
  mentionDisplayText(prompt, mentions) || attachments[0]?.name || ''

/** By which the user knows a message again. */
export const inputTitle = (input: InputWords) => inputPreview(input).trim().split('\n')[0]!.slice(0, 80)
