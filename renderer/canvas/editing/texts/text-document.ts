import { computed, reactive, readonly, ref, watch, type Ref } from 'vue'
import { failure } from '#contracts/errors'
import { nodeTextFile } from '#contracts/workspace/project-layout'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { nodeAssetFolder } from '#renderer/canvas/core/node/node-asset-paths'
import type { NodeOutputs } from '#renderer/canvas/core/node/node-data'
import { describeError, showErrorToast } from '#renderer/kit'
import { carriedText, createTextFile, type StoredText, type TextFiles } from './text-file.ts'

export type TextNodeDocument = ReturnType<typeof createTextDocument>

const BINDING = ['textPath', 'textSnapshot', 'textSnapshotPath', 'textSnapshotPaths']
/** An editor that opens reads them all. */
const MOST_REPLACED = 10
const CHANGED = '文档内容已变化，请重新读取后编辑'

/**
 * The text of a node, and the file that keeps it. The node's `outputs` show the text to all who read them, but only
 * what is changed here is ever written: whatever else happens to the node's data can't empty the file.
 */
export function createTextDocument(
  node: GraphNode,
  files: () => TextFiles,
  /** Texts that a model has written over, oldest first. */
  replaced: Ref<readonly string[]>,
) {
  const { data } = node
  const path = nodeTextFile(node.id)
  const loaded = ref(false)
  const loading = ref(false)
  /** In the reader's language; empty while all is well. */
  const error = ref('')
  /** What the file holds, as far as is known here. Until then the canvas keeps the text. */
  const stored = ref<StoredText>()
  const outputs = reactive<NodeOutputs>({})
  const text = computed(() => String(outputs.text?.value ?? ''))
  const dirty = computed(() => stored.value !== undefined && text.value !== stored.value.text)
  /** What a model is writing over. The file keeps it until then: whoever leaves in the middle finds it again. */
  let former = ''
  const show = (value: string) => void (outputs.text = { dataType: 'STRING', value })

  const isInCanvas = computed(() => !stored.value && data.textSnapshot === undefined)
  Object.defineProperty(outputs, 'toJSON', {
    value: () => (isInCanvas.value ? { text: outputs.text } : {}),
    configurable: true,
  })

  /** The text that the canvas's file had for the node. */
  let inline: unknown
  function takeOutputs(given?: NodeOutputs) {
    if (given === outputs) return
    inline = given?.text?.value
    data.outputs = outputs
  }
  function showCanvasText() {
    const known = data.textSnapshot ?? inline ?? (data.textPath ? undefined : '')
    if (typeof known === 'string') show(known)
  }
  takeOutputs(data.outputs ?? {})
  showCanvasText()
  watch(() => data.outputs, takeOutputs, { flush: 'sync' })

  let latestLoad: Promise<unknown> | undefined
  /** The last write, and the one that hasn't begun yet. */
  let tail: Promise<void> = Promise.resolve()
  let waiting: Promise<void> | undefined

  // a canvas that others have stored may know nothing of the file, or bring a text for it
  watch(
    () => loaded.value && (data.textPath !== path || data.textSnapshot !== undefined),
    unbound => unbound && void load(readFirst),
  )

  /** Never fails: `error` tells. */
  function load(read: () => Promise<StoredText>, signal?: AbortSignal) {
    const wasLoaded = loaded.value
    loading.value = true
    loaded.value = false
    const binding = () => JSON.stringify(BINDING.map(field => data[field]))
    async function run() {
      await tail.catch(() => {}) // was told
      nodeAssetFolder(node.id)
      if (data.textPath && data.textPath !== path) throw failure('文本文件路径无效')
      const before = binding()
      const found = await read()
      signal?.throwIfAborted()
      if (binding() !== before) throw failure('文本副本已变化，请重新加载节点', 409)
      bind(found)
    }
    function fail(cause: unknown) {
      if (signal?.aborted) return void (loaded.value = wasLoaded)
      stored.value = undefined
      error.value = describeError(cause, '文本加载失败')?.message ?? ''
      showErrorToast(cause, '文本加载失败')
    }
    return (latestLoad = run()
      .catch(fail)
      .finally(() => (loading.value = false)))
  }

  async function readFirst() {
    const carried = await carriedText(data, path)
    if (data.textPath) {
      const found = await files().readTextSnapshot(path)
      if (carried === undefined || carried === found.text) return found
      return { text: carried, revision: await files().writeText(path, carried, found.revision) }
    }
    const body = carried ?? inline ?? text.value
    if (typeof body !== 'string') throw failure('文本内容无效')
    show(body)
    return createTextFile(files(), path, body)
  }

  function bind(found: StoredText) {
    stored.value = found
    show(found.text)
    inline = undefined
    for (const field of BINDING.slice(1)) delete data[field]
    data.textPath = path
    tail = Promise.resolve()
    error.value = ''
    loaded.value = true
  }

  /** Writes run one after another, and at most one waits: it takes the text as it is when its turn comes. */
  function save() {
    if (!loaded.value) return Promise.reject(failure('文本尚未加载，无法保存', 409))
    return (waiting ??= tail = tail.then(write, write))
  }

  async function write() {
    waiting = undefined
    if (!loaded.value) return // it is being read anew
    const written = text.value
    try {
      if (data.textPath && data.textPath !== path) throw failure('文本文件路径无效')
      stored.value = {
        text: written,
        revision: await files().writeText(path, written, stored.value!.revision),
      }
      if (!dirty.value) error.value = ''
    } catch (cause) {
      error.value = describeError(cause, '文本保存失败')?.message ?? ''
      throw cause
    }
  }

  /** Waits for a load that has begun, and for the file to hold the text, or the one that it is to replace. */
  async function flush() {
    while (loading.value) await latestLoad
    for (let seen; loaded.value && seen !== tail;) {
      await (seen = tail).catch(() => (seen = save()))
      if (seen === tail && dirty.value && !former.trim()) await (seen = save())
    }
  }

  /** Begins the first load, unless it has begun; resolves once no load runs. */
  async function ready() {
    if (!latestLoad) void load(readFirst)
    while (loading.value) await latestLoad
  }

  return {
    path,
    outputs,
    text,
    dirty,
    loaded: readonly(loaded),
    loading: readonly(loading),
    error: readonly(error),
    /** Undo in an editor brings them back. */
    replaced: readonly(replaced),
    ready,
    /** Changes the text without writing it: for one that is still arriving. */
    show,
    beginReplacing: () => void (former = text.value),
    /** Of an unfinished text that nobody is there to undo, nothing stays, unless it is all that there is. */
    endReplacing({ abandoned }: { abandoned: boolean }) {
      if (abandoned && former.trim()) show(former)
      if (former && former !== text.value) replaced.value = [...replaced.value, former].slice(-MOST_REPLACED)
      former = ''
    },
    save,
    flush,
    /** An edit: it is written at once, and the user is told if that fails. */
    edit(value: string) {
      if (!loaded.value || value === text.value) return
      show(value)
      if (!waiting) save().catch(cause => showErrorToast(cause, '文本保存失败'))
    },
    /** Gives up the text for that of the file. A node that never got a file tries again to make one. */
    async reload(signal?: AbortSignal) {
      if (loading.value) return
      const expected = text.value
      await load(async () => {
        const found = await files()
          .readTextSnapshot(path, signal)
          .catch(cause => (cause.code === 'ENOENT' && !data.textPath ? readFirst() : Promise.reject(cause)))
        if (data.textPath && text.value !== expected) throw failure(CHANGED, 409)
        return found
      }, signal)
      signal?.throwIfAborted()
    },
    /** What the data of a copy has in place of the node's own. */
    async copy() {
      // one that the canvas still holds needn't move into its file for that
      if (latestLoad || data.textPath) await ready()
      if (latestLoad && !loaded.value) throw failure(error.value || '文本尚未加载', 409)
      const { textSnapshotPath = path, textSnapshotPaths } = data
      return { textSnapshot: text.value, textSnapshotPath, textSnapshotPaths, textPath: undefined }
    },
  }
}
