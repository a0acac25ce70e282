import { computed } from 'vue'
import { nodeTypeSettings } from '#renderer/app-settings'
import type { Size } from '#renderer/canvas/core/graph/box'
import type { NodePort } from '#renderer/canvas/core/ports/typed-values'
import type { PageIconName } from '#renderer/kit'
import { declaredPorts, isPluginType, pluginKinds } from './plugin-kinds.ts'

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
  /** Its code is large: a canvas opens without it, and shows a placeholder until it is there. */
  lazy?: true
  /** People make one to write in it at once. */
  writes?: true
  /** Of a new one, as it is drawn. */
  size: Size
  /** Known before any body has loaded, so that menus can tell what fits a wire. */
  ports: NodePort[]
}

/** The built-in kinds, in the order in which menus offer them. No plug-in takes their place. */
const builtInKinds: readonly NodeKind[] = [
  {
    type: 'remote-textNode',
    label: '文本',
    name: '文本节点',
    icon: 'nodeText',
    writes: true,
    size: { width: 350, height: 308 },
    ports: [
      { id: 'in', type: 'target', dataType: ['VIDEO', 'IMAGE', 'STRING'], label: '视频、图片、文本输入' },
      { id: 'text', type: 'source', dataType: 'STRING', label: '文本输出' },
    ],
  },
  {
    type: 'remote-storyboardNode',
    label: '分镜',
    name: '分镜',
    icon: 'nodeStoryboard',
    size: { width: 1040, height: 398 },
    ports: [
      { id: 'script', type: 'target', dataType: 'STRING', label: '剧本' },
      { id: 'refs', type: 'target', dataType: ['IMAGE', 'VIDEO', 'AUDIO'], label: '引用素材' },
    ],
  },
  {
    type: 'remote-imageNode',
    label: '图片',
    name: '图片节点',
    icon: 'nodeImage',
    size: { width: 350, height: 350 },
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
    writes: true,
    size: { width: 352, height: 352 },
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
    size: { width: 622, height: 350 },
    ports: [{ id: 'video', type: 'source', dataType: 'VIDEO', label: '视频输出' }],
  },
  {
    type: 'remote-videoGenerationNode',
    label: '视频生成',
    name: '视频节点',
    makes: 'remote-videoNode',
    icon: 'nodeVideoGeneration',
    writes: true,
    size: { width: 624, height: 352 },
    ports: [
      {
        id: 'in',
        type: 'target',
        dataType: ['IMAGE', 'VIDEO', 'AUDIO', 'STRING'],
        label: '图片、视频、音频、文本输入',
      },
      { id: 'video', type: 'source', dataType: 'VIDEO', label: '视频输出' },
    ],
  },
  {
    type: 'remote-director3dNode',
    label: '导演台',
    name: '导演台',
    icon: 'nodeDirector',
    lazy: true,
    size: { width: 320, height: 181 },
    ports: [
      { id: 'in', type: 'target', dataType: ['STRING', 'IMAGE', 'VIDEO'], label: '文本、图片、视频输入' },
    ],
  },
  {
    type: 'remote-clipEditNode',
    label: '剪辑',
    name: '剪辑',
    icon: 'nodeClipEdit',
    size: { width: 480, height: 239 },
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
    size: { width: 320, height: 235 },
    ports: [{ id: 'audio', type: 'source', dataType: 'AUDIO', label: '音频输出' }],
  },
]

/** The built-in kinds, and after them those of the project's plug-ins that are switched on. */
export const nodeKinds = computed((): readonly NodeKind[] => [
  ...builtInKinds,
  ...pluginKinds.listed.map(({ type, label }) => ({
    type,
    label,
    name: label,
    icon: 'plugin' as const,
    size: { width: 350, height: 300 },
    ports: declaredPorts(type),
  })),
])

/** Whoever asks for a built-in kind isn't disturbed when plug-ins come and go. */
export const findNodeKind = (type: string | undefined) =>
  (isPluginType(type) ? nodeKinds.value : builtInKinds).find(kind => kind.type === type)

/** Whether new nodes of the type can be made: it exists, it works, and the settings have it on. */
export const canAddNode = (type: string) =>
  findNodeKind(type) !== undefined &&
  (!isPluginType(type) || (pluginKinds.bodies.has(type) && !pluginKinds.errors.has(type))) &&
  !nodeTypeSettings.value.disabledNodeTypes.includes(type)
