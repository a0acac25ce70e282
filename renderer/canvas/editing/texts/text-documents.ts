import { effectScope, onScopeDispose, shallowRef, watch, type EffectScope, type Ref } from 'vue'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { perCanvas } from '#renderer/canvas/core/graph/per-canvas'
import { useViewMoves } from '#renderer/canvas/core/graph/use-view-moves'
import type { CanvasHistory } from '#renderer/canvas/core/history/use-canvas-history'
import { findNodeKind } from '#renderer/canvas/core/kinds/node-kinds'
import { lateBodies } from '#renderer/canvas/core/node/node-bodies'
import { nodeEventsOf } from '#renderer/canvas/core/node/node-events'
import { nodeDisplayLabel } from '#renderer/canvas/core/node/node-label'
import { createTextDocument, type TextNodeDocument } from './text-document.ts'
import type { TextFiles } from './text-file.ts'

export const TEXT_TYPE = 'remote-textNode'

/** All writes of a project wait in one line, and the user's own shouldn't wait behind hundreds of these. */
const AT_A_TIME = 3
/** Each text that moves into its file changes the canvas, which can't be brought up to date while that goes on. */
const REST_MS = 1500

type Texts = { documentOf?: (node: GraphNode) => TextNodeDocument; prefer?: (node: GraphNode) => void }
const textsOf = perCanvas('textDocuments', (): Texts => ({}))

/** The document of a text node. It is the canvas's, so a node without a body has one too. */
export const textDocumentOf = (graph: CanvasGraph, node: GraphNode) => textsOf(graph).documentOf!(node)

/** The node is in sight: its text is read before those that aren't. */
export const preferText = (graph: CanvasGraph, node: GraphNode) => textsOf(graph).prefer?.(node)

export const isUnread = ({ type, data }: GraphNode) =>
  type === TEXT_TYPE && Boolean(data.textPath) && !data.outputs?.text

/** Resolves once the outputs of these nodes hold their texts; fails where one can't be read. */
export async function readTexts(graph: CanvasGraph, nodes: readonly GraphNode[]) {
  for (const node of nodes.filter(isUnread)) {
    const document = textDocumentOf(graph, node)
    await document.ready()
    if (!document.loaded.value) throw failure(document.error.value || '文本尚未加载', 409)
  }
}

/** A model is at work on the node's text, or about to begin. */
export const isBeingWritten = (graph: CanvasGraph, node: GraphNode) =>
  node.type === TEXT_TYPE && textDocumentOf(graph, node).ordered.value !== undefined

/** While a model writes over the node's text, a copy that still has the one before: half a text misleads its readers. */
export function withWholeText(graph: CanvasGraph, node: GraphNode) {
  const before = isBeingWritten(graph, node) && textDocumentOf(graph, node).settled()
  if (!before || !before.trim()) return node
  return { ...node, data: { ...node.data, outputs: { text: { dataType: 'STRING', value: before } } } }
}

/** Resolves once no model is at work on the texts of these nodes any more; fails where one breaks off. */
export async function finishTexts(graph: CanvasGraph, nodes: readonly GraphNode[]) {
  for (const node of nodes.filter(node => isBeingWritten(graph, node)))
    await textDocumentOf(graph, node).ordered.value!.catch(() => {
      throw failure(msg`“${nodeDisplayLabel(node)}”没有写完，请先检查它的文本`, 409)
    })
}

/**
 * In a canvas's view: each text node has a document for as long as it is there. They are read once it is open, while
 * the view rests: each text that arrives would cost a frame of a pan its ease.
 */
export function useTextDocuments(
  graph: CanvasGraph,
  files: () => TextFiles,
  isOpen: () => boolean,
  record: CanvasHistory['recordAside'],
) {
  const open = new Map<GraphNode, { document: TextNodeDocument; scope: EffectScope }>()
  /** Kept after a node has gone: undo on the canvas may bring it back. */
  const replaced = new Map<string, Ref<readonly string[]>>()
  const viewMoves = useViewMoves(graph)
  const unread = { inSight: new Set<GraphNode>(), others: new Set<GraphNode>() }
  let reading = 0
  let resting: ReturnType<typeof setTimeout> | undefined

  function documentOf(node: GraphNode) {
    if (!open.has(node)) {
      const scope = effectScope(true)
      open.set(node, { scope, document: scope.run(() => attach(node))! })
      unread.others.add(node)
    }
    return open.get(node)!.document
  }

  function attach(node: GraphNode) {
    node.data.handles ??= findNodeKind(TEXT_TYPE)!.ports
    if (!replaced.has(node.id)) replaced.set(node.id, shallowRef([]))
    const document = createTextDocument(node, files, replaced.get(node.id)!, (former, by, isGrowing) => {
      const present = () => {
        const found = graph.findNode(node.id) // the node itself may have gone and come back
        return found && documentOf(found)
      }
      async function exchange() {
        const document = present()
        if (document) former.text = await document.exchange(former.text)
      }
      const isTyped = by === 'user' || by === 'documents'
      return record(exchange, {
        arrives: !isTyped,
        nodeId: node.id,
        isGrowing: isTyped ? isGrowing : undefined,
        isLocked: () => present()?.arriving.value === true,
      })
    })
    const { on } = nodeEventsOf(graph, node.id)
    on('save', () => rest().then(document.flush))
    on('copy', () => rest().then(document.copy))
    on('delete', () => {
      // its body asks the same, once it has stopped what is being written
      const isAlone = lateBodies(graph).away.has(node.id)
      if (isAlone && document.loaded.value && document.error.value) throw failure(document.error.value, 409)
    })
    return document
  }

  async function rest() {
    if (!unread.others.size) return
    clearTimeout(resting)
    resting = setTimeout(() => {
      resting = undefined
      readNext()
    }, REST_MS)
  }

  function readNext() {
    while (reading < AT_A_TIME && isOpen() && !viewMoves.value) {
      const node =
        unread.inSight.values().next().value ??
        unread.others.values().find(({ data }) => data.textPath || resting === undefined)
      if (!node) return
      forget(node)
      reading++
      void documentOf(node)
        .ready()
        .then(() => {
          reading--
          readNext()
        })
    }
  }

  function forget(node: GraphNode) {
    unread.inSight.delete(node)
    unread.others.delete(node)
  }

  /** Writes that are under way still end. */
  function close(node: GraphNode) {
    open.get(node)!.scope.stop()
    open.delete(node)
    forget(node)
  }

  Object.assign(textsOf(graph), {
    documentOf,
    prefer(node) {
      if (unread.others.has(node)) unread.inSight.add(node)
      readNext()
    },
  } satisfies Texts)

  watch(
    [() => graph.nodes.value.filter(({ type }) => type === TEXT_TYPE), isOpen],
    ([nodes]) => {
      const present = new Set(nodes)
      for (const node of open.keys()) if (!present.has(node)) close(node)
      nodes.forEach(documentOf)
      readNext()
    },
    { immediate: true },
  )
  watch(viewMoves, readNext)
  onScopeDispose(() => {
    clearTimeout(resting)
    ;[...open.keys()].forEach(close)
  })
}
