import { nextTick } from 'vue'
import type { CanvasToolArguments } from '#contracts/agent/canvas-schemas'
import { failure } from '#contracts/errors'
import { untilAborted } from '#contracts/until-aborted'
import { mayBeCanvas } from '#contracts/workspace/project-layout'
import { assertAgentMayWrite, assertProjectAssetPath, isWithin } from '#contracts/workspace/workspace-path'
import { hasCanvasHeader } from '#creative-core/canvas-document'
import { readFileHeader } from '#renderer/files'
import { translateUi } from '#renderer/i18n'
import { assertNobodyWrites } from '#renderer/keys'
import { beginWork, type DocumentScope } from './document-scope.ts'
import { textChanged, type DocumentEditContext, type OpenDocument } from './editing/open-document.ts'
import {
  fileSelection,
  normalizeDocumentPath,
  resourceOf,
  selectionOf,
  type DocumentSelection,
} from './resources.ts'
import type { DocumentTabs } from './tabs/document-tabs.ts'

const switched = () => failure('文档已切换，请重新读取', 409)

/** What agents can do with documents. `restored`: the tabs of last time are back. */
export function createDocumentTools(scope: DocumentScope, tabs: DocumentTabs, restored: Promise<unknown>) {
  const activeDocument = () => tabs.active.value?.document
  const state = () => snapshotOf(activeDocument())
  const withText = (document?: OpenDocument) => ({
    ...snapshotOf(document),
    text: document?.context.text ?? '',
  })

  async function prepare(signal: AbortSignal) {
    const work = beginWork(scope, signal)
    await work.step(untilAborted(restored, work.signal))
    return work
  }

  /** Undo in the editor brings back what an agent has replaced, but not once its tab is closed. */
  async function keepFormer(
    { text, flushSave, sourcePath, resource }: DocumentEditContext,
    signal: AbortSignal,
  ) {
    const isInCanvas = resource.kind === 'canvasNode' && sourcePath === resource.path
    if (!text || isInCanvas) return
    await flushSave()
    await scope.files.keep(sourcePath, signal)
  }

  return {
    state,

    async getDocument(_: unknown, signal: AbortSignal) {
      const { step } = await prepare(signal)
      const document = activeDocument()
      await step(document?.ready)
      await step(document?.syncNode())
      if (document !== activeDocument()) throw switched()
      return withText(document)
    },

    async openDocument(args: CanvasToolArguments<'openDocument'>, signal: AbortSignal) {
      const { step } = await prepare(signal)
      const target = parseDocumentTarget(args)
      const shown = tabs.showing(resourceOf(target, scope.directory))
      // a path that a model has guessed leaves no dead tab in front
      if ('filePath' in target && !shown.length) await step(scope.files.stat(target.filePath, signal))
      const view = globalThis.document.activeElement?.closest('.ext-view') ?? null
      if (!shown.includes(tabs.active.value!)) assertNobodyWrites(view)
      const document = await step(tabs.openSelection(target, { signal, byAgent: true }))
      if (!document) throw switched()
      if (args.handleId !== undefined) await step(document.context.selectOutput(args.handleId))
      if (document !== activeDocument()) throw switched()
    },

    /** Only the document that the agent has read, and only over the text that it has read. */
    async writeDocument(args: CanvasToolArguments<'writeDocument'>, signal: AbortSignal) {
      const { step } = beginWork(scope, signal)
      const document = activeDocument()
      function assertSame() {
        if (!document || document.closing || document.context.loading)
          throw failure('请先打开需要编辑的文档', 409)
        if (document !== activeDocument() || documentIdOf(document) !== args.documentId) throw switched()
        return document
      }
      if (!assertSame().canWriteText()) throw failure('当前文档不支持文本写入')
      await step(document!.ready)
      await step(document!.syncNode())
      function assertAsRead() {
        const { context } = assertSame()
        if (context.text !== args.expectedText) throw textChanged()
        return context
      }
      const { context } = assertSame()
      if (context.resource.kind === 'file') assertWritable(context.resource.path, context.text)
      if (assertAsRead().text !== args.text) await step(keepFormer(context, signal))
      assertAsRead().updateText(args.text)
      await step(context.flushSave())
      return withText(document)
    },

    async closeDocument(args: CanvasToolArguments<'closeDocument'>, signal: AbortSignal) {
      const { step } = await prepare(signal)
      await step(tabs.opened())
      const isNamed = Object.values(args).some(value => value !== undefined)
      const target = isNamed ? parseDocumentTarget(args) : state().selection
      const views = () => (target ? tabs.showing(resourceOf(target, scope.directory)) : [])
      const before = views()
      for (const { id } of before) await step(tabs.closeTab(id, { signal }))
      await step(nextTick())
      return {
        selection: snapshotOf(before[0]?.document).selection ?? target,
        closedViews: before.filter(({ id }) => !tabs.get(id)).length,
        remainingViews: views().length,
        document: state(),
      }
    },

    async moveDocument(args: CanvasToolArguments<'moveDocument'>, signal: AbortSignal) {
      const { step } = await prepare(signal)
      await step(tabs.opened())
      const shown = activeDocument()?.context.resource
      const source = args.path ?? (shown?.kind === 'file' ? shown.path : undefined)
      if (source === undefined) throw failure('请先打开需要移动的文件文档；画布节点请用画布工具操作')
      const [path, target] = [normalizeDocumentPath(source), normalizeDocumentPath(args.target)]
      for (const end of [path, target]) {
        assertAgentMayWrite(end)
        assertProjectAssetPath(end)
      }
      const written = globalThis.document.activeElement?.closest<HTMLElement>('.ext-view')?.dataset.path
      if (written !== undefined && isWithin(written, path)) assertNobodyWrites() // its view is built anew
      const { entries } = await step(scope.files.list('', signal))
      const found = entries.filter(entry => isWithin(entry.path, path))
      if (!found.length) await step(scope.files.stat(path, signal)) // fails, in the server's words
      const isJson = mayBeCanvas(path) && found.some(entry => entry.path === path && entry.type === 'file')
      if (isJson && (await step(readFileHeader(scope.files, path)))?.isCanvas)
        throw failure('画布文件请使用 renameCanvas 或 moveCanvas')
      await step(scope.host.mutateFiles({ path, target }, signal))
      return { path: target, previousPath: path, document: state() }
    },
  }
}

