import { randomUUID } from 'node:crypto'
import { failure } from '#contracts/errors'
import type { GenerationMediaItem } from '#contracts/generation/generation-records'
import { bareType } from '#contracts/media/media-formats'
import { bodyStream } from '#runtime-core/body-stream'
import { LOCAL_USER } from '#runtime-core/local-user'
import { translate } from '#runtime-core/translation'
import type { AssetNaming } from '#workspace-core/file-types'
import type { AccountWork } from './account-work.ts'
import { canvasTitle } from './canvas-title.ts'
import type { createResultDelivery } from './result-delivery.ts'
import { finishSaving, recordFile } from './task-changes.ts'
import {
  localTaskMedia,
  savedTaskFiles,
  taskDownloadPath,
  taskItemKey,
  taskMediaExtension,
  taskResultItems,
} from './task-media.ts'
import type { GenerationTaskRecord, TaskReference } from './task-record.ts'
import type { TaskServices } from './task-services.ts'

const kinds = {
  image: { word: () => translate('图片'), downloadMs: 120_000 },
  video: { word: () => translate('视频'), downloadMs: 600_000 },
}

/** Brings the results of a finished task into the project, each of them once. */
export function createResultSaving(
  { store, files, cloud, tasks }: TaskServices,
  delivery: Pick<ReturnType<typeof createResultDelivery>, 'patchCanvas' | 'write' | 'deliver'>,
) {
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
    for (const { item, index } of missing) await download(task, item, index, { work, generatedName })
    return publish(task, work)
  }

  async function nameFor(task: GenerationTaskRecord, signal: AbortSignal) {
    const word = kinds[task.kind].word()
    const title = await canvasTitle(files, task, signal)
    return { title: title || word, createdAt: task.created_at, operation: title ? word : '' }
  }

  async function download(
    task: GenerationTaskRecord,
    item: GenerationMediaItem,
    index: number,
    { work, generatedName }: { work: AccountWork } & Pick<AssetNaming, 'generatedName'>,
  ) {
    const address = URL.parse(item.url!, cloud.origin)
    if (address?.origin !== cloud.origin || !address.pathname.startsWith('/api/imagine/'))
      throw failure('生成结果地址不可信，已拒绝保存')
    const signal = work.within(kinds[task.kind].downloadMs)
    const response = await work.keep(cloud.request(address.pathname + address.search, { signal }))
    const { ok, body, headers } = response
    try {
      if (!ok) throw failure('生成原件下载失败，将继续取回同一任务')
      const mime = bareType(item.mime || headers.get('content-type') || '')
      const extension = taskMediaExtension(mime)
      if (!body || !mime.startsWith(`${task.kind}/`) || extension === 'bin') throw failure('生成原件格式无效')
      const announced = headers.has('content-encoding') ? 0 : Number(headers.get('content-length'))

      await files.writeStream({
        path: await freePath(task, index, mime),
        project: task.project_id,
        mime,
        stream: bodyStream(response),
        signal,
        generatedName,
        sourceKind: 'generated',
        beforeCommit(size) {
          work.assertCurrent()
          if (!size) throw failure('生成原件为空')
          if (announced > 0 && announced !== size) throw failure('生成原件尚未完整下载，将继续取回同一任务')
        },
        onFileCommit: ({ path, revision, size, sha256 }) =>
          tasks.change(task, current =>
            recordFile(current, { index, key: taskItemKey(item), path, mime, revision, size, sha256 }),
          ),
      })
    } catch (error) {
      body?.cancel().catch(() => {}) // the file store has ended it, or nobody reads it
      throw error
    }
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
      const { source } = saving.result.localDownload!
      const results = (await inspect(saving)).map(({ item, file }) => {
        if (!file) throw failure('此设备原件尚未完整保存', 409)
        return { item, file }
      })
      const media = results.map(({ item, file }) => localTaskMedia(saving.project_id, item, file))
      const finished = await tasks.change(reference, current => finishSaving(current, media))
      const canvasSaved = await delivery.patchCanvas(finished)
      if (source.parameters?.desktopDelivery === 1)
        await delivery.write(finished.request_id, {
          account: finished.account,
          project: finished.project_id,
          results: results.map(({ item, file: { size, sha256 } }) => ({ id: item.id!, size, sha256 })),
          savedFiles: results.map(({ file: { path, revision, sha256 } }) => ({ path, revision, sha256 })),
          canvasSaved,
          expiresAt: source.parameters.desktopExpiresAt,
        })
      return finished
    })
    await delivery.deliver(task.request_id)
    return task
  }

  return {
    save,
    /** Whether all files are here already, so that the cloud needn't be asked. */
    async isComplete(task: GenerationTaskRecord) {
      const results = await inspect(task).catch(() => undefined)
      return results?.every(({ file }) => file) ?? false
    },
  }
}
