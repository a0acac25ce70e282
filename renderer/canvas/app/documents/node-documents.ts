import { until } from '@vueuse/core'
import { nextTick, watch } from 'vue'
import { failure } from '#contracts/errors'
import { nodeOf, nodeTextFile } from '#contracts/workspace/project-layout'
import type { useOpenCanvases } from '#renderer/canvas/app/use-open-canvases'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { nodeDocumentsOf } from '#renderer/canvas/core/graph/document-views'
import { pluginKinds, pluginKindsSettled } from '#renderer/canvas/core/kinds/plugin-kinds'
import { askForBody } from '#renderer/canvas/core/node/node-bodies'
import { nodeTextPath } from '#renderer/canvas/core/node/node-asset-paths'
import { nodeDisplayLabel } from '#renderer/canvas/core/node/node-label'
import { deleteCanvasNodes } from '#renderer/canvas/editing/delete-nodes'
import { TEXT_TYPE, textDocumentOf } from '#renderer/canvas/editing/texts/text-documents'
import type { DocumentHost, NodeAddress } from '#renderer/documents'
import type { WorkspaceFileClient } from '#renderer/files'
import { currentMessageLanguage, translateUi } from '#renderer/i18n'
import { workInScope } from '#renderer/scope'
import { canvasFilmTitles, canvasTextNodes, nodeTextOutputs } from './node-texts.ts'

type NodeOperations = Omit<DocumentHost, 'mutateFiles' | 'copyFiles' | 'loadNodeHost' | 'holdFiles'>

const LONGEST_MOUNT_WAIT_MS = 2000

const deleted = () => failure('节点已删除，请刷新文件树', 404)
const changed = () => failure('文档内容已变化，请重新读取后编辑', 409)

/**
 * The texts of nodes, for the documents. A node's canvas is opened behind the user's if need be, so there is one road
 * to its text: through the node itself.
 */
