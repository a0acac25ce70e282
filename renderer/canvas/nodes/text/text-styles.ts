import type { BlockStyle } from '#renderer/markdown'

/** The first is none. */
export const textNodeBackgrounds = [
  '',
  '#ef4444',
  '#f97316',
  '#eab308',
  '#22c55e',
  '#06b6d4',
  '#3b82f6',
  '#8b5cf6',
  '#ec4899',
  '#737373',
] as const

export const textBlockStyles: readonly { value: BlockStyle; label: string; mark: string }[] = [
  { value: 'paragraph', label: '正文', mark: 'T' },
  { value: 'h1', label: '标题', mark: 'H1' },
  { value: 'h2', label: '小标题', mark: 'H2' },
  { value: 'h3', label: '副标题', mark: 'H3' },
  { value: 'ordered', label: '有序列表', mark: '1.' },
  { value: 'bullet', label: '无序列表', mark: '•' },
]
