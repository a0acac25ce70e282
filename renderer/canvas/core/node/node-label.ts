import { isNamedById } from '#contracts/workspace/placeholder-label'
import { translateUi } from '#renderer/i18n'

/** The node's own name, or one that tells it from others. */
export function nodeDisplayLabel({
  id,
  data,
  label,
}: {
  id: string
  data?: { label?: unknown }
  label?: unknown
}) {
  const own = [data?.label, label].find(text => typeof text === 'string')?.trim()
  return own && !isNamedById(own) ? own : `${translateUi('未命名节点')} · ${id.slice(0, 8)}`
}
