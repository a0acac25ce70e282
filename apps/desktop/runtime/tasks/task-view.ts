/*
 * Strips a task's result down to the job that the page may see, and adds its reference history.
 * For an expired task with a download record it also adds the results still found unchanged in the
 * project. That recovery matches saved files by index to the results of the job stored with the
 * download.
 */
import type { GenerationJob } from '#contracts/generation/generation-records'
import { normalizeReferenceHistory } from '#contracts/generation/reference-history'
import type { WorkspaceFiles } from '#workspace-core/file-types'
import { localTaskMedia, savedTaskFiles, taskResultItems } from './task-media.ts'
import type { GenerationTaskRecord } from './task-record.ts'

/** The task as the page reads it. Of an expired one it also tells which results are safe on this device. */
export async function presentTask(files: WorkspaceFiles, task: GenerationTaskRecord): Promise<GenerationJob> {
  // Members are taken out by name and the rest goes through, so a new private member of TaskResult
  // has to be added here.
  const { localDownload, order: _order, orderedBy: _account, givenUp: _givenUp, ...result } = task.result
  const { routeState: _route, missing: _missing, abandoned: _abandoned, evidence: _evidence, ...job } = result
  const referenceHistory = normalizeReferenceHistory(job.referenceHistory ?? job.parameters?.referenceHistory)
  const recovery = task.status === 'expired' && localDownload ? await recoverMedia(files, task) : undefined
  return { ...job, referenceHistory, ...(recovery && { localRecovery: recovery }) }
}

async function recoverMedia(files: WorkspaceFiles, task: GenerationTaskRecord) {
  const results = taskResultItems(task.kind, task.result.localDownload!.source)
  const saved = await savedTaskFiles(files, task)
  const items = saved.flatMap(file => {
    const item = results[file.index]
    return item ? [{ ...localTaskMedia(task.project_id, item, file), index: file.index }] : []
  })
  // With 2 of 3 files untouched this gives total 3 and saved 2; with none the page gets no
  // localRecovery.
  return items.length ? { total: results.length, saved: items.length, items } : undefined
}
