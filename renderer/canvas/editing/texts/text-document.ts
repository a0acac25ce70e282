import {
  computed,
  getCurrentScope,
  onScopeDispose,
  reactive,
  readonly,
  ref,
  shallowRef,
  watch,
  type Ref,
} from 'vue'
import { failure, statusOf } from '#contracts/errors'
import { nodeTextFile } from '#contracts/workspace/project-layout'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { WRITING_PAUSE_MS } from '#renderer/canvas/core/history/history-step'
import type { CanvasHistory } from '#renderer/canvas/core/history/use-canvas-history'
import { nodeAssetFolder } from '#renderer/canvas/core/node/node-asset-paths'
import type { NodeOutputs } from '#renderer/canvas/core/node/node-data'
import { describeError, showErrorToast } from '#renderer/kit'
import { createSelfSaving, createSourceWriter, RETRY_MS } from '#renderer/saving'
import { carriedText, createTextFile, type StoredText, type TextFiles } from './text-file.ts'

export type TextNodeDocument = ReturnType<typeof createTextDocument>

/** Who changes a text. What one of them writes in a row is one step of undo. */
export type TextWriter = 'user' | 'documents' | 'agent' | 'model' | 'file'

const BINDING = ['textPath', 'textSnapshot', 'textSnapshotPath', 'textSnapshotPaths']
/** An editor that opens reads them all. */
const MOST_REPLACED = 10
const MOST_TYPED = 100
/** Who deletes so many letters at once, or most of a short text, can have them back alone. */
const MANY = { ofAny: 20, ofShort: 5 }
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
  /** Makes a step of undo that holds this text. */
  remember: (
    former: { text: string },
    by: TextWriter,
    /** Whether the writer is still at it. */
    isGrowing: () => boolean,
  ) => ReturnType<CanvasHistory['recordAside']>,
) {
  const { data } = node
  const path = nodeTextFile(node.id)
  const loaded = ref(false)
  const loading = ref(false)
  /** In the reader's language; empty while all is well. */
  const error = ref('')
  /** Others have written another text into the file: this one can't be saved, and mustn't be changed. */
  const conflict = ref(false)
  /** What the file holds, as far as is known here. Until then the canvas keeps the text. */
  const stored = ref<StoredText>()
  const outputs = reactive<NodeOutputs>({})
  const text = computed(() => String(outputs.text?.value ?? ''))
  const dirty = computed(() => stored.value !== undefined && text.value !== stored.value.text)
  /** Set while an editor can't write its text as markdown: `text` has its words, and this tries again. */
  let rewrite: (() => string) | undefined
  function show(value: string) {
    rewrite = undefined
    outputs.text = { dataType: 'STRING', value }
  }

  const writer = ref<TextWriter>()
  /** A model's work on the text, from the order to the last word. */
  const ordered = shallowRef<Promise<unknown>>()
  /** What the writer has found: undo brings it back. */
  let former = { text: '' }
  let step: ReturnType<typeof remember>
  let wroteAt = 0
  /** The user's latest steps. */
  let typed: { former: typeof former; step: typeof step }[] = []
  /** As the user has left it each time: where redo in the editor comes to one of them, another step begins. */
  let left: string[] = []

  /** The one way to change a text that has been read. `isUndone` says that an editor goes back in what was written. */
  function put(value: string, by: TextWriter, isUndone = false) {
    if (writer.value === 'model' && by === 'documents') return addLate(value)
    if (value === text.value) return
    wroteAt = Date.now()
    const lost = by === 'user' && !isUndone ? text.value.length - value.length : 0
    const losesMuch = lost >= MANY.ofAny || (lost >= MANY.ofShort && lost > value.length)
    // a step that has come on top ends the stretch
    if (by !== writer.value || step?.isLast() === false || losesMuch) {
      rest()
      writer.value = by
      // what is undone in the editor is no second thing to undo on the canvas: its step becomes smaller
      const undone = isUndone ? typed.find(({ step }) => step?.isLast()) : undefined
      undone?.step!.takeBack()
      const found = (former = undone?.former ?? { text: text.value })
      // a model's text is a step once it is there: the earlier ones can be undone meanwhile
      const isAtIt = () => former === found && writer.value === by && Date.now() - wroteAt < WRITING_PAUSE_MS
      if (by !== 'model') step = remember(found, by, isAtIt)
      if (by === 'user') typed = [...typed, { former, step }].slice(-MOST_TYPED)
    }
    show(value)
    if (isUndone ? value === former.text : lost < 0 && left.includes(value)) rest()
  }

  /** The last letters that were typed in the documents, before a model's first word locked them. */
  function addLate(value: string) {
    former.text = value
  }

  /** This writer has come to an end; or whoever writes, as somebody else begins. */
  function rest(by = writer.value) {
    if (!by || by !== writer.value) return
    const isChanged = former.text !== text.value
    const made = step
    if (by === 'user') left = [...left, text.value].slice(-MOST_TYPED)
    writer.value = step = undefined
    if (!isChanged) made?.takeBack()
    // as with pictures, what a model puts into an empty node is no step
    else if (by === 'model' && former.text.trim()) {
      remember(former, by, () => false)
      replaced.value = [...replaced.value, former.text].slice(-MOST_REPLACED)
    }
  }

  /** The text without what is still arriving. */
  const settled = () => (writer.value === 'model' ? former.text : text.value)
  /** What a model writes over stays in the file meanwhile: whoever leaves in the middle finds it again. */
  const toStore = () => (settled().trim() ? settled() : text.value)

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
  let nextLoad: ReturnType<typeof setTimeout> | undefined
  onScopeDispose(() => clearTimeout(nextLoad))
  /** Held until the text is loaded. A pause would only risk what was typed before it. */
  const saving = createSelfSaving({ pause: 0, write, onEnd: endWrite })
  saving.hold()
  onScopeDispose(() =>
    saving
      .flush()
      .catch(() => {})
      .finally(saving.hold),
  ) // what was typed last is still written

  // a canvas that others have stored may know nothing of the file, or bring a text for it
  watch(
    () => loaded.value && (data.textPath !== path || data.textSnapshot !== undefined),
    unbound => unbound && void load(readFirst),
  )

  /** Never fails: `error` tells. A first load that a full disk or a silent server has prevented is tried again. */
  function load(read: () => Promise<StoredText>, signal?: AbortSignal) {
    clearTimeout(nextLoad)
    const wasLoaded = loaded.value
    loading.value = true
    loaded.value = false
    saving.hold()
    const binding = () => JSON.stringify(BINDING.map(field => data[field]))
    async function run() {
      await saving.idle()
      nodeAssetFolder(node.id)
      if (data.textPath && data.textPath !== path) throw failure('文本文件路径无效')
      const before = binding()
      const found = await read()
      signal?.throwIfAborted()
      if (binding() !== before) throw failure('文本副本已变化，请重新加载节点', 409)
      bind(found)
    }
    function fail(cause: unknown) {
      if (signal?.aborted) {
        loaded.value = wasLoaded
        if (wasLoaded) saving.release()
        return
      }
      const isNews = error.value === ''
      stored.value = undefined
      error.value = describeError(cause, '文本加载失败')?.message ?? ''
      if (isNews) showErrorToast(cause, '文本加载失败')
      const mayPass = !wasLoaded && (statusOf(cause) ?? 500) >= 500
      if (mayPass) nextLoad = setTimeout(() => void load(readFirst), RETRY_MS)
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
    if (stored.value) {
      put(found.text, 'file')
      rest()
    }
    stored.value = found
    show(found.text)
    inline = undefined
    for (const field of BINDING.slice(1)) delete data[field]
    data.textPath = path
    error.value = ''
    conflict.value = false
    loaded.value = true
    saving.replaced()
    saving.release()
  }

  const writeFile = createSourceWriter<StoredText>(
    async (text, { revision }) => ({ text, revision: await files().writeText(path, text, revision) }),
    () => files().readTextSnapshot(path),
  )

  async function write() {
    if (data.textPath && data.textPath !== path) throw failure('文本文件路径无效')
    if (rewrite) show(rewrite())
    stored.value = await writeFile(toStore(), stored.value!)
  }

  function endWrite(cause?: unknown, heard?: boolean) {
    const isNews = error.value === ''
    error.value = cause === undefined ? '' : (describeError(cause, '文本保存失败')?.message ?? '')
    conflict.value = statusOf(cause) === 409
    if (cause !== undefined && isNews && !heard) showErrorToast(cause, '文本保存失败')
  }

  /** Resolves once the text as it is now is in the file. After a failure it is tried again, also by itself. */
  async function save() {
    if (!loaded.value) throw failure('文本尚未加载，无法保存', 409)
    saving.edited()
    await saving.flush()
  }

  /** Waits for a load that has begun, and for the file to hold the text, or the one that it is to replace. */
  async function flush() {
    while (loading.value) await latestLoad
    if (!loaded.value) return
    await saving.flush()
    if (dirty.value && toStore() === text.value) await save()
  }

  /** Begins the first load, unless it has begun; resolves once no load runs. */
  async function ready() {
    if (!latestLoad) void load(readFirst)
    while (loading.value) await latestLoad
  }

  return {
    path,
    /** Ends as the node leaves the canvas, or the canvas closes. */
    scope: getCurrentScope()!,
    outputs,
    text,
    settled,
    dirty,
    loaded: readonly(loaded),
    loading: readonly(loading),
    error: readonly(error),
    conflict: readonly(conflict),
    /** Undo in an editor brings them back. */
    replaced: readonly(replaced),
    ready,
    /** A model is writing. */
    arriving: computed(() => writer.value === 'model'),
    /** Settles with the model that has been asked to write; whoever needs the text waits for it. */
    ordered: readonly(ordered),
    /** Has a model write. */
    async order(write: () => Promise<unknown>) {
      const work = (ordered.value = write())
      await work.finally(() => (ordered.value = undefined))
    },
    /** It isn't written yet: a text may still be arriving. */
    put,
    rest,
    /** Of an unfinished text that nobody is there to undo, nothing stays, unless it is all that there is. */
    giveUp: () => show(toStore()),
    /** Shows this text, and gives the one that was there. */
    async exchange(value: string) {
      await ready()
      if (!loaded.value) throw failure(error.value || '文本尚未加载', 409)
      if (writer.value === 'model') throw failure('文本生成中，请稍后修改', 409)
      const before = text.value
      writer.value = step = undefined
      show(value)
      saving.edited()
      return before
    },
    save,
    flush,
    /** An edit: it is written at once, and the user is told if that fails. */
    edit(value: string, again?: () => string, isUndone = false) {
      if (!loaded.value || (value === text.value && !again && !rewrite)) return
      put(value, 'user', isUndone)
      rewrite = again
      saving.edited()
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
