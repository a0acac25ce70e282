import { isRecord, type JsonRecord } from '#contracts/json'
import type { Size } from '#renderer/canvas/core/graph/box'
import type { NodeData } from '#renderer/canvas/core/node/node-data'

/** Image nodes are all this high; their width follows from the picture. */
export const IMAGE_FRAME_HEIGHT = 350
const VIDEO_FRAME = { height: 350, narrowest: 180, widest: 840 }
const RATIO = /^\s*(\d+(?:\.\d+)?)\s*[:/xX×]\s*(\d+(?:\.\d+)?)\s*$/

const sizeOf = (value: unknown, above = 0): Size | undefined => {
  if (!isRecord(value)) return
  const [width, height] = [Number(value.width), Number(value.height)]
  return width > above && height > above ? { width, height } : undefined
}

/** The size of a node's picture or video in its own pixels, kept with the node so that its frame is right at once. */
export const storedMediaPixels = (data: JsonRecord) => sizeOf(data.mediaPixels)

/** The best that is known before the media has been read: at least its proportion. */
export function knownMediaSize(data: JsonRecord) {
  const [, width, height] = RATIO.exec(typeof data.ratio === 'string' ? data.ratio : '') ?? []
  return storedMediaPixels(data) ?? sizeOf({ width, height }) ?? sizeOf(data.mediaExportSize, 2)
}

export function storeMediaPixels(data: JsonRecord, { width, height }: Size) {
  const stored = storedMediaPixels(data)
  if (!(width > 0 && height > 0) || (stored?.width === width && stored.height === height)) return
  data.mediaPixels = { width, height }
}

export function imageFrameSize({ width, height }: Size): Size {
  return { width: (IMAGE_FRAME_HEIGHT * width) / height, height: IMAGE_FRAME_HEIGHT }
}

const MEDIA_PORTS: Record<string, 'image' | 'video'> = {
  'remote-imageNode': 'image',
  'remote-imageGenerationNode': 'image',
  'remote-videoNode': 'video',
  'remote-videoGenerationNode': 'video',
}

/** How large a node with a picture or a video will be once its body has loaded. */
export function remoteNodeFrameSize(type: string, data: NodeData): Size | undefined {
  const port = MEDIA_PORTS[type]
  const media = port && data.outputs?.[port]?.value
  const size = isRecord(media) && media.url ? knownMediaSize(data) : undefined
  if (!size || port === 'video') return size && videoFrameSize(size)
  return { width: imageFrameSize(size).width + 2, height: IMAGE_FRAME_HEIGHT }
}

/** Very wide videos get lower, very tall ones higher than others, so that each can be seen. */
export function videoFrameSize({ width, height }: Size): Size {
  const fitting = (VIDEO_FRAME.height * width) / height
  const frame = Math.min(VIDEO_FRAME.widest, Math.max(VIDEO_FRAME.narrowest, fitting))
  return { width: frame, height: (frame * height) / width }
}
