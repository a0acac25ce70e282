import { useCanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { useCanvasWork, type CanvasWorkOptions } from '#renderer/canvas/core/services/canvas-work'
import { showNodes } from './show-nodes.ts'
import { useNewMediaBlock, type NewMedia, type NewMediaBlock } from './use-new-media-block.ts'

export type NewMediaNode = NewMedia &
  Pick<NewMediaBlock, 'beside' | 'place' | 'connectFrom'> & {
    /** What else must stay as it is until the node is there. */
    work?: CanvasWorkOptions
  }

/** Makes one image, video or audio node out of bytes, beside its source, and shows it. */
export function useNewMediaNodes() {
  const graph = useCanvasGraph()
  const beginWork = useCanvasWork()
  const addBlock = useNewMediaBlock()

  return async ({ beside, place, connectFrom, work: watched, ...media }: NewMediaNode) => {
    const work = beginWork({ ...watched, nodes: [beside, ...(watched?.nodes ?? [])] })
    const { nodeIds } = await addBlock(work, { media: [media], beside, place, connectFrom })
    await showNodes(graph, nodeIds)
    return nodeIds[0]!
  }
}
