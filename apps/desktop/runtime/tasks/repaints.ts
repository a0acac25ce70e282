import { readFile, rm, writeFile } from 'node:fs/promises'
import { isRecord, recordOf, type JsonRecord } from '#contracts/json'
import { keepOriginal, type PaintedRegion } from '#media-core/pictures/repainted-image'
import { hashFile } from '#workspace-core/contents/file-hash'
import { resultFile, type FetchedResult } from './result-download.ts'
import type { GenerationTaskRecord, TaskReference } from './task-record.ts'
import type { TaskServices } from './task-services.ts'

/** A picture of which a part is painted anew, and that part as the order names it. */
type Repaint = {
  path: string
  revision?: string
  region: { mask: string } | { boxes: PaintedBox[] }
  /** What is painted may be clear, which no JPEG holds. */
  clear?: boolean
  /** Nothing is to be clear: the picture was made larger, and the model paints what is new. */
  opaque?: boolean
}
type PaintedBox = [number, number, number, number]

/** A result as the project gets it. */
export type FinishedResult = FetchedResult & {
  /** What the cloud knows it by, where that is something else. */
  answer?: { size: number; sha256: string }
  /** A file that has had its use once the result is saved. */
  spent?: string
}

const noteOf = ({ request_id }: TaskReference) => resultFile(`${request_id}-repaint`)

/** Models answer in sizes of their own. What they were asked to leave alone comes from the picture itself. */
export function createRepaints({ files, ensureTools }: Pick<TaskServices, 'files' | 'ensureTools'>) {
  async function compose(task: GenerationTaskRecord, { source }: FetchedResult, signal: AbortSignal) {
    const note = await readFile(await noteOf(task), 'utf8').catch(() => '')
    if (!note) return
    const { path, revision, region, clear, opaque } = JSON.parse(note) as Repaint
    const original = await files.locate(path, task.project_id)
    if (!original.diskPath || (revision && original.revision !== revision)) return

    const [target, mask] = [`${source}-whole`, `${source}-mask`]
    const jpeg = original.mime === 'image/jpeg' && !clear
    if ('mask' in region) await writeFile(mask, Buffer.from(region.mask, 'base64'))
    try {
      await ensureTools()
      const painted: PaintedRegion = 'mask' in region ? { mask } : region
      const order = { original: original.diskPath, answer: source, region: painted, opaque, jpeg, target }
      if (await keepOriginal(order, signal))
        return { source: target, mime: jpeg ? 'image/jpeg' : 'image/png' }
    } finally {
      await rm(mask, { force: true })
    }
    return
  }

  return {
    /** Before the order goes out: the answer may come after a restart. */
    async note(task: TaskReference, { edit, referenceFiles, background }: JsonRecord) {
      const [file, ...others] = Array.isArray(referenceFiles) ? referenceFiles : []
      if (!isRecord(edit) || !isRecord(file) || others.length) return
      const { path, revision } = file as { path: string; revision?: string }
      const { mask, annotations } = edit
      const boxes = (Array.isArray(annotations) ? annotations : []).map(
        entry => recordOf(entry).box as PaintedBox,
      )
      const region = typeof mask === 'string' ? { mask: mask.slice(mask.indexOf(',') + 1) } : { boxes }
      const [clear, opaque] = [background === 'transparent', background === 'opaque']
      const repaint: Repaint = { path, revision, region, clear, opaque }
      await writeFile(await noteOf(task), JSON.stringify(repaint))
    },

    async finish(
      task: GenerationTaskRecord,
      fetched: FetchedResult,
      signal: AbortSignal,
    ): Promise<FinishedResult> {
      const whole = await compose(task, fetched, signal).catch(error => {
        signal.throwIfAborted()
        // the answer is paid for, and better than nothing
        console.warn('[tasks] A repainted picture stays as the model gave it:', (error as Error).message)
      })
      if (!whole) return fetched
      return { ...whole, answer: await hashFile(fetched.source), spent: fetched.source }
    },
  }
}
