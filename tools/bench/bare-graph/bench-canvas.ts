const ports = (output: string, dataType: string, [inLabel, outLabel]: string[]) => [
  { id: 'in', type: 'target', dataType, label: inLabel },
  { id: output, type: 'source', dataType, label: outLabel },
]

const text = (index: number) => ({
  type: 'remote-textNode',
  data: {
    label: `Shot ${index}: the fox at dusk`,
    handles: ports('text', 'STRING', ['文本', '文本']),
    outputs: { text: { dataType: 'STRING', value: `The ${index}th shot: a fox crosses the road.` } },
  },
})
const filled = {
  mediaPixels: { width: 640, height: 360 },
  outputs: { image: { dataType: 'IMAGE', value: { url: 'picture.png', mimeType: 'image/png' } } },
}
const picture = (index: number) => ({
  type: 'remote-imageNode',
  data: {
    label: `Picture ${index}`,
    handles: ports('image', 'IMAGE', ['来源图片', '图片输出']),
    ...(index % 3 ? filled : { outputs: {} }),
  },
})
const playing = (kind: 'video' | 'audio', url: string, mimeType: string) => (index: number) => ({
  type: `remote-${kind}Node`,
  data: {
    label: `Take ${index}`,
    handles: ports(kind, kind.toUpperCase(), ['', kind === 'video' ? '视频输出' : '音频输出']).slice(1),
    ...(kind === 'video' && { mediaPixels: filled.mediaPixels }),
    outputs: { [kind]: { dataType: kind.toUpperCase(), value: { url, mimeType } } },
  },
})
const kinds = {
  text,
  image: picture,
  video: playing('video', 'film.mp4', 'video/mp4'),
  audio: playing('audio', 'sound.mp3', 'audio/mpeg'),
}

function kindAt(index: number) {
  if (index % 4 === 3) return 'image'
  if (index % 8 === 1) return 'video'
  return index % 16 === 5 ? 'audio' : 'text'
}
/** Videos and sounds have no input: a wire to one goes to a text beside it. */
function takerAt(index: number, source: number) {
  if (!['video', 'audio'].includes(kindAt(index))) return index
  return source === index - 1 ? index + 1 : index - 1
}

/** Rows of named texts, pictures, videos and sounds, some pictures still empty. Two wires leave each: to the right and down, at the borders back. */
export function benchCanvas(count: number) {
  const side = Math.ceil(Math.sqrt(count))
  const nodes = Array.from({ length: count }, (_, index) => ({
    id: `n${index}`,
    position: { x: (index % side) * 700, y: Math.floor(index / side) * 460 },
    ...kinds[kindAt(index)](index),
  }))
  const edges = nodes.flatMap((node, index) =>
    [
      index % side < side - 1 && index + 1 < count ? index + 1 : index - 1,
      index + side < count ? index + side : index - side,
    ].map(target => ({
      id: `e${index}-${target}`,
      source: node.id,
      sourceHandle: kindAt(index),
      target: `n${takerAt(target, index)}`,
      targetHandle: 'in',
    })),
  )
  return { quorvexCanvas: true, schemaVersion: 1, nodes, edges, viewport: { x: 40, y: 40, zoom: 0.2 } }
}
