import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { isTypedValue, type MediaValue } from '#renderer/canvas/core/ports/typed-values'

/** A generation that is still making something for the node. */
const taskFields = ['taskRequestId', 'taskOutputPath', 'taskExtraNodeIds']

/** What the node shows or is about to: work that ends later compares it before it writes its result. */
export const nodeChangeSignature = ({ type, data }: GraphNode) =>
  JSON.stringify([type, mediaOutputs(data.outputs), ...taskFields.map(field => data[field])])

export const holdsMedia = ({ data }: GraphNode) =>
  mediaOutputs(data.outputs).length > 0 || taskFields.some(field => data[field] !== undefined)

function mediaOutputs(outputs: GraphNode['data']['outputs'] = {}) {
  return Object.keys(outputs)
    .sort()
    .flatMap(port => {
      const output = outputs[port]
      if (!isTypedValue(output) || typeof output.value !== 'object') return []
      const { url, mimeType } = output.value as MediaValue
      return [[port, output.dataType, url, mimeType]]
    })
}
