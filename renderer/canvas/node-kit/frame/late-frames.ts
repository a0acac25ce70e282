import { sameJson } from '#contracts/json'
import type { Size } from '#renderer/canvas/core/graph/box'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { findNodeKind } from '#renderer/canvas/core/kinds/node-kinds'
import type { NodeData } from '#renderer/canvas/core/node/node-data'
import { TEXT_TYPE } from '#renderer/canvas/editing/texts/text-documents'
import { remoteNodeFrameSize } from '#renderer/canvas/node-kit/media/media-size'

/** A card around a picture or a video; that of a picture has its borders counted in its width. */
const mediaFrame =
  (type: string, borders: Size) =>
  (data: NodeData): Size | undefined => {
    const size = remoteNodeFrameSize(type, data)
    return size && { width: size.width + borders.width, height: size.height + borders.height }
  }

/**
 * Kinds whose bodies hold nothing while they are at rest, and how large those are drawn; nothing where that isn't
 * known, or where the body has something to do as soon as it is there.
 */
const restful: Record<string, (data: NodeData, textSize: number) => Size | undefined> = {
  // as tall as one whose text hasn't been read; one without a file may be about to get one
  [TEXT_TYPE]: ({ textPath }, textSize) => (textPath ? { width: 350, height: 10 * textSize + 2 } : undefined),
  'remote-imageNode': mediaFrame('remote-imageNode', { width: 0, height: 2 }),
  'remote-videoNode': mediaFrame('remote-videoNode', { width: 2, height: 2 }),
  'remote-audioNode': ({ outputs }, textSize) =>
    outputs?.audio ? { width: 320, height: 9.875 * textSize + 2 } : undefined,
}

/**
 * The frame of a node that can do without its body for a while; nothing for all others. The user can have the page's
 * text larger than 16 pixels.
 */
export function lateFrame({ type, data }: Pick<GraphNode, 'type' | 'data'>, textSize = 16) {
  const size =
    Object.hasOwn(restful, type) && !data.taskRequestId ? restful[type]!(data, textSize) : undefined
  const { ports } = findNodeKind(type) ?? {}
  // a text gets them with its document; any other would get those of its kind from its body
  const handles = data.handles ?? (type === TEXT_TYPE ? ports : undefined)
  return size && sameJson(handles, ports) ? size : undefined
}
