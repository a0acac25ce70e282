import { isWorkspacePath } from '#contracts/workspace/workspace-path'
import { workspaceFileReference, type ReferenceScope } from '#contracts/workspace/workspace-reference'
import { markdownAddresses, type MarkdownAddress } from './markdown-addresses.ts'
import { findMarkdownPath, isAbsoluteAddress } from './markdown-path.ts'

/** A project file that a document shows ("media") or only links to. */
export type MarkdownFileReference = { path: string; kind: MarkdownAddress['kind'] }

/** The project files that a document uses, each once, in the order of the text. */
export function markdownFileReferences(
  text: string,
  documentPath: string,
  scope?: ReferenceScope,
): MarkdownFileReference[] {
  if (!/[[<]/.test(text)) return []
  const kinds = new Map<string, MarkdownFileReference['kind']>()
  for (const { kind, url } of markdownAddresses(text.replace(/^\ufeff/, ''))) {
    const path = projectPath(url, documentPath, scope)
    if (isWorkspacePath(path)) kinds.set(path, kinds.get(path) === 'media' ? 'media' : kind)
  }
  return Array.from(kinds, ([path, kind]) => ({ path, kind }))
}

export function getMarkdownFileReferences(text: string, documentPath: string, scope?: ReferenceScope) {
  return markdownFileReferences(text, documentPath, scope).map(({ path }) => path)
}

function projectPath(url: string, documentPath: string, scope?: ReferenceScope) {
  if (isAbsoluteAddress(url)) {
    const reference = workspaceFileReference(url, scope)
    return reference?.sameScope ? reference.path : undefined
  }
  return findMarkdownPath(url, documentPath)
}
