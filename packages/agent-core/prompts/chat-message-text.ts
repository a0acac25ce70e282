// i18n-ignore-file: models read this
import { recordOf, recordsOf, type JsonRecord } from '#contracts/json'

/** A message as a request or an old file has it: nothing in it can be relied on. */
export type WrittenMessage = { content?: unknown; mentions?: unknown; attachments?: unknown }

/** A user's message as the model reads it: the words, then what they refer to, then their files. */
export function renderChatMessage({ content, mentions, attachments }: WrittenMessage) {
  const named = withNames(recordsOf(mentions))
  return [
    String(content ?? '')
      .replace(/\{\{mention:([^{}]+)\}\}/g, (token, id) => {
        const mention = named.find(each => each.id === id)
        return mention ? `「${mention.name}」` : token
      })
      .trim(),
    ...named.map(renderMention),
    ...recordsOf(attachments).map(renderAttachment),
  ]
    .filter(Boolean)
    .join('\n\n')
}

/** What a mention is called in the words and above its content; two of one name are told apart by a number. */
function withNames(mentions: JsonRecord[]) {
  const seen = new Map<string, number>()
  return mentions.map(mention => {
    const { nodeName, path } = recordOf(mention.source)
    const name = String(mention.label || nodeName || path || '引用')
    const count = (seen.get(name) ?? 0) + 1
    seen.set(name, count)
    return { ...mention, id: mention.id, name: count > 1 ? `${name} (${count})` : name }
  })
}

function renderMention({ name, dataType, value = '' }: JsonRecord) {
  const { url } = recordOf(value)
  const shown = typeof value === 'string' ? value : JSON.stringify(value)
  const told =
    dataType === 'FILE' && url ? `路径：${url}\n需要查看时请用 readWorkspaceFile 分段读取。` : shown
  return `【引用：${name}（${dataType || '未知'}）】\n${told}`
}

function renderAttachment({ name, path, mimeType, mime, text }: JsonRecord) {
  const type = mimeType || mime
  const content = String(text ?? '').trim()
  const lines = [path && `路径：${path}`, type && `类型：${type}`, content && `内容：${content}`].filter(
    Boolean,
  )
  const told =
    lines.join('\n') || '附件已上传到当前工作区；需要查看时请使用 readWorkspaceFile 或 probeMedia。'
  return `【附件：${name || '文件'}】\n${told}`
}

/** Stands for the result of a tool of which an old file kept only how it ended. */
export const toolStatusText = (status: string) => `工具状态：${status}`
