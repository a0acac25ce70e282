import { isWithin } from '#contracts/workspace/workspace-path'
import { requireConfirmedRevisions, type PathRevision, type WorkspaceFileClient } from '#renderer/files'
import { isCanvasFile } from './canvas-files.ts'
import { assertCanvasFilePath } from './canvas-names.ts'
import type { OpenCanvases } from './open-canvases.ts'

export type CopiedCanvases = Pick<
  OpenCanvases,
  'openBehind' | 'flushSave' | 'createCanvasCopy' | 'latestRevision'
>

export type FileCopy = {
  path: string
  target: string
  signal?: AbortSignal
  /** The files at and under the path, as the user saw them. */
  seen?: readonly PathRevision[]
}

/**
 * Copies a file or folder. Canvases in it are opened behind the one in front and copied from there, with nodes of
 * their own: their files lack the texts.
 */
export async function copyWorkspaceFiles(
  files: WorkspaceFileClient,
  open: CopiedCanvases,
  { path, target, signal, seen }: FileCopy,
) {
  const list = async () =>
    (await files.list(undefined, signal)).entries.filter(entry => isWithin(entry.path, path))
  const entries = await list()
  const confirmed = [...(seen ?? requireConfirmedRevisions(entries, path))]
  const canvases: string[] = []
  for (const { type, path: file } of entries)
    if (type === 'file' && /\.json$/i.test(file) && (await isCanvasFile(files, file))) canvases.push(file)
  if (!canvases.length) return void (await files.copy(path, target, signal, { sourceEntries: confirmed }))

  for (const canvas of canvases) assertCanvasFilePath(target + canvas.slice(path.length))
  for (const canvas of canvases) await open.openBehind(canvas)
  await open.flushSave(async () => {
    const canvasCopies = await Promise.all(canvases.map(canvas => open.createCanvasCopy(canvas, signal)))
    // the server refuses when anything else has changed since
    const sourceEntries = adoptCanvasMutationEntries(open, confirmed)
    await files.copy(path, target, signal, { canvasCopies, sourceEntries })
  })
}

/** Puts in the revisions that the open canvases have written themselves since the user looked. */
export const adoptCanvasMutationEntries = (open: CopiedCanvases, entries: readonly PathRevision[]) =>
  entries.map(({ path, revision }) => ({ path, revision: open.latestRevision(revision) }))
