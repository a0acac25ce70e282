import type { NodePort } from '#renderer/canvas/core/ports/typed-values'
import type { PageIconName } from '#renderer/kit'
import { nodeTypeSettings } from '#renderer/shell'

/** A kind of node that people can put on a canvas. */
export type NodeKind = {
  /** As canvas files have it. */
  type: string
  /** A translation key. */
  label: string
  /** What new ones are called, with a number. A translation key. */
  name: string
  icon: PageIconName
  /** The plain kind whose place it takes in menus, under that one's name. */
  makes?: string
  /** Known before any body has loaded, so that menus can tell what fits a wire. */
  ports: NodePort[]
}

/** The built-in kinds, in the order in which menus offer them. No plug-in takes their place. */
export const nodeKinds: readonly NodeKind[] = [
  {
    type: 'remote-textNode',
    label: '文本',
    name: '文本节点',
    icon: 'nodeText',
    ports: [
      { id: 'in', type: 'target', dataType: 'STRING', label: '文本' },
      { id: 'text', type: 'source', dataType: 'STRING', label: '文本' },
    ],
  },
  {
    type: 'remote-imageNode',
    label: '图片',
    name: '图片节点',
    icon: 'nodeImage',
    ports: [
      { id: 'in', type: 'target', dataType: 'IMAGE', label: '来源图片' },
      { id: 'image', type: 'source', dataType: 'IMAGE', label: '图片输出' },
    ],
  },
  {
    type: 'remote-imageGenerationNode',
    label: '图片生成',
    name: '图片节点',
    makes: 'remote-imageNode',
    icon: 'nodeImageGeneration',
    ports: [
      { id: 'in', type: 'target', dataType: ['IMAGE', 'STRING'], label: '图片、文本输入' },
      { id: 'image', type: 'source', dataType: 'IMAGE', label: '图片输出' },
    ],
  },
  {
    type: 'remote-videoNode',
    label: '视频',
    name: '视频节点',
    icon: 'nodeVideo',
    ports: [{ id: 'video', type: 'source', dataType: 'VIDEO', label: '视频输出' }],
  },
  {
    type: 'remote-clipEditNode',
    label: '剪辑',
    name: '剪辑',
    icon: 'nodeClipEdit',
    ports: [
      { id: 'in', type: 'target', dataType: ['VIDEO'], label: '视频输入' },
      { id: 'video', type: 'source', dataType: 'VIDEO', label: '视频输出' },
    ],
  },
  {
    type: 'remote-audioNode',
    label: '音频',
    name: '音频节点',
    icon: 'nodeAudio',
    ports: [{ id: 'audio', type: 'source', dataType: 'AUDIO', label: '音频输出' }],
  },
]

export const findNodeKind = (type: string | undefined) => nodeKinds.find(kind => kind.type === type)

/** Whether new nodes of the type can be made: it exists, and the settings have it on. */
export const canAddNode = (type: string) =>
  findNodeKind(type) !== undefined && !nodeTypeSettings.value.disabledNodeTypes.includes(type)
