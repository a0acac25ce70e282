import type { CanvasCommand } from '#renderer/canvas/core/commands/canvas-command'
import { browserState } from './browser-state.ts'

export const sidebarCommands: CanvasCommand[] = [
  {
    id: 'search',
    label: '画布节点搜索',
    fromButtons: 'first',
    run({ settings, graph }) {
      settings.sidePanel = 'nodes'
      browserState(graph).wantsSearch.value = true
    },
  },
]
