import { isRecord, listOf, recordOf, type JsonRecord } from '#contracts/json'
import { nodeTextFile } from '#contracts/workspace/project-layout'
import { isWorkspacePath } from '#contracts/workspace/workspace-path'
import { workspaceFileReference, type ReferenceScope } from '#contracts/workspace/workspace-reference'
import { canvasTextSnapshotReferences } from './canvas-text-snapshots.ts'
import { markdownFileReferences, type MarkdownFileReference } from './markdown/markdown-references.ts'

/** A project file that a node uses in place. "link" is one that its text only links to. */
export type CanvasFileReference = { nodeId: string; path: string; kind: 'text' | 'model' | 'media' | 'link' }

/** The project files that nodes use, in the order of the nodes. With a scope, files of other projects are left out. */
export function canvasFileReferences(
  nodes: readonly unknown[],
  scope?: ReferenceScope,
): CanvasFileReference[] {
  return nodes.flatMap(node => {
    if (!isRecord(node) || typeof node.id !== 'string' || !node.id || !isRecord(node.data)) return []
    const { id: nodeId, data } = node
    const own = (kind: CanvasFileReference['kind'], values: unknown[]) =>
      values.flatMap(value => {
        const reference = workspaceFileReference(value, scope)
        return reference?.sameScope ? [{ nodeId, path: reference.path, kind }] : []
      })
    return [
      ...own('text', [data.textPath]),
      ...own('model', [data.modelPath, ...copiedModels(data)]),
      ...own('media', heldMedia(data)),
      ...textReferences(nodeId, data, scope).map(reference => ({ nodeId, ...reference })),
      ...own('media', outputsOf(data, mediaTypes).map(urlOf)),
    ]
  })
}

/** A copied director stage names its source's imported models until it has been opened. */
const copiedModels = ({ modelSnapshot }: JsonRecord) =>
  listOf(recordOf(recordOf(modelSnapshot).scene).objectList).map(object => recordOf(object).assetPath)

/** Files that a node's tools keep beside its outputs. */
function heldMedia(data: JsonRecord): unknown[] {
  const outpaint = recordOf(data.preparedOutpaint)
  return [
    urlOf(data.panorama),
    ...(outpaint.version === 1 ? [outpaint.imagePath, outpaint.maskPath, outpaint.sourcePath] : []),
    urlOf(recordOf(recordOf(data.segmentRemakeDraft).source).file),
    ...[data.segmentRemakeRun, ...listOf(data.segmentRemakeHistory)].flatMap(remakeMedia),
  ]
}

function remakeMedia(run: unknown): unknown[] {
  const { source, result, parts, references } = recordOf(run)
  const { images, audios } = recordOf(references)
  return [
    recordOf(source).file,
    result,
    ...listOf(parts).flatMap(part => [recordOf(part).input, recordOf(part).output]),
    ...listOf(images),
    ...listOf(audios),
  ].map(urlOf)
}

const mediaTypes = ['IMAGE', 'MASK', 'VIDEO', 'AUDIO']

function outputsOf(data: JsonRecord, types: string[]): unknown[] {
  return Object.values(recordOf(data.outputs)).flatMap(output => {
    const { dataType, value } = recordOf(output)
    return types.includes(dataType as string) ? [value] : []
  })
}

type TextScan = { key: string; texts: unknown[]; references: MarkdownFileReference[] }

/** Reading markdown is slow beside everything else here, so each node's result is kept while its texts last. */
const scans = new WeakMap<JsonRecord, TextScan>()

function textReferences(nodeId: string, data: JsonRecord, scope?: ReferenceScope) {
  const { textPath, textSnapshot, textSnapshotPath, textSnapshotPaths } = data
  const bodyPath = isWorkspacePath(textPath) ? textPath : nodeTextFile(nodeId)
  const outputs = outputsOf(data, ['STRING']).filter(text => typeof text === 'string')
  if (typeof textSnapshot !== 'string' && !outputs.length) return []
  const key = JSON.stringify([scope, bodyPath, textSnapshotPath, textSnapshotPaths])
  const texts = [textSnapshot, ...outputs]
  const known = scans.get(data)
  if (
    known?.key === key &&
    known.texts.length === texts.length &&
    known.texts.every((text, i) => text === texts[i])
  )
    return known.references

  const references = [
    ...canvasTextSnapshotReferences(data, bodyPath, scope),
    ...outputs.flatMap(text => markdownFileReferences(text, bodyPath, scope)),
  ]
  scans.set(data, { key, texts, references })
  return references
}

const urlOf = (value: unknown) => recordOf(value).url
