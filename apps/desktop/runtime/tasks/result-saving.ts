import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { failure } from '#contracts/errors'
import type { GenerationMediaItem } from '#contracts/generation/generation-records'
import { LOCAL_USER } from '#runtime-core/local-user'
import { translate } from '#runtime-core/translation'
import { hashFile } from '#workspace-core/contents/file-hash'
import type { AssetNaming } from '#workspace-core/file-types'
import type { AccountWork } from './account-work.ts'
import { canvasTitle } from './canvas-title.ts'
import { fetchResult } from './result-download.ts'
import { createRepaints, type FinishedResult } from './repaints.ts'
import type { createResultDelivery } from './result-delivery.ts'
import { finishSaving, recordFile } from './task-changes.ts'
import {
  localTaskMedia,
  savedTaskFiles,
  taskDownloadPath,
  taskItemKey,
  taskResultItems,
} from './task-media.ts'
import type { GenerationTaskRecord, TaskReference } from './task-record.ts'
import type { TaskServices } from './task-services.ts'

const words = { image: () => translate('图片'), video: () => translate('视频') }

/** Brings the results of a finished task into the project, each of them once. */
export function createResultSaving(
  { store, files, cloud, tasks, ensureTools }: TaskServices,
  delivery: Pick<ReturnType<typeof createResultDelivery>, 'patchCanvas' | 'write' | 'deliver'>,
) {
  const repaints = createRepaints({ files, ensureTools })

  /** The results, each with its file, for a task that is being saved. */
  async function inspect(task: GenerationTaskRecord) {
    const items = taskResultItems(task.kind, task.result.localDownload!.source)
    if (!items.length) throw failure('生成结果未返回原始文件地址')
    const saved = await savedTaskFiles(files, task)
    return items.map((item, index) => ({
      item,
      index,
      file: saved.find(file => file.index === index && file.key === taskItemKey(item)),
    }))
  }

  async function save(task: GenerationTaskRecord, work: AccountWork) {
    const missing = (await inspect(task)).filter(({ file }) => !file)
    const generatedName = missing.length ? await nameFor(task, work.signal) : undefined
    for (const { item, index } of missing) {
      const fetched = await repaints.finish(task, await fetchResult(cloud, task, item, work), work.signal)
      const path = await freePath(task, index, fetched.mime)
      await keep(task, { item, index }, { ...fetched, path, revision: null, generatedName }, work)
    }
    return publish(task, work)
  }

  async function nameFor(task: GenerationTaskRecord, signal: AbortSignal) {
    const word = words[task.kind]()
    const title = await canvasTitle(files, task, signal)
    return { title: title || word, createdAt: task.created_at, operation: title ? word : '' }
  }

  /** The project gets the file and the task hears of it, or neither. */
  async function keep(
    task: GenerationTaskRecord,
    { item, index }: { item: GenerationMediaItem; index: number },
    { answer, spent, ...file }: FinishedResult & AssetNaming & { path: string; revision: string | null },
    work: AccountWork,
  ) {
    await files.importFiles([{ ...file, spent: true, sourceKind: 'generated' }], {
      project: task.project_id,
      signal: work.signal,
      maxBytes: Infinity,
      beforeCommit: work.assertCurrent,
      onFileCommit: ({ mime }, committed) =>
        tasks.change(task, current =>
          recordFile(current, { index, key: taskItemKey(item), mime, ...committed, answer }),
        ),
    })
    for (const used of [file.source, spent]) if (used) await rm(used, { force: true })
  }

  /**
   * The cloud says that what was saved isn't what it made. True when a file has been replaced by the original; one that
   * arrives the same once more is what it is.
   */
  async function repair(requestId: string, work: AccountWork) {
    const task = await tasks.find(requestId)
    let isMended = false
    for (const { item, index, file } of task ? await inspect(task) : []) {
      if (!file) continue
      const fetched = await fetchResult(cloud, task!, item, work)
      const known = file.answer ?? file
      if ((await hashFile(fetched.source)).sha256 === known.sha256) await rm(fetched.source, { force: true })
      else {
        const { path, revision } = file
        const finished = await repaints.finish(task!, fetched, work.signal)
        await keep(task!, { item, index }, { ...finished, path, revision }, work)
        isMended = true
      }
    }
    if (isMended) await owe((await tasks.find(requestId))!, true)
    return isMended
  }

  async function freePath(task: GenerationTaskRecord, index: number, mime: string) {
    let path = taskDownloadPath(task, index, mime)
    while (await exists(task, path)) path = taskDownloadPath(task, index, mime, randomUUID())
    return path
  }

  async function exists({ project_id }: TaskReference, path: string) {
    const sql = 'SELECT 1 FROM workspace_files WHERE user_id = ? AND project_id = ? AND path = ?'
    return Boolean(await store.get(sql, LOCAL_USER, project_id, path))
  }

  /** The task succeeds, its canvas shows the results and the cloud is owed a word: all of it or nothing. */
  async function publish(reference: TaskReference, work: AccountWork) {
    work.assertCurrent()
    const task = await store.transaction(async () => {
      const saving = await tasks.get(reference)
      const media = (await saved(saving)).map(({ item, file }) =>
        localTaskMedia(saving.project_id, item, file),
      )
      const finished = await tasks.change(reference, current => finishSaving(current, media))
      await owe(finished, await delivery.patchCanvas(finished))
      return finished
    })
    await delivery.deliver(task.request_id)
    return task
  }

  async function saved(task: GenerationTaskRecord) {
    return (await inspect(task)).map(({ item, file }) => {
      if (!file) throw failure('此设备原件尚未完整保存', 409)
      return { item, file }
    })
  }

  /** The cloud is to hear what has been saved. */
  async function owe(task: GenerationTaskRecord, canvasSaved: boolean) {
    const { parameters } = task.result.localDownload!.source
    if (parameters?.desktopDelivery !== 1) return
    const results = await saved(task)
    await delivery.write(task.request_id, {
      account: task.account,
      project: task.project_id,
      results: results.map(({ item, file }) => {
        const { size, sha256 } = file.answer ?? file
        return { id: item.id!, size, sha256 }
      }),
      savedFiles: results.map(({ file: { path, revision, sha256 } }) => ({ path, revision, sha256 })),
      canvasSaved,
      expiresAt: parameters.desktopExpiresAt,
    })
  }

  return {
    save,
    repair,
    noteRepaint: repaints.note,
    /** Whether all files are here already, so that the cloud needn't be asked. */
    async isComplete(task: GenerationTaskRecord) {
      const results = await inspect(task).catch(() => undefined)
      return results?.every(({ file }) => file) ?? false
    },
  }
}
