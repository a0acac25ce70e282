import { isRecord } from '#contracts/json'
import { BUILT_IN_NODES } from '#contracts/plugins/built-in-nodes'
import { isNamedById, isPlaceholderLabel } from '#contracts/workspace/placeholder-label'
import { translateUi } from '#renderer/i18n'

export type MentionedNode = { id: string; type?: string; label?: unknown; data?: unknown }

/** The node's own name, or its kind where that name tells a reader nothing. */
export function mentionNodeLabel({ id, type = '', label, data }: MentionedNode) {
  const own = (isRecord(data) ? data.label : undefined) ?? label
  const tells = typeof own === 'string' && !isPlaceholderLabel(own) && !isNamedById(own)
  const name = type.replace(/^remote-/, '') // which older canvases don't have
  const kind = BUILT_IN_NODES.find(node => node.name === name)?.displayName ?? '节点'
  return (tells ? own : `${translateUi(kind)} · ${id.slice(0, 8)}`).slice(0, 255)
}
