import { takenPaths } from '#contracts/workspace/asset-name'
import { folderOf } from '#contracts/workspace/workspace-path'
import type { CanvasListEntry } from '#renderer/canvas/core/services/canvas-services'
import type { WorkspaceFileClient } from '#renderer/files'
import { translateUi } from '#renderer/i18n'
import { canvasPath, checkCanvasName } from './canvas-names.ts'
import { copyWorkspaceFiles, type CopiedCanvases } from './copy-workspace-files.ts'

/** Copies a canvas; without a wanted path, beside itself under the next free name. */
export async function copyCanvasFile(
  files: WorkspaceFileClient,
  open: CopiedCanvases,
  { id, name }: CanvasListEntry,
  wanted?: string,
) {
  const { entries } = await files.list()
  const taken = takenPaths(entries)
  const numbered = (number: number) => {
    const copyName = [name, translateUi('副本'), ...(number > 1 ? [number] : [])].join(' ')
    return canvasPath(folderOf(id), checkCanvasName(copyName))
  }
  let number = 1
  while (wanted === undefined && taken.has(numbered(number).toLowerCase())) number++
  const target = wanted ?? numbered(number)
  await copyWorkspaceFiles(files, open, { path: id, target })
  return target
}
