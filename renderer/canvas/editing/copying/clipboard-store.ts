import { failure } from '#contracts/errors'
import type { CanvasEdge, CanvasNode } from '#creative-core/canvas-document'

/** The nodes that were copied last. */
export type ClipboardRecord = {
  /** The text on the system's clipboard that stands for them. */
  command: string
  /** The directory of the project that they come from. */
  directory: string
  nodes: CanvasNode[]
  edges: CanvasEdge[]
}

/** There is one record at a time; all canvases of the app share it, and it outlives the page. */
const DATABASE = 'quorvex.nodeClipboard'
const STORE = 'nodes'
const KEY = 'latest'

export const writeClipboardRecord = (record: ClipboardRecord, signal?: AbortSignal) =>
  inStore('readwrite', store => store.put(record, KEY), signal)

/** Whatever is stored: an older version may have written it. */
export const readClipboardRecord = (signal?: AbortSignal): Promise<unknown> =>
  inStore('readonly', store => store.get(KEY), signal)

async function inStore<T>(
  mode: IDBTransactionMode,
  request: (store: IDBObjectStore) => IDBRequest<T>,
  signal?: AbortSignal,
) {
  const database = await openDatabase()
  const cancel = new AbortController()
  try {
    signal?.throwIfAborted()
    const transaction = database.transaction(STORE, mode)
    signal?.addEventListener('abort', () => transaction.abort(), { signal: cancel.signal })
    const asked = request(transaction.objectStore(STORE))
    await new Promise((resolve, reject) => {
      transaction.oncomplete = resolve
      transaction.onabort = () =>
        reject(signal?.aborted ? signal.reason : (transaction.error ?? failure('节点剪贴数据读写失败', 500)))
    })
    return asked.result
  } finally {
    cancel.abort()
    database.close()
  }
}

function openDatabase() {
  const opening = indexedDB.open(DATABASE, 1)
  opening.onupgradeneeded = () => opening.result.createObjectStore(STORE)
  return new Promise<IDBDatabase>((resolve, reject) => {
    opening.onsuccess = () => resolve(opening.result)
    opening.onerror = () => reject(opening.error)
  })
}
