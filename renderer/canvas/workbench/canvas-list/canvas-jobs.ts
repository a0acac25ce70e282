import { statusOf } from '#contracts/errors'
import { nodeOf } from '#contracts/workspace/project-layout'
import { canvasCleanupDocument } from '#creative-core/canvas-cleanup'
import type { WorkspaceFileClient } from '#renderer/files'
import { unfinishedJobs } from '#renderer/generation'
import { currentScopeProject } from '#renderer/scope'
import type { OpenCanvases } from './open-canvases.ts'

/** What is still being made for the nodes of these canvases. Results that are being saved are paid for, and arrive. */
export async function jobsOnCanvases(
  { files, open }: { files: WorkspaceFileClient; open: OpenCanvases },
  paths: readonly string[],
) {
  const jobs = (await unfinishedJobs(currentScopeProject())).filter(({ status }) => status !== 'saving')
  if (!jobs.length) return []
  const stored = await Promise.all(paths.map(path => storedNodes(files, path)))
  const live = open.retainedNodes().filter(({ path }) => paths.includes(path))
  const ids = new Set([...stored, ...live.map(({ nodes }) => nodes)].flat().map(({ id }) => id))
  return jobs.filter(({ directory }) => ids.has(nodeOf(`${directory}/`) ?? ''))
}

async function storedNodes(files: WorkspaceFileClient, path: string) {
  try {
    const bytes = await (await files.read(path)).arrayBuffer()
    return canvasCleanupDocument(new Uint8Array(bytes), path)?.nodes ?? []
  } catch (error) {
    if (![404, 409].includes(statusOf(error)!)) throw error
    return [] // a damaged canvas can be deleted, though nobody knows its nodes
  }
}
