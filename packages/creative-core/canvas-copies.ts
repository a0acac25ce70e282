import { failure } from '#contracts/errors'
import { isRecord, parseJson } from '#contracts/json'
import { FOLDER_MIME, type TreeEntry } from '#contracts/workspace/workspace-tree'
import { persistentCanvas, validCanvas, type CanvasDocument, type CanvasNode } from './canvas-document.ts'

/** What a copy operation says of the canvases in the copied folder. */
export type CanvasCopyRequest = {
  /** For each canvas its `path`, the `revision` that was copied, and `canvas`, the copy with ids of its own. */
  canvasCopies?: unknown
  /** The folder's files as the page saw them. */
  sourceEntries?: unknown
}

export type ReadBytes = (path: string) => Uint8Array | Promise<Uint8Array>

/**
 * The contents of the copied canvases, by the path of their source. Canvases with the same ids would share their
 * nodes' files and jobs, so the page gives each copy new ids, and canvases can't be copied otherwise.
 */
export async function prepareCanvasCopies(
  entries: readonly TreeEntry[],
  { canvasCopies, sourceEntries }: CanvasCopyRequest,
  readBytes: ReadBytes,
  byteLimit: number,
): Promise<Map<string, Uint8Array>> {
  const copies = canvasCopies === undefined ? [] : readCopies(canvasCopies, sourceEntries, entries)
  const canvases = await readCanvases(entries, readBytes)
  const takenIds = new Set([...canvases.values()].flat())
  const contents = new Map<string, Uint8Array>()
  for (const { path, revision, canvas } of copies) {
    const entry = entries.find(candidate => candidate.path === path)
    if (!entry || entry.revision !== revision) throw failure('画布已变化，请重新复制', 409)
    if (contents.has(entry.path) || entry.mime === FOLDER_MIME || !validCanvas(canvas)) throw invalidCopy()
    if (!canvases.has(entry.path)) throw failure('复制来源不是画布')
    const ids = itemIds(canvas)
    if (ids.some(id => takenIds.has(id))) throw failure('画布副本必须使用独立编号')
    for (const id of ids) takenIds.add(id)
    contents.set(entry.path, copyContent(canvas, byteLimit))
  }
  if (contents.size < canvases.size) throw failure('画布副本必须独立，请通过画布复制入口操作', 409)
  return contents
}

const invalidCopy = () => failure('画布复制数据无效')

function readCopies(copies: unknown, seen: unknown, entries: readonly TreeEntry[]) {
  if (!Array.isArray(copies) || !copies.length || !copies.every(isRecord) || !Array.isArray(seen))
    throw invalidCopy()
  const revisions = new Map(seen.filter(isRecord).map(({ path, revision }) => [path, revision]))
  const unchanged =
    seen.length === entries.length && entries.every(({ path, revision }) => revisions.get(path) === revision)
  if (!unchanged) throw failure('复制来源已变化，请重新复制', 409)
  return copies
}

/** The ids in each canvas, by its path. */
async function readCanvases(entries: readonly TreeEntry[], readBytes: ReadBytes) {
  const canvases = new Map<string, string[]>()
  for (const { path, mime } of entries) {
    if (mime === FOLDER_MIME || !/\.json$/i.test(path)) continue
    const value = parseJson(new TextDecoder().decode(await readBytes(path)))
    if (validCanvas(value)) canvases.set(path, itemIds(value))
  }
  return canvases
}

const itemIds = ({ nodes, edges }: CanvasDocument) => [...nodes, ...edges].map(({ id }) => id)

function copyContent(canvas: CanvasDocument, byteLimit: number) {
  let stored: CanvasDocument
  try {
    stored = persistentCanvas(canvas)
  } catch {
    throw invalidCopy()
  }
  const content = new TextEncoder().encode(
    JSON.stringify({ ...stored, nodes: stored.nodes.map(withoutTask) }),
  )
  if (content.length > byteLimit) throw failure('单个文件不能超过 200MB', 413)
  return content
}

const generatingTypes = /^remote-(imageGeneration|videoGeneration|image|text)Node$/

/** A copy must neither resume nor claim the job that its original waits for. */
function withoutTask(node: CanvasNode): CanvasNode {
  if (!node.data || !generatingTypes.test(node.type ?? '')) return node
  const {
    taskRequestId: _id,
    taskOutputPath: _path,
    taskExtraNodeIds: _ids,
    replacedTask: _replaced,
    pendingLocalTextTask: _task,
    ...data
  } = node.data
  return { ...node, data }
}
