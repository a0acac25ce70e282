import { computed, reactive, ref, watch } from 'vue'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { useCanvasGraph, useGraphNodeId } from '#renderer/canvas/core/graph/canvas-graph'
import { findNodeKind } from '#renderer/canvas/core/kinds/node-kinds'
import type { NodeOutputs } from '#renderer/canvas/core/node/node-data'
import { useNodeEvent } from '#renderer/canvas/core/node/node-events'
import { isDataTypeCompatible, isTypedValue, type NodePort } from '#renderer/canvas/core/ports/typed-values'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { useFfmpegRunner } from './ffmpeg/use-ffmpeg-runner.ts'
import { updatePortPlaces } from './frame/port-places.ts'
import { useNodeTools } from './functions/node-tools.ts'

export type NodeContextOptions = {
  /** The name of a node that has none of its own, if not its kind's. A translation key. */
  label?: string
  /** Its ports, if not those of its kind. */
  handles?: NodePort[]
  /** What the ports hold at first. */
  outputs?: NodeOutputs
}

export type NodeContext = ReturnType<typeof useNodeContext>

/** The first call in every node's body: its record, its ports and what they hold, and the doors to the canvas. */
export function useNodeContext(options: NodeContextOptions = {}) {
  const graph = useCanvasGraph()
  const id = useGraphNodeId()
  const node = graph.findNode(id)
  if (!node) throw failure('当前组件不属于画布节点')

  const kind = findNodeKind(node.type)
  const { label = kind?.label, handles: declared = kind?.ports ?? [], outputs: initial = {} } = options
  const handles = ref(declared)
  const outputs = reactive<NodeOutputs>({})
  const takeOutputs = (stored: unknown) => {
    if (stored === outputs) return
    for (const port of Object.keys(outputs)) delete outputs[port]
    Object.assign(outputs, initial, fittingOutputs(stored, handles.value, initial))
  }
  watch(() => node.data.outputs, takeOutputs, { immediate: true, flush: 'sync' })

  return {
    id,
    node,
    config: useCanvasService('nodeConfig')(node.type),
    handles,
    outputs,
    nodeEvent: useNodeEvent(id, graph),
    nodeTools: useNodeTools(id, graph),
    ffmpeg: useFfmpegRunner(),
    updateNodeInternals: () => updatePortPlaces(graph, id),
    /** For the frame. */
    nodeProps: computed(() => ({ label: node.data.label || label, handles: handles.value, outputs })),
  }
}

/** Old files and plug-ins may hold values that the ports don't take; those are left out. */
function fittingOutputs(stored: unknown, ports: readonly NodePort[], initial: NodeOutputs) {
  const entries = Object.entries((stored ?? {}) as JsonRecord).filter(([id, output]) => {
    const port = ports.find(candidate => candidate.type === 'source' && candidate.id === id)
    if (!port || !isTypedValue(output) || !isDataTypeCompatible(output.dataType, port.dataType)) return false
    return !initial[id] || initial[id].dataType === output.dataType
  })
  return Object.fromEntries(entries) as NodeOutputs
}
