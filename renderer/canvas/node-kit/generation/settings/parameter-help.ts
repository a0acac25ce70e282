import { translateUi } from '#renderer/i18n'

/** What the settings of a generation do, by their keys. */
const help: Record<string, string> = {
  seed: '-1 表示每次随机；固定整数可用于同一提示词和参考素材下做对比，但视频仍不保证逐帧完全一致。',
  returnLastFrame: '额外返回视频最后一帧图片，适合接到下一段视频的首帧或图片参考；不会裁剪视频。',
  outputFormat: '只改变文件封装格式：MP4 兼容性更好，MOV 更适合部分剪辑流程；不等于更高清。',
  cameraFixed: '要求模型尽量减少镜头运动；这是生成约束，不保证绝对静止。',
  creativeMode: '模型提供的质量、速度或成本档位；节省模式通常更快或更省，但可能牺牲细节。',
  draft: '草稿/快速预览模式；适合先看方向，不适合作为最终交付。',
  rawPrompt: '减少提示词改写，让模型尽量按原文执行；不代表一定更准确。',
  webSearch: '仅在模型支持联网搜索且没有图片、视频或音频参考时使用。',
  serviceTier: '模型服务档位；只有当前模型声明支持时才会生效。',
  format: '图片文件封装格式；PNG 适合透明背景，JPEG 通常更小。',
  inputFidelity: '控制模型保留参考图结构和细节的程度；越高通常越贴近参考图。',
  optimizePrompt: '让平台先优化提示词；适合表达不完整时使用，可能改变原句侧重点。',
}

export const parameterHelp = (key: string) => translateUi(help[key] ?? '')
