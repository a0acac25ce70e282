import { failure, statusOf } from '#contracts/errors'
import { mayBeCanvas } from '#contracts/workspace/project-layout'
import { hasCanvasHeader, validCanvas } from '#creative-core/canvas-document'
import type { DocumentScope } from '#renderer/documents/document-scope'

/** A file's text, and what has to be known to write it back unharmed. */
export type FileText = {
  text: string
  revision: string
  /** Its byte order mark, if it has one. */
  mark: string
  isUtf8: boolean
}

export const notUtf8 = () => failure('此文件不是 UTF-8 编码，为避免损坏内容，只能查看')

export async function readFileText({ files }: DocumentScope, path: string, signal?: AbortSignal) {
  const { bytes, revision } = await files.readBytesSnapshot(path, signal).catch(async error => {
    if (statusOf(error) !== 404) throw error
    await files.stat(path, signal) // fails where there is no such file
    throw failure('这个文件的内容已丢失，只剩下名称。恢复备份后可以再打开，也可以删除它', 404)
  })
  try {
    const whole = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
    const mark = whole.startsWith('\ufeff') ? '\ufeff' : ''
    return { text: whole.slice(mark.length), revision, mark, isUtf8: true }
  } catch {
    return { text: new TextDecoder().decode(bytes), revision, mark: '', isUtf8: false }
  }
}

/** Refuses with 409 when the file is no longer the one that was `read`. */
export async function writeFileText(scope: DocumentScope, path: string, read: FileText, text: string) {
  if (!read.isUtf8) throw notUtf8()
  const isCanvas = mayBeCanvas(path) && hasCanvasHeader(read.text.slice(0, 4096))
  if (isCanvas && !holdsCanvas(text)) throw failure('画布文件格式无效', 409)
  const revision = await scope.files.writeText(path, read.mark + text, read.revision)
  scope.host.fileWritten(path)
  return { ...read, text, revision }
}

/** Never over another file. */
export async function writeNewFile(
  { files }: DocumentScope,
  path: string,
  text: string,
  signal: AbortSignal,
) {
  try {
    await files.write(path, text, true, signal)
  } catch (error) {
    throw statusOf(error) === 409 ? failure('已有同名文件，请换个名称', 409) : error
  }
}

function holdsCanvas(text: string) {
  try {
    return hasCanvasHeader(text.slice(0, 4096)) && validCanvas(JSON.parse(text))
  } catch {
    return false
  }
}
