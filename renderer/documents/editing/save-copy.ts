import { isMarkdownFile } from '#contracts/workspace/workspace-path'
import { beginWork, type DocumentScope } from '#renderer/documents/document-scope'
import { normalizeDocumentPath, type DocumentResource } from '#renderer/documents/resources'
import { translateUi } from '#renderer/i18n'
import { writeNewFile } from './file-text.ts'
import type { OpenDocument } from './open-document.ts'

/** Writes the text to a new file, with its links as they are seen from there. */
export async function saveDocumentCopy(
  scope: DocumentScope,
  document: OpenDocument,
  wanted: string,
  signal: AbortSignal,
) {
  const { step } = beginWork(scope, signal)
  const target = normalizeDocumentPath(wanted)
  const { resource, text, sourcePath } = document.context
  let copy = text
  if ((resource.kind === 'canvasNode' || isMarkdownFile(resource.path)) && isMarkdownFile(target)) {
    const { rebaseMarkdownPaths } = await step(import('#creative-core/markdown/markdown-rebase'))
    copy = rebaseMarkdownPaths(text, sourcePath, target)
  }
  await step(writeNewFile(scope, target, copy, signal))
  return { recovered: await document.acknowledgeSavedCopy(text) }
}

export function copyNameFor({ kind, path, label }: DocumentResource) {
  const copy = ` ${translateUi('副本')}`
  if (kind === 'file') return path.replace(/(\.[^./]*)?$/, suffix => copy + suffix)
  const name = [...label.replace(/[\\/:*?"<>|\p{Cc}]/gu, '_').trim()].slice(0, 60).join('')
  return `${name || translateUi('文本')}${copy}.md`
}
