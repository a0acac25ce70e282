/*
 * Searches nodes by name and id, one page at a time, and describes each hit by its outputs. A page
 * ends when it is full, when enough nodes were looked at, or at the last node. Its cursor tells
 * where the next one starts.
 */
import { failure } from '#contracts/errors'
import type { MentionNode, MentionPage, MentionQuery } from '#renderer/agent-chat'
import { mentionNodeLabel, type MentionedNode } from './mention-node-label.ts'
import { nodeOutputPorts } from './node-outputs.ts'

/**
 * This bounds the work of one call, not its hits: a page may be empty and still have a cursor.
 */
const MOST_LOOKED_AT = 2000

/** One page of the nodes whose name or id holds the query. A cursor holds only while `cursorKey` is the same. */
export function searchMentionNodes(
  nodes: readonly MentionedNode[],
  cursorKey: string,
  { query = '', limit = 20, cursor }: MentionQuery = {},
): MentionPage<MentionNode> {
  const wanted = query.trim().toLocaleLowerCase()
  const most = Math.max(1, Math.min(limit, 50))
  let at = cursor ? offsetOf(cursor, cursorKey, wanted) : 0
  const end = Math.min(nodes.length, at + MOST_LOOKED_AT)
  const items: MentionNode[] = []
  // `at` ends on the first node not looked at, so the next page neither skips nor repeats one.
  for (; at < end && items.length < most; at++) {
    const node = nodes[at]!
    const name = mentionNodeLabel(node)
    if (`${node.id} ${name}`.toLocaleLowerCase().includes(wanted)) items.push(nodeItem(node, name))
  }
  return { items, ...(at < nodes.length && { nextCursor: JSON.stringify([cursorKey, wanted, at]) }) }
}

function offsetOf(cursor: string, cursorKey: string, query: string) {
  // A cursor looks like ["key","cat",2000]. The offset is taken from its end, then the whole is
  // rebuilt and compared, so another key or query fails, as does a malformed cursor.
  const offset = Number(/,(\d{1,15})\]$/.exec(cursor)?.[1] ?? -1)
  if (offset < 0 || cursor !== JSON.stringify([cursorKey, query, offset]))
    throw failure('分页已失效，请重新搜索')
  return offset
}

function nodeItem(node: MentionedNode, name: string): MentionNode {
  const ports = nodeOutputPorts(node)
  const filled = ports.find(({ available }) => available)
  // A port with a picture represents the node best, then one with content, then the first.
  const { dataType = '', thumbnail } = ports.find(port => port.thumbnail) ?? filled ?? ports[0] ?? {}
  return {
    id: node.id,
    name,
    outputCount: ports.length,
    available: filled !== undefined,
    dataType,
    thumbnail,
  }
}
