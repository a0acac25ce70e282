import type { CanvasCommand } from '#renderer/canvas/core/commands/canvas-command'

export const historyCommands: CanvasCommand[] = [
  {
    id: 'undo',
    label: '撤销',
    fromButtons: 'last',
    applies: ({ history }) => history.canUndo.value,
    run: ({ history }) => history.undo(),
    failed: '恢复画布失败',
  },
  {
    id: 'redo',
    label: '重做',
    fromButtons: 'last',
    applies: ({ history }) => history.canRedo.value,
    run: ({ history }) => history.redo(),
    failed: '恢复画布失败',
  },
]
