import { ElMessage } from 'element-plus'
import { knownMimeType } from '#contracts/media/file-extensions'
import { assetDisplayName, safeAssetName, type NamedAsset } from '#contracts/workspace/asset-name'
import { workspaceFileReference } from '#contracts/workspace/workspace-reference'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { membersAsRead } from '#renderer/canvas/core/groups/group-frames'
import { findNodeKind } from '#renderer/canvas/core/kinds/node-kinds'
import { isTypedValue } from '#renderer/canvas/core/ports/typed-values'
import type { WorkspaceFileClient } from '#renderer/files'
import { translateUi } from '#renderer/i18n'
import { saveArchive } from './save-archive.ts'
import { readTexts } from './texts/text-documents.ts'

/** Saves all texts and media of nodes, and of what lies in them, as one archive. */
export async function downloadNodes(
  graph: CanvasGraph,
  nodes: readonly GraphNode[],
  files: WorkspaceFileClient,
  name: string,
) {
  const sorted = membersAsRead(graph.nodes.value, nodes)
  await readTexts(graph, sorted)
  const contents = sorted.flatMap(nodeContents)
  if (!contents.length) {
    ElMessage.info(translateUi('分组里还没有可下载的内容'))
    return
  }
  const { entries } = await files.list()
  const stored = new Map(entries.map(entry => [entry.path, entry]))
  await saveArchive(
    safeAssetName(name, '', 'x.zip'),
    contents.map(content => ({
      name: downloadName(content, stored.get(content.path)),
      read: signal => content.text ?? files.read(content.path, signal),
    })),
  )
}

type Content = { label: string; type?: string; path: string; mime: string; text?: string }

function nodeContents({ type, data }: GraphNode): Content[] {
  const label = typeof data.label === 'string' && data.label ? data.label : translateUi('未命名节点')
  return Object.values(data.outputs ?? {}).flatMap((output): Content[] => {
    if (!isTypedValue(output)) return []
    const { dataType, value } = output
    if (dataType === 'STRING') return value.trim() ? [{ label, path: 'x.txt', mime: '', text: value }] : []
    if (dataType !== 'IMAGE' && dataType !== 'VIDEO' && dataType !== 'AUDIO') return []
    const path = workspaceFileReference(value.url)?.path ?? value.url
    return [{ label, type, path, mime: value.mimeType }]
  })
}

/**
 * What a node's file is called: a picture has a name of its own, all else that of its node. But a film or sound that was
 * uploaded keeps the name it came with where the node is only called after a file, perhaps an earlier one, or after what
 * it generates.
 */
export function downloadName({ label, type, path, mime }: Omit<Content, 'text'>, stored?: NamedAsset) {
  const isUploaded = Boolean(stored?.originalName)
  const isTitled = !knownMimeType(label) && !findNodeKind(type ?? '')?.makes
  if (stored && (mime.startsWith('image/') || (isUploaded && !isTitled)))
    return assetDisplayName(stored, label)
  return safeAssetName(filmTitle(label), mime, path)
}

/** The name of a storyboard's cut says that it is one. Its film isn't. */
export function filmTitle(label: string) {
  const ending = ` · ${translateUi('剪辑')}`
  return label.endsWith(ending) ? label.slice(0, -ending.length) : label
}
