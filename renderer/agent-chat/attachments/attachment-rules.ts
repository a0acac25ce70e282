import { decodeText } from '#contracts/decode-text'
import { failure } from '#contracts/errors'
import type { DraftAttachment } from '#renderer/agent-chat/drafts/conversation-draft'
import { createWorkspaceFileClient } from '#renderer/files'
import { translateUi } from '#renderer/i18n'

export const MOST_ATTACHMENTS = 20
export const ATTACHABLE = 'image/*,video/*,text/plain'

/** Why a file can't be attached; a message key. */
export function attachmentRefusal({ type, size }: Pick<File, 'type' | 'size'>) {
  if (!/^(image\/|video\/|text\/plain$)/.test(type)) return '只支持图片、视频和纯文本文件'
  if (size === 0 || size > 100 * 2 ** 20) return '附件不能为空且不能超过 100 MB'
  if (type === 'text/plain' && size > 400_000) return '文本附件不能超过 400000 字节'
}

/** A long paste would bury the message, and becomes a file. Nothing for one that fits into the input. */
export function textAttachmentFromPaste(text: string) {
  if (text.length <= 2000 && text.split(/\r\n?|\n/).length <= 30) return undefined
  if (text.length > 100_000) throw failure('文本附件不能超过 100000 字符')
  return new File([text], `${translateUi('粘贴文本')}.txt`, { type: 'text/plain' })
}

export const readAttachedText = async ({ file, path }: DraftAttachment, directory: string) =>
  file ? decodeText(await file.bytes()) : createWorkspaceFileClient(directory).readText(path)

/** What the project gets of a file: of a text, its words in the one encoding that agents read. */
export const storedForm = async (file: File) =>
  file.type === 'text/plain' ? new Blob([decodeText(await file.bytes())], { type: file.type }) : file
