import type { CanvasCommand, OpenCanvas } from '#renderer/canvas/core/commands/canvas-command'
import { toolSteps, type Steps } from './tool-steps.ts'

const stepsOf = ({ graph, history }: OpenCanvas): Steps => toolSteps(graph).value ?? history

export const historyCommands: CanvasCommand[] = [
  {
    id: 'undo',
    label: '撤销',
    fromButtons: 'last',
    applies: canvas => stepsOf(canvas).canUndo.value,
    run: canvas => stepsOf(canvas).undo(),
    failed: '恢复画布失败',
  },
  {
    id: 'redo',
    label: '重做',
    fromButtons: 'last',
    applies: canvas => stepsOf(canvas).canRedo.value,
    run: canvas => stepsOf(canvas).redo(),
    failed: '恢复画布失败',
  },
]
