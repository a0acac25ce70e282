/*
 * Describes what the mention menu asks of its surroundings: lists of canvases, nodes, outputs and
 * assets to walk through, and two calls that turn a final choice into a mention. Nodes and assets
 * come in pages and take a search text; canvases and outputs come whole.
 */
import type { AgentMention } from '#contracts/agent/chat-message'
import type { MentionAssetItem } from '#contracts/agent/conversation-requests'

/** Where the chat finds what can be mentioned. The canvas gives it. */
export type MentionPicker = {
  /** The canvas in front; empty while there is none. */
  currentCanvasId: () => string
  canvases: (asked?: Asked) => Promise<{ id: string; name: string }[]>
  nodes: (asked: Asked<{ canvasId: string } & MentionQuery>) => Promise<MentionPage<MentionNode>>
  outputs: (asked: Asked<{ canvasId: string; nodeId: string }>) => Promise<MentionOutput[]>
  assets: (asked: Asked<{ path?: string } & MentionQuery>) => Promise<MentionPage<MentionAssetItem>>
  selectCanvas: (
    asked: Asked<{ canvasId: string; nodeId: string; outputId: string }>,
  ) => Promise<AgentMention>
  selectAsset: (asked: Asked<{ path: string }>) => Promise<AgentMention>
}

/**
 * Adds an optional signal to a question, by which the asker can call it off.
 */
type Asked<What = object> = What & { signal?: AbortSignal }
export type MentionQuery = { query?: string; limit?: number; cursor?: string }
/**
 * A page may be empty and still have a nextCursor; the menu then reads on. Without a nextCursor
 * the list has ended.
 */
export type MentionPage<Item> = { items: Item[]; nextCursor?: string }

export type MentionThumbnail = { url: string; mimeType: string }

/**
 * What nodes and outputs have in common.
 */
type Mentionable = {
  id: string
  name: string
  dataType: string
  /** It has content now. */
  available: boolean
  thumbnail?: MentionThumbnail
}
export type MentionNode = Mentionable & { outputCount: number }
export type MentionOutput = Mentionable & { preview: string }
