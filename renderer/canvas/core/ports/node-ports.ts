import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import type { NodePort } from './typed-values.ts'

/** The ports that a node declares, from its own data: plug-ins and old files may hold anything there. */
export function nodePorts(node: Pick<GraphNode, 'data'> | undefined, type: NodePort['type']): NodePort[] {
  const ports: unknown = node?.data?.handles
  return Array.isArray(ports) ? ports.filter(port => port?.type === type) : []
}

export const findPort = (
  node: Pick<GraphNode, 'data'> | undefined,
  type: NodePort['type'],
  id: string | null | undefined,
) => nodePorts(node, type).find(port => port.id === id)
