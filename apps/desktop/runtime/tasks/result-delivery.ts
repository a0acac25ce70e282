import { failure, statusOf } from '#contracts/errors'
import { assertDeliveryResults, type DeliveryResult } from '#contracts/generation/media-delivery'
import { canvasMediaNodeId } from '#creative-core/canvas-media'
import { patchCanvasMediaFiles } from '#creative-core/canvas-media-delivery'
import { SingleFlight } from '#runtime-core/single-flight'
import { translate } from '#runtime-core/translation'
import { canvasText } from './canvas-text.ts'
import type { AccountWork } from './account-work.ts'
import { holdsItsBytes, isUntouched } from './task-media.ts'
import { isAhead } from './task-changes.ts'
import type { GenerationTaskRecord, TaskFile } from './task-record.ts'
import type { TaskServices } from './task-services.ts'
import { NEWEST_FIRST } from './task-table.ts'

/** A finished task whose results are saved here, which the cloud doesn't know yet. */
export type DeliveryRecord = {
  account: string
  project: string
  results: DeliveryResult[]
  savedFiles: Pick<TaskFile, 'path' | 'revision' | 'sha256'>[]
  canvasSaved: boolean
  expiresAt?: unknown
}

const PREFIX = 'delivery:'
const FIRST_PAUSE_MS = 30_000
const LONGEST_PAUSE_MS = 15 * 60_000

/** Fetches the results again that the cloud doesn't recognise; true when others have come. */
type Repair = (requestId: string, work: AccountWork) => Promise<boolean>

/** Puts saved results on their canvas and tells the cloud that it may drop its copies. */
export function createResultDelivery({ store, files, cloud, tasks, accounts }: TaskServices, repair: Repair) {
  const running = new SingleFlight<void>()
  const pauses = new Map<string, { until: number; length: number }>()
  /** Revisions whose bytes have been read: a film is long, and the cloud may be away for hours. */
  const sound = new Set<string>()

  /** True when a canvas has the results, or none is to have them. */
  async function patchCanvas({ request_id, project_id, directory, kind, result }: GenerationTaskRecord) {
    const nodeId = canvasMediaNodeId(directory)
    const [newest] = await tasks.select(
      `project_id = ? AND directory = ? ${NEWEST_FIRST} LIMIT 1`,
      project_id,
      directory,
    )
    // a newer order owns the node, or the user has just given this one up, and perhaps deleted the node: these results
    // stay in the project and the history
    if (!nodeId || newest?.request_id !== request_id || result.givenUp) return true
    const media = (kind === 'video' ? [result.video] : (result.images ?? [])).filter(item => item != null)
    const items = media.map(({ path = '', mime = '', downloadSource }) => ({ path, mime, downloadSource }))
    const access = {
      list: async () => (await files.list(project_id)).map(({ path }) => path),
      read: (path: string) => canvasText(files, project_id, path, nodeId),
      write: (path: string, text: string) =>
        files.upsert(path, 'application/json', Buffer.from(text), project_id),
    }
    const placement = { nodeId, requestId: request_id, kind, items, directory, translate }
    return patchCanvasMediaFiles(access, placement)
  }

  const write = (requestId: string, record: DeliveryRecord) =>
    store.run(
      'INSERT INTO desktop_meta VALUES (?, ?) ON CONFLICT DO UPDATE SET value = excluded.value',
      PREFIX + requestId,
      JSON.stringify(record),
    )

  async function read(requestId: string) {
    const sql = 'SELECT value FROM desktop_meta WHERE key = ?'
    const row = await store.get<{ value: string }>(sql, PREFIX + requestId)
    return row && (JSON.parse(row.value) as DeliveryRecord)
  }

  const remove = (requestId: string) =>
    store.run('DELETE FROM desktop_meta WHERE key = ?', PREFIX + requestId)

  /** True when the record has had its use. */
  async function tryToDeliver(requestId: string) {
    const record = await read(requestId)
    if (!record || record.account !== cloud.account) return false
    if (Date.parse(String(record.expiresAt)) <= Date.now()) return true
    const work = accounts.begin('账号已切换')
    const { project, results, savedFiles } = record
    // what the user has changed or removed is never confirmed
    for (const file of savedFiles) if (!(await isUntouched(files, project, file))) return false
    if (!record.canvasSaved) {
      const task = await tasks.find(requestId)
      if (!task || !(await store.transaction(() => patchCanvas(task)))) return false
      await write(requestId, { ...record, canvasSaved: true })
    }
    // the cloud's copies are the only others
    for (const file of savedFiles) {
      if (!sound.has(file.revision) && !(await holdsItsBytes(files, project, file))) return false
      sound.add(file.revision)
    }
    assertDeliveryResults(results)
    const path = `/api/imagine/desktop/tasks/${encodeURIComponent(requestId)}/delivered`
    const { signal } = work
    try {
      const reply = await work.keep(cloud.json(path, { method: 'POST', body: { results }, signal }))
      const { requestId: id, delivered } = (reply ?? {}) as { requestId?: string; delivered?: boolean }
      if (id !== requestId || delivered !== true) throw failure('保存结果尚未确认', 502)
      return true
    } catch (error) {
      // the cloud has stopped waiting for it
      if (statusOf(error) === 410) return true
      // a result that arrives the same once more is what it is
      if (statusOf(error) === 422) return !(await repair(requestId, work))
      throw error
    }
  }

  /** Never fails: what didn't work is tried again by a later call. */
  async function deliver(requestId: string) {
    const last = pauses.get(requestId)
    if (isAhead(last?.until, LONGEST_PAUSE_MS, Date.now()) || accounts.signal.aborted) return
    await running.run(requestId, async () => {
      const done = await tryToDeliver(requestId).catch(() => false)
      if (done) await remove(requestId)
      const length = last ? Math.min(LONGEST_PAUSE_MS, last.length * 2) : FIRST_PAUSE_MS
      if (done) pauses.delete(requestId)
      else pauses.set(requestId, { until: Date.now() + length, length })
    })
  }

  return {
    patchCanvas,
    write,
    deliver,
    async resume() {
      const waiting = await store.all<{ key: string }>(
        `SELECT key FROM desktop_meta WHERE key > '${PREFIX}' AND key < 'delivery;'
           AND value ->> '$.account' = ?`,
        cloud.account,
      )
      for (const { key } of waiting) await deliver(key.slice(PREFIX.length))
    },
    settled: () => running.settled(),
  }
}
