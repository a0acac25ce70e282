import { isRecord } from '#contracts/json'
import { isPlaceholderLabel } from '#contracts/workspace/placeholder-label'
import { translateUi } from '#renderer/i18n'

export type MentionedNode = { id: string; type?: string; label?: unknown; data?: unknown }

/** By the type without its `remote-`, which older canvases don't have. */
const nodeTypeLabels = new Map(
  Object.entries({
    imageNode: '图片',
    imageGenerationNode: '图片生成',
    videoNode: '视频',
    videoGenerationNode: '视频生成',
    audioNode: '音频',
    textNode: '文本',
    storyboardNode: '分镜',
    director3dNode: '导演台',
    clipEditNode: '剪辑',
  }),
)

/** The node's own name, or its kind where that name tells a reader nothing. */
export function mentionNodeLabel({ id, type = '', label, data }: MentionedNode) {
  const own = (isRecord(data) ? data.label : undefined) ?? label
  const tells = typeof own === 'string' && !isPlaceholderLabel(own) && !/^[\da-f]{8}-[\da-f]{4}-/i.test(own)
  const kind = nodeTypeLabels.get(type.replace(/^remote-/, '')) ?? '节点'
  return (tells ? own : `${translateUi(kind)} · ${id.slice(0, 8)}`).slice(0, 255)
}
