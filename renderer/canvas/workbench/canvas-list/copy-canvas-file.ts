import { withNewIds } from '#renderer/canvas/editing/copying/copy-nodes'
import type { CanvasListEntry } from '#renderer/canvas/core/services/canvas-services'
import { requireConfirmedRevisions, translateUi, type WorkspaceFileClient } from '#renderer/shell'
import { assertCanvasFilePath, canvasPath, checkCanvasName, folderOf } from './canvas-names.ts'

/** Copies a canvas, with nodes of its own; without a wanted path, beside itself under the next free name. */
export async function copyCanvasFile(
  files: WorkspaceFileClient,
  { id, name }: CanvasListEntry,
  wanted?: string,
) {
  if (wanted !== undefined) assertCanvasFilePath(wanted)
  const { entries } = await files.list()
  const taken = new Set(entries.map(({ path }) => path.toLowerCase()))
  const target = (number: number) => {
    const copyName = [name, translateUi('副本'), ...(number > 1 ? [number] : [])].join(' ')
    return canvasPath(folderOf(id), checkCanvasName(copyName))
  }
  let number = 1
  while (wanted === undefined && taken.has(target(number).toLowerCase())) number++
  const copy = wanted ?? target(number)

  const { canvas, revision } = (await files.readSnapshot(id))!
  await files.copy(id, copy, undefined, {
    canvasCopies: [{ path: id, revision, canvas: { ...canvas, ...withNewIds(canvas) } }],
    sourceEntries: requireConfirmedRevisions(entries, id),
  })
  return copy
}
