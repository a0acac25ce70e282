const ports = [
  { id: 'in', type: 'target', dataType: 'STRING' },
  { id: 'text', type: 'source', dataType: 'STRING' },
]

const text = (index: number) => ({
  type: 'remote-textNode',
  data: {
    handles: ports,
    outputs: { text: { dataType: 'STRING', value: `The ${index}th shot: a fox crosses the road.` } },
  },
})
const picture = {
  type: 'remote-imageNode',
  data: {
    mediaPixels: { width: 640, height: 360 },
    outputs: { image: { dataType: 'IMAGE', value: { url: 'picture.png', mimeType: 'image/png' } } },
  },
}
const isPicture = (index: number) => index % 4 === 3

/** A square of texts and pictures, each joined with its neighbours to the right and below. */
export function benchCanvas(count: number) {
  const side = Math.round(Math.sqrt(count))
  const nodes = Array.from({ length: side * side }, (_, index) => ({
    id: `n${index}`,
    position: { x: (index % side) * 700, y: Math.floor(index / side) * 460 },
    ...(isPicture(index) ? picture : text(index)),
  }))
  const edges = nodes.flatMap((node, index) =>
    [index % side < side - 1 ? index + 1 : -1, index + side]
      .filter(target => nodes[target])
      .map(target => ({
        id: `e${index}-${target}`,
        source: node.id,
        sourceHandle: isPicture(index) ? 'image' : 'text',
        target: nodes[target]!.id,
        targetHandle: 'in',
      })),
  )
  return { quorvexCanvas: true, schemaVersion: 1, nodes, edges, viewport: { x: 40, y: 40, zoom: 0.2 } }
}
