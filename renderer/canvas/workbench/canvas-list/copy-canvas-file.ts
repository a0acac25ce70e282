/*
 * Copies a canvas file to a wanted path or, without one, to the first free numbered name in its
 * own folder, leaving the copying itself to copyWorkspaceFiles.
 */
import { takenPaths } from '#contracts/workspace/asset-name'
import { underFreeName } from '#contracts/workspace/under-free-name'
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
  const numbered = (number: number) => {
    // The number shows only from 2 on: “A” gives “A 副本”, then “A 副本 2”.
    const copyName = [name, translateUi('副本'), ...(number > 1 ? [number] : [])].join(' ')
    return canvasPath(folderOf(id), checkCanvasName(copyName))
  }
  async function findFree() {
    const taken = takenPaths((await files.list()).entries)
    let number = 1
    // Compared in lower case, so a name that differs only in case counts as taken.
    while (taken.has(numbered(number).toLowerCase())) number++
    return numbered(number)
  }
  async function copyTo(target: string) {
    await copyWorkspaceFiles(files, open, { path: id, target })
    return target
  }
  // A wanted path is used as given, with no search for a free name.
  return wanted === undefined ? underFreeName(findFree, copyTo) : copyTo(wanted)
}
