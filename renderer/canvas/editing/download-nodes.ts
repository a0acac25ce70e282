import { ElMessage } from 'element-plus'
import { workspaceFileReference } from '#contracts/workspace/workspace-reference'
import { canvasTree } from '#creative-core/canvas-groups'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { isTypedValue } from '#renderer/canvas/core/ports/typed-values'
import { translateUi, type WorkspaceFileClient } from '#renderer/shell'
import { readTexts } from './texts/text-documents.ts'

/** Saves all texts and media of nodes, and of what lies in them, as one archive. */
export async function downloadNodes(
  graph: CanvasGraph,
  nodes: readonly GraphNode[],
  files: WorkspaceFileClient,
  name: string,
) {
  const { withMembers, positionOf } = canvasTree(graph.nodes.value)
  const places = new Map(withMembers(nodes).map(node => [node, positionOf(node)]))
  const sorted = [...places.keys()].sort((one, other) => {
    const [from, to] = [places.get(one)!, places.get(other)!]
    return from.y - to.y || from.x - to.x
  })
  await readTexts(graph, sorted)
  const contents = sorted.flatMap(nodeContents)
  if (!contents.length) {
    ElMessage.info(translateUi('分组里还没有可下载的内容'))
    return
  }
  const names = entryNames(contents)
  const { downloadZip } = await import('client-zip')
  const archive = downloadZip(readEntries(contents, names, files)) // stored as it is, read one by one
  saveBlob(await archive.blob(), `${plainName(name)}.zip`)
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

async function* readEntries(
  contents: readonly Content[],
  names: readonly string[],
  files: WorkspaceFileClient,
) {
  for (const [index, { text, path }] of contents.entries())
    yield { name: names[index]!, input: text ?? (await files.read(path)) }
}

/** Names after the nodes, each once: some systems tell names apart only by more than their case. */
export function entryNames(contents: readonly Content[]) {
  const used = new Set<string>()
  return contents.map(({ label, path }) => {
    const ending = /\.[\da-z]+$/i.exec(path)?.[0] ?? ''
    const named = plainName(typeof label === 'string' && label ? label : translateUi('未命名节点'))
    const base = named.toLowerCase().endsWith(ending.toLowerCase())
      ? named.slice(0, named.length - ending.length)
      : named
    let name = base + ending
    for (let number = 2; used.has(name.toLowerCase()); number++) name = `${base} (${number})${ending}`
    used.add(name.toLowerCase())
    return name
  })
}

const plainName = (text: string) => text.replace(/[\\/:*?"<>|]/g, '_').trim()

function saveBlob(blob: Blob, name: string) {
  const link = Object.assign(document.createElement('a'), { href: URL.createObjectURL(blob), download: name })
  link.click()
  URL.revokeObjectURL(link.href)
}
