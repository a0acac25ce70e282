import { isRecord, type JsonRecord } from '#contracts/json'
import { nodeOf, nodeTextFile } from '#contracts/workspace/project-layout'
import { hasUrlScheme, isWorkspacePath } from '#contracts/workspace/workspace-path'
import type { ReferenceScope } from '#contracts/workspace/workspace-reference'
import { markdownFileReferences, type MarkdownFileReference } from './markdown/markdown-references.ts'

// A copied text node carries its text in `textSnapshot` until the text is written to the copy's own file. The text
// still holds links as seen from `textSnapshotPath`; `textSnapshotPaths` says where those between copied texts lead.

/** Where a text node keeps its text. */
function canonicalNodeTextPath(nodeId: string) {
  const path = nodeTextFile(nodeId)
  if (!isTextBodyPath(path)) throw invalid()
  return path
}

export function canvasTextSnapshotPaths({ textSnapshotPaths: paths }: JsonRecord): Map<string, string> {
  if (paths === undefined) return new Map()
  if (!isRecord(paths) || !Object.entries(paths).flat().every(isTextBodyPath)) throw invalid()
  return new Map(Object.entries(paths as Record<string, string>))
}

/** The files that a copied text uses. `bodyPath` is where the copy's text will be. */
export function canvasTextSnapshotReferences(
  data: JsonRecord,
  bodyPath: string,
  scope?: ReferenceScope,
): MarkdownFileReference[] {
  const { textSnapshot: text, textSnapshotPath } = data
  if (typeof text !== 'string') return []
  const source = isWorkspacePath(textSnapshotPath) ? textSnapshotPath : bodyPath
  const moved = canvasTextSnapshotPaths(data)
  return markdownFileReferences(text, source, scope).map(({ path, kind }) => ({
    path: kind === 'media' ? path : (moved.get(path) ?? (path === source ? bodyPath : path)),
    kind,
  }))
}

type CopiedNode = { id: string; type?: string; data?: JsonRecord }

/**
 * Makes copied text nodes independent of their originals, in place. `copies` leads from the ids that were copied to
 * those of the copies. Fails before any node is changed.
 */
export function remapCanvasTextSnapshots(
  nodes: readonly CopiedNode[],
  copies: ReadonlyMap<string, string>,
  scope?: ReferenceScope,
) {
  const originals = new Map(Array.from(copies, ([original, copy]) => [copy, original]))
  const texts = nodes
    .filter(node => node.type === 'remote-textNode')
    .map(node => readCopy(node, originals.get(node.id)))
  const links = texts.map(text => copiedLinks(text, texts, scope))
  texts.forEach((text, index) => writeCopy(text, links[index]!))
}

type TextCopy = {
  data: JsonRecord
  text: string
  /** The document from which the text's links are seen. */
  source: string
  oldBody: string
  newBody: string
}

function readCopy({ id, data }: CopiedNode, original: string | undefined): TextCopy {
  const snapshot = data?.textSnapshot
  if (!data || original === undefined || (snapshot !== undefined && typeof snapshot !== 'string'))
    throw invalid()
  const text = snapshot ?? textOutput(data) ?? (data.textPath ? undefined : '')
  if (text === undefined) throw new Error('文本节点尚未读取正文，请加载后重新复制')
  const oldBody = canonicalNodeTextPath(original)
  const source = data.textSnapshotPath ?? oldBody
  if (!isWorkspacePath(source) || hasUrlScheme(source)) throw invalid()
  return { data, text, source, oldBody, newBody: canonicalNodeTextPath(id) }
}

function copiedLinks(copy: TextCopy, all: readonly TextCopy[], scope?: ReferenceScope): [string, string][] {
  const known = canvasTextSnapshotPaths(copy.data)
  const copyOf = (body: string) => all.find(({ oldBody }) => oldBody === body)?.newBody
  return markdownFileReferences(copy.text, copy.source, scope)
    .filter(({ path, kind }) => kind === 'link' && isTextBodyPath(path))
    .map(({ path }): [string, string] => {
      const earlier = known.get(path)
      if (earlier !== undefined) return [path, copyOf(earlier) ?? earlier]
      if (path === copy.source) return [path, copy.newBody]
      return [path, copyOf(path) ?? onlyCopyFrom(path, all) ?? path]
    })
    .filter(([from, to]) => from !== to)
}

/** Texts that were copies themselves are linked to by where they came from. */
function onlyCopyFrom(source: string, all: readonly TextCopy[]) {
  const bodies = new Set(all.filter(copy => copy.source === source).map(copy => copy.newBody))
  if (bodies.size > 1) throw new Error('文本副本的正文来源不明确，请等待节点加载后重新复制')
  return [...bodies][0]
}

function writeCopy({ data, text, source }: TextCopy, links: [string, string][]) {
  data.textSnapshot = text
  data.textSnapshotPath = source
  delete data.textPath
  if (links.length) data.textSnapshotPaths = Object.fromEntries(links)
  else delete data.textSnapshotPaths
  if (textOutput(data) === undefined) return
  const { text: _text, ...outputs } = data.outputs as JsonRecord
  data.outputs = outputs
}

function textOutput({ outputs }: JsonRecord) {
  const output = isRecord(outputs) ? outputs.text : undefined
  const value = isRecord(output) && output.dataType === 'STRING' ? output.value : undefined
  return typeof value === 'string' ? value : undefined
}

function isTextBodyPath(path: unknown) {
  return isWorkspacePath(path) && path === nodeTextFile(nodeOf(path) ?? '')
}

const invalid = () => new Error('文本副本的正文路径映射无效，请重新复制')
