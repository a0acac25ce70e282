// i18n-ignore-file: the name marks the file, in every language
import type { CanvasDocument } from '#creative-core/canvas-document'
import type { WorkspaceFileClient } from '#renderer/shell'

/** Stores edits that can't be joined with what others wrote as a canvas of their own, beside the one they belong to. */
export async function writeConflictCopy(files: WorkspaceFileClient, path: string, canvas: CanvasDocument) {
  const name = `${path.slice(0, -'.json'.length)}-本页保留-${Date.now()}-${crypto.randomUUID().slice(0, 4)}.json`
  await files.writeJson(name, canvas, true)
}
