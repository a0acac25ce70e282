/** The kinds of node that come with the app, in the order in which lists show them. No plug-in takes their names. */
export const BUILT_IN_NODES = [
  { name: 'textNode', displayName: '文本', group: 'media' },
  { name: 'storyboardNode', displayName: '分镜', group: 'generate' },
  { name: 'imageNode', displayName: '图片', group: 'media' },
  { name: 'videoNode', displayName: '视频', group: 'media' },
  { name: 'audioNode', displayName: '音频', group: 'media' },
  { name: 'imageGenerationNode', displayName: '图片生成', group: 'generate' },
  { name: 'videoGenerationNode', displayName: '视频生成', group: 'generate' },
  { name: 'director3dNode', displayName: '导演台', group: 'generate' },
  { name: 'clipEditNode', displayName: '剪辑', group: 'generate' },
] as const

export const isBuiltInNode = (name: unknown) => BUILT_IN_NODES.some(node => node.name === name)
