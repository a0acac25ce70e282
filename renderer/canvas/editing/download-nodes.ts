import { ElMessage } from 'element-plus'
import { workspaceFileReference } from '#contracts/workspace/workspace-reference'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { membersAsRead } from '#renderer/canvas/core/groups/group-frames'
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
  const entries = contents.map(content => ({
    name: entryName(content),
    read: () => content.text ?? files.read(content.path),
  }))
  await saveArchive(`${plainName(name)}.zip`, entries)
}

type Content = { label: unknown; path: string; text?: string }

function nodeContents({ data }: GraphNode): Content[] {
  return Object.values(data.outputs ?? {}).flatMap((output): Content[] => {
    if (!isTypedValue(output)) return []
    const { dataType, value } = output
    if (dataType === 'STRING') return value.trim() ? [{ label: data.label, path: 'x.txt', text: value }] : []
    if (dataType !== 'IMAGE' && dataType !== 'VIDEO' && dataType !== 'AUDIO') return []
    return [{ label: data.label, path: workspaceFileReference(value.url)?.path ?? value.url }]
  })
}

/** After its node, with the ending of its file. */
function entryName({ label, path }: Content) {
  const ending = /\.[\da-z]+$/i.exec(path)?.[0] ?? ''
  const name = plainName(typeof label === 'string' && label ? label : translateUi('未命名节点'))
  return name.toLowerCase().endsWith(ending.toLowerCase()) ? name : name + ending
}

const plainName = (text: string) => text.replace(/[\\/:*?"<>|]/g, '_').trim()
