import type { CanvasCommand } from '#renderer/canvas/core/commands/canvas-command'
import { pickFiles } from '#renderer/kit'
import { freeFrom, importFilesAsNodes } from './import-files.ts'

export const uploadCommand: CanvasCommand = {
  id: 'upload',
  label: '上传',
  async run(canvas) {
    const signal = canvas.signal()
    const at = canvas.pointer()
    const files = await pickFiles()
    if (files.length && !signal.aborted)
      await canvas.history.batch(() => importFilesAsNodes(canvas, files, freeFrom(canvas, at)))
  },
  failed: '文件导入失败',
}
