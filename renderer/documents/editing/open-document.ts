import { nextTick, shallowReactive, type Component } from 'vue'
import { failure, statusOf } from '#contracts/errors'
import { isOpaqueAssetName, isUnnamedAsset } from '#contracts/workspace/asset-name'
import { documentErrorText } from '#renderer/documents/document-error'
import type { NodeDocument, NodeObserver, NodeState } from '#renderer/documents/document-host'
import type { DocumentScope } from '#renderer/documents/document-scope'
import type { DocumentResource } from '#renderer/documents/resources'
import type { FileViewerExtension } from '#renderer/documents/viewers/validate-viewer'
import { createSelfSaving, createSourceWriter, type Source } from '#renderer/saving'
import { notUtf8, readFileText, writeFileText, type FileText } from './file-text.ts'

export type OpenDocument = ReturnType<typeof openDocumentEditContext>
export type DocumentEditContext = OpenDocument['context']

export const AUTOSAVE_MS = 400

export const textChanged = () => failure('文档内容已变化，请重新读取后编辑', 409)
export const notIdle = () => failure('文档正在加载或关闭，请稍后重试', 409)
const nodeDeleted = () => failure('节点已删除，未保存的正文已保留，请另存副本。', 410)

/**
 * One open file, or the text of a node. It alone reads and writes it, and orders saves and reloads so that no edit is
 * lost, written twice or written over a newer one. `onGone`: its source is no more, and nothing of it is unsaved.
 */
