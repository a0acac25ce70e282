// i18n-ignore-file: models read this
import { recordOf, recordsOf, type JsonRecord } from '#contracts/json'

/** A message as a request or an old file has it: nothing in it can be relied on. */
export type WrittenMessage = { content?: unknown; mentions?: unknown; attachments?: unknown }

/** A user's message as the model reads it: the words, then what they refer to, then their files. */
export function renderChatMessage({ content, mentions, attachments }: WrittenMessage) {
  return [
    String(content ?? '').trim(),
    ...recordsOf(mentions).map(renderMention),
    ...recordsOf(attachments).map(renderAttachment),
  ]
    .filter(Boolean)
    .join('\n\n')
}

function renderMention({ label, source, dataType, value = '' }: JsonRecord) {
  const { nodeName, path } = recordOf(source)
  const shown = typeof value === 'string' ? value : JSON.stringify(value)
  return `【引用：${label || nodeName || path || '引用'}（${dataType || '未知'}）】\n${shown}`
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
