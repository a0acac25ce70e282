import type { CanvasNode } from '#creative-core/canvas-document'

/** Types as canvases of earlier versions name them; today's have a prefix. */
const EARLIER_TYPES = new Set([
  'textNode',
  'storyboardNode',
  'imageNode',
  'imageGenerationNode',
  'videoGenerationNode',
  'videoNode',
  'audioNode',
  'director3dNode',
])
/** Pictures and videos once also generated; the settings of a node tell whether it did. */
const GENERATING: Record<string, string> = {
  'remote-imageNode': 'remote-imageGenerationNode',
  'remote-videoNode': 'remote-videoGenerationNode',
}

/** Gives the nodes of a canvas from an earlier version today's types, in place. */
export function upgradeNodes(nodes: readonly CanvasNode[]) {
  for (const node of nodes) {
    const { type = '', data = {} } = node
    const generates = typeof data.prompt === 'string' || typeof data.model === 'string'
    if (generates && GENERATING[type]) node.type = GENERATING[type]
    else if (EARLIER_TYPES.has(type)) node.type = `remote-${type}`
  }
}