export function openDocumentEditContext(
  scope: DocumentScope,
  resource: DocumentResource,
  extension: FileViewerExtension,
  onGone: () => void,
) {
  const { files, host, revisions } = scope
  const { path, nodeId } = resource
  const address = nodeId === undefined ? undefined : { canvasPath: path, nodeId }

  const context = shallowReactive({
    resource,
    text: '',
    /** The file that the text belongs to: its links are relative to that. */
    sourcePath: path,
    error: '',
    /** Why the text can't be changed; empty when it can. */
    readOnly: '',
    dirty: false,
    loading: false,
    outputs: [] as { id: string; label: string }[],
    handleId: '',
    ...(address && { mountNode: (element: HTMLElement) => host.mountNode(address, element) }),
    updateText,
    selectOutput,
    flushSave: () => save(),
  })
  const state = shallowReactive({
    component: undefined as Component | undefined,
    closing: false,
    conflict: false,
    ready: Promise.resolve(),
  })

  /** What the source held when it was last read or written. */
  let file: FileText | undefined
  let output: Source = { text: '' }
  /** Set while a view can't write its text: `text` has its words, and this tries again. */
  let rewrite: (() => string) | undefined
  let node: NodeState = { dirty: false, error: '', deleted: false }
  let observer: NodeObserver | undefined

  const saving = createSelfSaving({ pause: AUTOSAVE_MS, write, onEnd: endWrite })
  let cancelled = false
  let replacing: Promise<unknown> | undefined
  let loadInFlight: Promise<void> | undefined

  const canWriteText = () => Boolean(address ?? extension.text) && !context.readOnly
  const isBusy = () => cancelled || state.closing || context.loading
  function assertIdle() {
    if (isBusy()) throw notIdle()
  }

  function setLabel(label: string) {
    if (!cancelled && label !== context.resource.label) context.resource = { ...context.resource, label }
  }

  function showNode({ label, outputs }: NodeDocument, handleId = context.handleId) {
    setLabel(label)
    const found = outputs.find(({ id }) => id === handleId) ?? outputs[0]
    if (!found) throw failure('节点没有文本输出')
    output = { text: found.text }
    Object.assign(context, {
      handleId: found.id,
      outputs: outputs.map(({ id, label }) => ({ id, label })),
      text: found.text,
      sourcePath: found.path ?? path,
    })
  }

  async function read(reload?: { signal?: AbortSignal }) {
    if (address) {
      const found = await (reload
        ? host.reloadNode(address, context.handleId, [output.text, context.text], reload.signal)
        : host.readNode(address))
      reload?.signal?.throwIfAborted()
      if (reload && node.deleted) throw nodeDeleted()
      if (!cancelled) showNode(found)
    } else if (extension.text) {
      await host.holdFiles()
      file = await readFileText(scope, path, reload?.signal)
      Object.assign(context, { text: file.text, readOnly: file.isUtf8 ? '' : documentErrorText(notUtf8()) })
    }
  }

  function load() {
    if (loadInFlight || cancelled) return loadInFlight ?? Promise.resolve()
    if (saving.isUnsaved() || isBusy()) return Promise.reject(notIdle())
    Object.assign(context, { loading: true, error: '' })
    state.ready = loadInFlight = loadView().finally(() => {
      context.loading = false
      loadInFlight = undefined
      followText()
    })
    state.ready.catch(() => {}) // `error` tells
    return state.ready
  }

  async function loadView() {
    // the read has ended before a load does, so that no late answer overtakes a newer one
    const reading = read()
    try {
      const [view] = await Promise.all([extension.load(), reading])
      if (address && !cancelled) observer ??= await host.observeNode(address, followNode)
      if (cancelled) return observer?.release()
      state.component = view.default
    } catch (error) {
      await reading.catch(() => {})
      context.error = documentErrorText(error)
      throw error
    }
  }

  function updateText(text: string, again?: () => string) {
    if (isBusy() || !canWriteText() || !(file ?? context.handleId)) return
    if (text === context.text && !again && !rewrite) return
    rewrite = again
    Object.assign(context, { text, dirty: true })
    if (node.deleted) context.error = documentErrorText(nodeDeleted())
    saving.edited()
  }

  function followNode(now: NodeState) {
    if (cancelled) return
    const cameBack = node.deleted && !now.deleted
    node = { ...now, dirty: now.dirty && !now.deleted }
    context.readOnly = now.readOnly ?? ''
    const unsaved = saving.isUnsaved()
    context.dirty = unsaved || node.dirty
    if (node.deleted) {
      saving.hold()
      if (unsaved) context.error = documentErrorText(nodeDeleted())
      else onGone()
      return
    }
    followText()
    if (cameBack || node.error || !unsaved) context.error = node.error
    if (cameBack) goOnSaving()
  }

  /** Whoever else changes the text of a node: what has no edits of its own shows it, and edits go on from there. */
  function followText() {
    const { text } = node
    if (text === undefined || text === context.text || saving.isUnsaved() || isBusy()) return
    output = { text }
    context.text = text
  }

  function goOnSaving() {
    if (!cancelled && !node.deleted && !replacing) saving.release()
  }

  function markSaved() {
    state.conflict = false
    Object.assign(context, { dirty: node.dirty, error: node.error })
    void nextTick(followText) // by then the node has told of this very text
  }

  /** The text that is shown is the one that is stored. */
  function takeAsSaved() {
    rewrite = undefined
    saving.replaced()
    markSaved()
  }

  /** Resolves once all edits made before or during the call are written. A replacement doesn't wait for itself. */
  async function save({ inReplacement = false, toRead = false } = {}) {
    async function mayGoOn() {
      while (replacing && !inReplacement) await replacing.catch(() => {})
      if (!cancelled && node.deleted && saving.isUnsaved()) throw nodeDeleted()
      return !cancelled && !node.deleted
    }
    if (address) await state.ready.catch(error => (observer || context.dirty) && Promise.reject(error))
    while (await mayGoOn()) {
      await saving.flush()
      if (!(await mayGoOn())) return
      const edits = saving.edits()
      if (!saving.isUnsaved()) await observer?.flushSave(toRead)
      if (!saving.isUnsaved() && edits === saving.edits()) return
    }
  }

  const writeFile = createSourceWriter<FileText>(
    (text, known) => writeFileText(scope, path, known, text),
    () => readFileText(scope, path),
  )
  const writeOutput = createSourceWriter<Source>(
    async (text, known) => {
      if (node.deleted) throw nodeDeleted()
      await host.saveNode(address!, context.handleId, text, known.text)
      return { text }
    },
    async () => {
      const { outputs } = await host.readNode(address!)
      return { text: outputs.find(({ id }) => id === context.handleId)!.text }
    },
  )

  async function write() {
    if (rewrite) context.text = rewrite()
    rewrite = undefined
    if (address) output = await writeOutput(context.text, output)
    else {
      const before = file!
      file = await writeFile(context.text, before)
      revisions.written(before.revision, file.revision)
    }
  }

  function endWrite(error?: unknown) {
    if (error !== undefined) {
      context.error = documentErrorText(node.deleted ? nodeDeleted() : error)
      state.conflict = !node.deleted && statusOf(error) === 409
    } else if (!cancelled && !saving.isUnsaved()) {
      markSaved()
      if (node.deleted) onGone()
    }
  }

  /** Puts another text in place of this one. Edits are saved before, or given up if that works. */
  async function replace(takeText: () => Promise<void>, pending: 'save' | 'discard') {
    assertIdle()
    context.loading = true
    if (pending === 'discard') saving.hold()
    async function run() {
      try {
        await (pending === 'save' ? save({ inReplacement: true }) : saving.idle())
        if (!cancelled) await takeText()
        takeAsSaved()
      } finally {
        context.loading = false
        replacing = undefined
        goOnSaving()
      }
    }
    await (replacing = run())
  }

  async function reloadDisk(expectedText = context.text, signal?: AbortSignal) {
    if (cancelled || !canWriteText()) return
    signal?.throwIfAborted()
    if (context.text !== expectedText) throw textChanged()
    try {
      await replace(() => read({ signal }), 'discard')
    } catch (error) {
      context.error = documentErrorText(error)
      throw error
    }
  }

  async function selectOutput(handleId: string) {
    if (!address || cancelled || handleId === context.handleId) return
    await replace(async () => {
      const found = await host.readNode(address)
      if (!found.outputs.some(({ id }) => id === handleId)) throw failure('文本输出不存在', 404)
      showNode(found, handleId)
    }, 'save')
  }

  /** Takes over what others have written, as long as nothing of this document is unsaved. */
  async function syncFile() {
    const before = file
    if (!before || saving.isUnsaved() || isBusy()) return
    const { revision } = await files.stat(path)
    if (file === before && revision !== before.revision && !saving.isUnsaved() && !isBusy())
      await reloadDisk()
  }

  /** Takes over what was changed on the canvas. */
  async function syncNode() {
    if (!address) return
    assertIdle()
    await save({ toRead: true })
    assertIdle()
    const noted = { edits: saving.edits(), handleId: context.handleId }
    const found = await host.readNode(address)
    if (isBusy() || saving.edits() !== noted.edits || context.handleId !== noted.handleId) throw textChanged()
    showNode(found)
    takeAsSaved()
  }

  /** Text that has nowhere to be saved is safe in a copy now: the document closes. */
  async function acknowledgeSavedCopy(text: string) {
    const isMissing = (error: unknown) => statusOf(error) === 404
    const isGone = address ? node.deleted : await files.stat(path).then(() => false, isMissing)
    if (cancelled || !isGone || !saving.isUnsaved() || text !== context.text) return false
    takeAsSaved()
    onGone()
    return true
  }

  /** Without an answer, or a name, the tab keeps the one that it was opened with, unless that is only an id. */
  async function followName() {
    const file = await files.stat(path).catch(() => {})
    if (file && (!isUnnamedAsset(file) || isOpaqueAssetName(context.resource.label)))
      setLabel(files.fileName(path, file.mime))
  }
  const stopNameWatch = address ? undefined : files.watchName(path, followName)
  if (!address) void followName()
  void load()

  return Object.assign(state, {
    context,
    extension,
    canWriteText,
    hasPendingText: saving.isUnsaved,
    load,
    reloadDisk,
    syncNode,
    sync: () => (address ? syncNode() : syncFile()),
    acknowledgeSavedCopy,
    /** Edits that aren't written yet are dropped. */
    cancelSave() {
      cancelled = true
      saving.hold()
      stopNameWatch?.()
      observer?.release()
    },
  })
}
