import type { MutationReply, WorkspaceMutation } from '#contracts/api/files'
import { failure, statusOf } from '#contracts/errors'
import { persistentCanvas, validCanvas } from '#creative-core/canvas-document'
import type { CanvasDocument } from '#creative-core/canvas-document'
import { mergeCanvasState } from '#creative-core/canvas-merge'
import type { FileScope } from '#workspace-core/file-scope'
import type { FileStore } from '#workspace-core/file-store'
import { fileOfBytes, writeFiles } from './write-files.ts'

const CHANGED_ELSEWHERE = '画布已在其他页面更新，请刷新页面后继续'

/** Stores a canvas, joined with what other writers stored since the page read it. */
export async function saveCanvas(
  store: FileStore,
  scope: FileScope,
  mutation: WorkspaceMutation,
): Promise<MutationReply> {
  const { path } = mutation
  const page = readPage(mutation)
  const currentRevision = async () => (await store.index.row(scope, path))?.revision

  async function save() {
    const row = await store.index.row(scope, path)
    if (!row) throw failure('画布已在其他页面删除或改名，本页改动尚未保存', 409)
    const { revision, bytes } = await store.reader.read(scope, path).catch(error => {
      if (statusOf(error) !== 404) throw error
      return { revision: row.revision, bytes: Buffer.alloc(0) } // lost from the disk
    })
    const storedText = bytes.toString('utf8')
    const merged = mutation.revision !== revision
    // who has seen the last state needs nothing of the file, and makes one whole that was damaged on the disk
    const canvas = merged ? merge(page.base, page.canvas, readStored(storedText)) : page.canvas
    const text = JSON.stringify(canvas)
    if (text === storedText) return { revision, canvas, merged }
    const file = fileOfBytes(path, 'application/json', revision, Buffer.from(text))
    const [saved] = await writeFiles(store, scope, [file], { conflict: CHANGED_ELSEWHERE, mutation })
    return { revision: saved!.revision, canvas, merged }
  }

  // A writer that is alone, as nearly all are, doesn't hold the database while its canvas is written and flushed.
  if (mutation.revision === (await currentRevision())) {
    try {
      return await save()
    } catch (error) {
      if (mutation.revision === (await currentRevision())) throw error
    }
  }
  return store.database.transaction(save)
}

function merge(base: CanvasDocument, incoming: CanvasDocument, stored: CanvasDocument) {
  const { canvas, conflicts } = mergeCanvasState(base, incoming, stored)
  if (conflicts.length) throw failure(CHANGED_ELSEWHERE, 409)
  return canvas
}

function readPage(mutation: WorkspaceMutation) {
  try {
    const base = persistentCanvas(mutation.base)
    const canvas = persistentCanvas(mutation.canvas, base.viewport)
    if (mutation.revision !== undefined && validCanvas(base) && validCanvas(canvas)) return { base, canvas }
  } catch (cause) {
    throw failure('画布保存数据无效', 422, { cause })
  }
  throw failure('画布保存数据无效')
}

function readStored(text: string): CanvasDocument {
  try {
    const canvas: unknown = JSON.parse(text)
    if (validCanvas(canvas)) return canvas
  } catch (cause) {
    throw failure('画布文件格式无效', 409, { cause })
  }
  throw failure('画布文件格式无效', 409)
}
