import type { WorkspaceFileClient } from '#renderer/shell'

const LONGEST_CHECK_MS = 10_000

export type CanvasFileChange = {
  path: string
  /** Where it goes; absent for a removal. */
  target?: string
  /** Of the file as it is sent away. */
  revision: string
  request: () => Promise<void>
  /** Brings the page in line with the change. */
  done: () => Promise<void>
}

/**
 * Moves or removes a canvas file. A request whose answer is lost may have taken effect: then the page follows all the
 * same, or it would go on saving to a file that isn't there. The failure is told either way.
 */
export async function changeCanvasFile(files: Pick<WorkspaceFileClient, 'list'>, change: CanvasFileChange) {
  try {
    await change.request()
  } catch (error) {
    if (await tookEffect(files, change).catch(() => false)) await change.done()
    throw error
  }
  await change.done()
}

async function tookEffect(
  files: Pick<WorkspaceFileClient, 'list'>,
  { path, target, revision }: CanvasFileChange,
) {
  const { entries } = await files.list('', AbortSignal.timeout(LONGEST_CHECK_MS))
  const revisionAt = (wanted: string) => entries.find(entry => entry.path === wanted)?.revision
  return revisionAt(path) === undefined && (target === undefined || revisionAt(target) === revision)
}
