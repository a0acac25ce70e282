import { failure } from '#contracts/errors'
import { nodeOf } from '#contracts/workspace/project-layout'
import { isWithin, rebasePath } from '#contracts/workspace/workspace-path'
import { canvasFileReferences } from '#creative-core/canvas-references'
import type { FileMutation } from '#renderer/canvas/core/services/canvas-services'
import { pageFileScope } from '#renderer/canvas/editing/page-file-scope'
import {
  requireConfirmedRevisions,
  revisionOf,
  type PathRevision,
  type WorkspaceFileClient,
} from '#renderer/files'
import { cancelJobs, stillWorking, type UnfinishedJob } from '#renderer/generation'
import { canvasesAmong } from './canvas-files.ts'
import { jobsOnCanvases } from './canvas-jobs.ts'
import { assertCanvasFilePath } from './canvas-names.ts'
import { adoptCanvasMutationEntries } from './copy-workspace-files.ts'
import type { OpenCanvases } from './open-canvases.ts'
import { planCanvasRemoval } from './plan-removal.ts'

const LONGEST_CHECK_MS = 10_000

export type MutationWorld = {
  files: WorkspaceFileClient
  open: OpenCanvases
  /** The paths of all the project's canvases. */
  listCanvases: () => Promise<string[]>
  /** Brings the page's lists in line, once the change has been made. */
  done: (canvases: readonly string[]) => Promise<unknown>
  /** Orders that the user has agreed to lose with their canvas. */
  agreed?: readonly UnfinishedJob[]
}

/** Moves or removes any file or folder of the project. Canvases in it keep still meanwhile, and open ones follow. */
export async function runCanvasFileMutation(
  world: MutationWorld,
  mutation: FileMutation,
  signal?: AbortSignal,
) {
  const { files, open } = world
  const { path, target, recursive } = mutation
  const read = async () => requireConfirmedRevisions((await files.list('', signal)).entries, path)
  const seen = mutation.sourceEntries ?? (await read())
  const paths = seen.map(entry => entry.path)
  const canvases = await canvasesAmong(files, paths)
  const request = (entries: PathRevision[]) =>
    target === undefined
      ? files.trash(path, recursive, signal, entries)
      : files.rename(path, target, signal, entries)

  // the server will refuse that, and no canvas should have stepped aside for it
  const isFullFolder = target === undefined && recursive === false && !canvases.includes(path)
  if (!canvases.length || isFullFolder) {
    await request(adoptCanvasMutationEntries(open, seen))
    await world.done(canvases)
    return
  }
  if (target === undefined) {
    const jobs = await jobsOnCanvases(world, canvases)
    const isAgreed = ({ requestId }: UnfinishedJob) => world.agreed?.some(job => job.requestId === requestId)
    if (!jobs.every(isAgreed)) throw stillWorking()
    await stepAside(world, path)
    await cancelJobs(jobs)
  } else for (const canvas of canvases) assertCanvasFilePath(rebasePath(canvas, path, target))

  await open.flushSave(async () => {
    const entries = adoptCanvasMutationEntries(open, mutation.sourceEntries ?? (await read()))
    const plan = target === undefined && (await planCanvasRemoval(files, path, open.retainedNodes()))
    const follow = () => {
      for (const canvas of canvases)
        if (target === undefined) open.close(canvas)
        else open.moved(canvas, rebasePath(canvas, path, target))
      return world.done(canvases)
    }
    try {
      await (plan
        ? files.removeCanvas(path, { ...plan, recursive, sourceEntries: entries }, signal)
        : request(entries))
    } catch (error) {
      // Only the answer may be lost. Then the page follows all the same, or it would save to a file that isn't there.
      if (await tookEffect(files, mutation, canvases, entries).catch(() => false)) await follow()
      throw error
    }
    await follow()
  })
}

/** The server knows what saved canvases use; only the page knows their unsaved edits and their undo. */
export function assertNotRetained(open: OpenCanvases, { path, target }: FileMutation) {
  const staying = open.retainedNodes().filter(canvas => target !== undefined || !isWithin(canvas.path, path))
  const nodes = staying.flatMap(canvas => canvas.nodes)
  const used = canvasFileReferences(nodes, pageFileScope())
  if (used.some(file => isWithin(file.path, path)) || nodes.some(({ id }) => id === nodeOf(path)))
    throw failure('该文件仍被画布或撤销记录作为原件使用，请保持原位，另存副本后整理', 409)
}

/** Shows another canvas in place of one that is about to go. */
async function stepAside({ open, listCanvases }: MutationWorld, removed: string) {
  const other = (await listCanvases()).find(canvas => !isWithin(canvas, removed))
  if (!other) throw failure('至少保留一个画布')
  if (isWithin(open.shown.value, removed)) await open.show(other)
}

async function tookEffect(
  files: WorkspaceFileClient,
  { path, target }: FileMutation,
  canvases: readonly string[],
  before: readonly PathRevision[],
) {
  const { entries } = await files.list('', AbortSignal.timeout(LONGEST_CHECK_MS))
  if (target === undefined) return !entries.some(entry => isWithin(entry.path, path))
  return canvases.every(
    canvas =>
      revisionOf(entries, canvas) === null &&
      revisionOf(entries, rebasePath(canvas, path, target)) === revisionOf(before, canvas),
  )
}
