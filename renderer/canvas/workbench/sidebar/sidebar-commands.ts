import type { CanvasCommand } from '#renderer/canvas/core/commands/canvas-command'

export const sidebarCommands: CanvasCommand[] = [
  { id: 'search', label: '画布节点搜索', run: ({ settings }) => (settings.nodeList = 'search') },
]