export function createNodeDocuments(
  canvases: ReturnType<typeof useOpenCanvases>,
  files: () => WorkspaceFileClient,
): NodeOperations {
  const { step } = workInScope()
  const viewOf = (path: string) => canvases.views().find(({ canvas }) => canvas.id() === path)

  /** What closed canvases had, by their path. */
  const listed = new Map<string, ReturnType<typeof list> & { state: string }>()
  const list = (canvas: unknown) => ({ texts: canvasTextNodes(canvas), titles: canvasFilmTitles(canvas) })

  /** With the file's revision, it isn't read again for as long as that stays. */
  async function look(path: string, signal: AbortSignal, revision = '') {
    const nodes = viewOf(path)?.canvas.graph.nodes.value
    if (nodes) return list({ quorvexCanvas: true, nodes })
    const state = revision && `${revision} ${currentMessageLanguage()}` // nodes without a name have a translated one
    const known = listed.get(path)
    if (state && known?.state === state) return known
    const found = { state, ...list(await files().readJson(path, signal)) }
    listed.set(path, found)
    return found
  }

  async function reach({ canvasPath, nodeId }: NodeAddress) {
    if (!viewOf(canvasPath)) await step(canvases.openBehind(canvasPath))
    const view = viewOf(canvasPath)
    if (!view) throw failure('画布尚未就绪', 409)
    const { graph } = view.canvas
    const node = graph.findNode(nodeId)
    if (!node) throw deleted()
    /** A text node keeps its text in a document of the canvas; other kinds in their outputs, and perhaps a file. */
    const text = node.type === TEXT_TYPE ? textDocumentOf(graph, node) : undefined
    async function settled<Result>(waiting: Result) {
      const result = await step(Promise.resolve(waiting))
      if (graph.findNode(nodeId) !== node) throw failure('节点已变化，请重新操作', 410)
      return result
    }
    await settled(text?.ready())
    return { view, graph, node, text, settled }
  }

  async function readNode(address: NodeAddress) {
    const { node, text, settled } = await reach(address)
    if (text && !text.loaded.value) await settled(text.reload())
    if (text && !text.loaded.value) throw failure(text.error.value || '文本尚未加载')
    const outputs = nodeTextOutputs(node.data)
    if (!outputs.length) throw failure('节点没有文本输出，请刷新文件树')
    const path = textPathOf(node)
    const stored = path && !text ? await settled(files().readText(path)) : ''
    return {
      label: nodeDisplayLabel(node),
      outputs: outputs.map(({ id, label }) => ({
        id,
        label: translateUi(label),
        text: valueOf(node, id) ?? stored,
        path,
      })),
    }
  }

  return {
    readNode,

    listTextNodes: async (...canvas) => (await look(...canvas)).texts,
    listFilmTitles: async (...canvas) => (await look(...canvas)).titles,

    async reloadNode(address, handleId, known, signal) {
      const { node, text, settled } = await reach(address)
      const path = textPathOf(node)
      if (text?.dirty.value && !known.includes(text.text.value)) throw changed()
      if (text) await settled(text.reload(signal))
      else if (path) setValue(node, handleId, await settled(files().readText(path, undefined, signal)))
      return readNode(address)
    },

    async saveNode(address, handleId, value, baseText) {
      const { view, node, text, settled } = await reach(address)
      if (!nodeTextOutputs(node.data).some(({ id }) => id === handleId))
        throw failure('文本输出已删除，请重新打开节点')
      const path = text ? undefined : textPathOf(node)
      const stored = path ? await settled(files().readTextSnapshot(path)) : undefined
      const shown = text ? text.settled() : valueOf(node, handleId)
      const present = [shown ?? stored?.text ?? '', stored?.text ?? baseText]
      if (present.some(found => found !== baseText && found !== value)) throw changed()
      if (text) {
        if (!text.loaded.value) throw failure(text.error.value || '文本尚未加载', 409)
        text.put(value, 'documents')
        return step(text.save())
      }
      if (stored) await settled(files().writeText(path!, value, stored.revision))
      setValue(node, handleId, value)
      await step(view.flushSave())
    },

    async deleteNode(address, signal) {
      const { view, graph, node } = await reach(address)
      await view.canvas.history.batch(() => deleteCanvasNodes(graph, [node], signal))
      await step(view.flushSave())
    },

    async observeNode(address, listener) {
      const { view, graph } = await reach(address)
      const find = () => (canvases.isOpen(address.canvasPath) ? graph.findNode(address.nodeId) : undefined)
      function state() {
        const node = find()
        if (!node) return { dirty: false, error: '', deleted: true }
        const text = node.type === TEXT_TYPE && textDocumentOf(graph, node)
        const own = text
          ? { dirty: text.dirty.value, error: text.error.value }
          : nodeDocumentsOf(graph).states.get(node.id)
        const error = own?.error || view.notice || pluginKinds.errors.get(node.type) || ''
        return {
          ...{ dirty: own?.dirty ?? false, error, deleted: false },
          ...(text && {
            text: text.text.value,
            readOnly: text.arriving.value ? translateUi('文本生成中，请稍后修改') : '',
          }),
        }
      }
      return {
        release: watch(state, listener, { immediate: true }),
        async flushSave(toRead) {
          const node = find()
          if (!node) throw deleted()
          const mayLeave = node.type === TEXT_TYPE && !toRead
          if (mayLeave) textDocumentOf(graph, node).rest('documents')
          await view.flushSave()
        },
      }
    },

    async mountNode(address, element) {
      const { graph, node, settled } = await reach(address)
      const mount = () => nodeDocumentsOf(graph).mounts.get(node.id)
      const loadError = () => pluginKinds.errors.get(node.type)
      await settled(until(pluginKindsSettled).toBe(true))
      askForBody(graph, node.id)
      await settled(until(() => mount() ?? loadError()).toBeTruthy({ timeout: LONGEST_MOUNT_WAIT_MS }))
      const unmount = mount()?.(element)
      if (!unmount) throw failure(loadError() ?? '当前节点未提供文档视图，请确认节点正常加载并更新节点插件')
      await nextTick()
      if (element.isConnected && element.querySelector('.documentNode')) return unmount
      unmount()
      throw failure('节点文档视图加载失败，请重新打开节点')
    },

    fileWritten(path) {
      const nodeId = nodeOf(path)
      if (!nodeId || path !== nodeTextFile(nodeId)) return
      for (const { graph } of canvases.views().map(({ canvas }) => canvas)) {
        const node = graph.findNode(nodeId)
        const text = node?.type === TEXT_TYPE && textDocumentOf(graph, node)
        if (text && !text.dirty.value) void text.reload()
      }
    },
  }
}

function valueOf({ data }: GraphNode, handleId: string) {
  const value = data.outputs?.[handleId]?.value
  return typeof value === 'string' ? value : undefined
}

function setValue({ data }: GraphNode, handleId: string, value: string) {
  data.outputs ??= {}
  data.outputs[handleId] = { ...data.outputs[handleId], dataType: 'STRING', value }
}

const textPathOf = ({ id, data }: GraphNode) => nodeTextPath(id, data.textPath)
