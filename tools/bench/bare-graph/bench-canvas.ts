const ports = [
  { id: 'in', type: 'target', dataType: 'STRING' },
  { id: 'text', type: 'source', dataType: 'STRING' },
]

/** A square of text nodes, each joined with its neighbours to the right and below. */
export function benchCanvas(count: number) {
  const side = Math.round(Math.sqrt(count))
  const nodes = Array.from({ length: side * side }, (_, index) => ({
    id: `n${index}`,
    type: 'remote-textNode',
    position: { x: (index % side) * 460, y: Math.floor(index / side) * 260 },
    data: {
      handles: ports,
      outputs: { text: { dataType: 'STRING', value: `The ${index}th shot: a fox crosses the road.` } },
    },
  }))
  const edges = nodes.flatMap((node, index) =>
    [index % side < side - 1 ? index + 1 : -1, index + side]
      .filter(target => nodes[target])
      .map(target => ({
        id: `e${index}-${target}`,
        source: node.id,
        sourceHandle: 'text',
        target: nodes[target]!.id,
        targetHandle: 'in',
      })),
  )
  return { quorvexCanvas: true, schemaVersion: 1, nodes, edges, viewport: { x: 40, y: 40, zoom: 0.25 } }
}
