import { failure } from '#contracts/errors'
import { isRecord, trimmed, type JsonRecord } from '#contracts/json'
import { hasCanvasMarker } from '#creative-core/canvas-document'
import { nodeTextPath } from '#renderer/canvas/core/node/node-asset-paths'
import { nodeDisplayLabel } from '#renderer/canvas/core/node/node-label'
import { filmTitle } from '#renderer/canvas/editing/download-nodes'

const byLabel = new Intl.Collator('zh-CN', { numeric: true })

/** Of a node's data, as it is on the canvas or in a file. */
export function nodeTextOutputs(data: unknown): { id: string; label: string }[] {
  const { handles, outputs } = Object(data)
  const ports =
    Array.isArray(handles) && handles.length
      ? handles.filter(port => port?.type === 'source')
      : Object.entries(Object(outputs)).map(([id, output]) => ({
          id,
          dataType: Object(output).dataType,
          label: id,
        }))
  return ports
    .filter(({ dataType }) => [dataType].flat().includes('STRING'))
    .map(({ id, label }) => ({ id, label: label || id }))
}

/** The nodes of a canvas file that have a text, by name. */
export function canvasTextNodes(canvas: unknown) {
  return nodesIn(canvas)
    .filter(({ data }) => nodeTextOutputs(data).length)
    .map(node => ({
      nodeId: node.id,
      label: nodeDisplayLabel(node),
      file: nodeTextPath(node.id, Object(node.data).textPath),
    }))
    .sort((one, other) => byLabel.compare(one.label, other.label))
}

/** What the films of those nodes are called that have a name, by node. */
export function canvasFilmTitles(canvas: unknown) {
  const titles = nodesIn(canvas).map(({ id, data }) => [id, filmTitle(trimmed(Object(data).label))] as const)
  return new Map(titles.filter(([, title]) => title))
}

function nodesIn(canvas: unknown): { id: string; data?: JsonRecord }[] {
  if (!hasCanvasMarker(canvas) || !Array.isArray(canvas.nodes)) throw failure('不是有效的画布文件')
  return canvas.nodes.filter(node => isRecord(node) && node.id && typeof node.id === 'string')
}
