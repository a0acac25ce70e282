import type { CanvasDocument } from '#creative-core/canvas-document'
import type { WorkspaceFileClient } from '#renderer/files'
import { translateUi } from '#renderer/i18n'

/**
 * Stores edits that can't be joined with what others wrote as a canvas of their own, beside the one they belong to.
 * Gives its path.
 */
export async function writeConflictCopy(files: WorkspaceFileClient, path: string, canvas: CanvasDocument) {
  const ending = `${Date.now()}-${crypto.randomUUID().slice(0, 4)}.json`
  const name = [path.slice(0, -'.json'.length), translateUi('本页保留'), ending].join('-')
  await files.writeJson(name, canvas, true)
  return name
}