function assertWritable(path: string, text: string) {
  assertAgentMayWrite(path)
  if (mayBeCanvas(path) && hasCanvasHeader(text.slice(0, 4096)))
    throw failure('画布文件请使用画布工具修改、重命名或删除；复制请使用 duplicateCanvas', 409)
}

function parseDocumentTarget(args: CanvasToolArguments<'openDocument'>): DocumentSelection {
  const { path, canvasPath, nodeId, handleId } = args
  if (path !== undefined && (canvasPath ?? nodeId ?? handleId) === undefined)
    return fileSelection(normalizeDocumentPath(path))
  if (path !== undefined || canvasPath === undefined || nodeId === undefined)
    throw failure('请指定文件 path，或完整的 canvasPath 和 nodeId；两种目标不能混用')
  const label = `${translateUi('未命名节点')} · ${nodeId.slice(0, 8)}`
  return { canvasPath: normalizeDocumentPath(canvasPath), nodeId, label }
}

const snapshotOf = (document?: OpenDocument) => ({
  documentId: document ? documentIdOf(document) : null,
  canWriteText: document?.canWriteText() ?? false,
  selection: document ? selectionOf(document.context.resource) : null,
  handleId: document ? handleOf(document) : null,
  dirty: document?.context.dirty ?? false,
  saveError: document?.context.error || null,
})

const handleOf = ({ context, extension }: OpenDocument) =>
  context.handleId || (extension.text ? 'text' : null)

const ids = new WeakMap<OpenDocument, { handle: string | null; id: string }>()

/** An id that stays for as long as one open document shows one output. */
function documentIdOf(document: OpenDocument) {
  const handle = handleOf(document)
  if (ids.get(document)?.handle !== handle) ids.set(document, { handle, id: crypto.randomUUID() })
  return ids.get(document)!.id
}
