/**
 * Builds a canvas document as plain data with nothing random in it, so the same count gives the
 * same graph on each run. An index alone settles a node's kind, place and wires: `kindAt` picks
 * the builder out of `kinds`, and `takerAt` turns away wires that would end at a node without an
 * input. Handle ids equal the kind names, which is how a wire's `sourceHandle` finds its port.
 */
const ports = (output: string, dataType: string, [inLabel, outLabel]: string[]) => [
  { id: 'in', type: 'target', dataType, label: inLabel },
  { id: output, type: 'source', dataType, label: outLabel },
]

const text = (index: number) => ({
  type: 'remote-textNode',
  data: {
    label: `Shot ${index}: the fox at dusk`,
    handles: [
      { id: 'in', type: 'target', dataType: ['VIDEO', 'IMAGE', 'STRING'], label: '视频、图片、文本输入' },
      { id: 'text', type: 'source', dataType: 'STRING', label: '文本输出' },
    ],
    outputs: {},
    textPath: `assets/n${index}/content.md`,
  },
})
const storyboard = () => ({
  type: 'remote-storyboardNode',
  data: {
    label: 'The fox',
    handles: [
      { id: 'script', type: 'target', dataType: 'STRING', label: '剧本' },
      { id: 'refs', type: 'target', dataType: ['IMAGE', 'VIDEO', 'AUDIO'], label: '引用素材' },
    ],
    outputs: {},
    storyboard: { shots: Array.from({ length: 20 }, (_, at) => ({ id: `s${at}`, description: 'A fox' })) },
  },
})
const filled = {
  mediaPixels: { width: 640, height: 360 },
  outputs: { image: { dataType: 'IMAGE', value: { url: 'picture.png', mimeType: 'image/png' } } },
}
/**
 * Spreads the shared `filled` unless three divides the index: of the first pictures, 7 and 11 are
 * filled while 3 and 15 stay empty.
 */
const picture = (index: number) => ({
  type: 'remote-imageNode',
  data: {
    label: `Picture ${index}`,
    handles: ports('image', 'IMAGE', ['来源图片', '图片输出']),
    ...(index % 3 ? filled : { outputs: {} }),
  },
})
/**
 * The empty label belongs to the `in` port, which `slice(1)` drops again, so only the output is
 * left.
 */
const playing = (kind: 'video' | 'audio', url: string, mimeType: string) => (index: number) => ({
  type: `remote-${kind}Node`,
  data: {
    label: `Take ${index}`,
    handles: ports(kind, kind.toUpperCase(), ['', kind === 'video' ? '视频输出' : '音频输出']).slice(1),
    ...(kind === 'video' && { mediaPixels: filled.mediaPixels }),
    outputs: { [kind]: { dataType: kind.toUpperCase(), value: { url, mimeType } } },
  },
})
const film = playing('video', 'film.mp4', 'video/mp4')
/**
 * `handles` has to follow the spread to override it; being undefined, it is left out when the
 * canvas is written as JSON.
 */
const generated = (index: number) => ({
  type: 'remote-videoGenerationNode',
  data: { ...film(index).data, handles: undefined, prompt: 'A fox crosses the road' },
})
const kinds = {
  text,
  image: picture,
  video: (index: number) => (index % 16 === 1 ? generated : film)(index),
  audio: playing('audio', 'sound.mp3', 'audio/mpeg'),
}

/**
 * Sixteen nodes in a row hold nine texts, four pictures, two videos and one sound. Videos and
 * sounds leave a remainder of 1 when divided by 4, so both their neighbours are texts, on which
 * `takerAt` relies.
 */
function kindAt(index: number) {
  if (index % 4 === 3) return 'image'
  if (index % 8 === 1) return 'video'
  return index % 16 === 5 ? 'audio' : 'text'
}
/** Videos and sounds have no input: a wire to one goes to a text beside it. */
function takerAt(index: number, source: number) {
  // A wire from 0 to video 1 goes on to 2, because going back would tie node 0 to itself; one from
  // 21 to 41 goes to 40. The text after exists as long as the last node is no video or sound, as
  // with counts divisible by four.
  if (!['video', 'audio'].includes(kindAt(index))) return index
  return source === index - 1 ? index + 1 : index - 1
}

/** Rows of named texts, pictures, videos and sounds, some pictures still empty. Two wires leave each: to the right and down, at the borders back. */
export function benchCanvas(count: number) {
  // For 1,000 nodes the side is 32 and the last row holds 8. Node 999 has nothing to its right or
  // below, so its wires go back to 998 and up to 967.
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
  // Comes on top of `count` and has no wires, so whoever counts nodes must expect one more.
  const board = { id: 'board', position: { x: 0, y: -700 }, ...storyboard() }
  return {
    quorvexCanvas: true,
    schemaVersion: 1,
    nodes: [...nodes, board],
    edges,
    viewport: { x: 40, y: 40, zoom: 0.2 },
  }
}
