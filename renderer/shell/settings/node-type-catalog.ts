/** The kinds of node that the canvas offers, in menu order. */
export const nodeTypeCatalog = [
  { type: 'remote-textNode', label: '文本', group: 'media' },
  { type: 'remote-storyboardNode', label: '分镜', group: 'generate' },
  { type: 'remote-imageNode', label: '图片', group: 'media' },
  { type: 'remote-videoNode', label: '视频', group: 'media' },
  { type: 'remote-audioNode', label: '音频', group: 'media' },
  { type: 'remote-imageGenerationNode', label: '图片生成', group: 'generate' },
  { type: 'remote-videoGenerationNode', label: '视频生成', group: 'generate' },
  { type: 'remote-director3dNode', label: '导演台', group: 'generate' },
  { type: 'remote-clipEditNode', label: '剪辑', group: 'generate' },
] as const
