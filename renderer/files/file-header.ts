import { isRecord } from '#contracts/json'
import { hasCanvasHeader } from '#creative-core/canvas-document'
import type { WorkspaceFileClient } from './file-client-types.ts'

/** What its first bytes tell of a file; nothing for one that went away meanwhile. */
export async function readFileHeader(files: WorkspaceFileClient, path: string) {
  try {
    const text = await files.readText(path, 4096)
    return { isCanvas: hasCanvasHeader(text), isEmpty: /^[\0\s]*$/.test(text) }
  } catch (error) {
    if (isRecord(error) && (error.status === 400 || error.status === 404)) return undefined
    throw error
  }
}
