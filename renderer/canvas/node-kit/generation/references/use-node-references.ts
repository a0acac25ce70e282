import { computed, shallowReactive } from 'vue'
import { failure } from '#contracts/errors'
import type { ReferenceHistoryEntry } from '#contracts/generation/reference-history'
import { isPlaceholderLabel } from '#contracts/workspace/placeholder-label'
import {
  isPromptModel,
  promptModelFromText,
  promptModelToText,
  type PromptModel,
} from '#creative-core/prompt-model'
import { useCanvasGraph, type GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { connectPorts } from '#renderer/canvas/core/ports/connection-rules'
import { nodeDataFlow, type TargetInputValue } from '#renderer/canvas/core/ports/data-flow'
import { findPort, nodePorts } from '#renderer/canvas/core/ports/node-ports'
import {
  assertPromptReferencesConnected,
  promptModelWithReferences,
  promptReferenceItems,
  saysOnly,
  referenceKindLabel,
  referenceKinds,
} from '#renderer/canvas/core/ports/prompt-references'
import { encodeReferenceKey, sortByReferenceOrder } from '#renderer/canvas/core/ports/reference-keys'
import { isDataTypeCompatible, isTypedValue, type MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { finishTexts, isBeingWritten, readTexts } from '#renderer/canvas/editing/texts/text-documents'
import {
  getReferencesTool,
  pageOf,
  setReferenceOrderTool,
} from '#renderer/canvas/node-kit/generation/generation-functions'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import type { MentionItem, ReferenceMention } from '#renderer/canvas/node-kit/prompt/reference-menu-rows'
import { reorderReferences } from './reorder-references.ts'

/** An output elsewhere on the canvas that could be connected. */
type Candidate = MentionItem & Pick<TargetInputValue, 'source' | 'sourceHandle'>

export type NodeReferences = ReturnType<typeof useNodeReferences>

/** What a node's prompt can speak of: all that is wired into its input, in the user's own order. */
export function useNodeReferences({ node, nodeEvent, nodeTools }: NodeContext, port = 'in') {
  const graph = useCanvasGraph()
  const { getTargetValues, feeds } = nodeDataFlow(graph)
  const pictures = shallowReactive(new Map<string, string>())

  const references = computed<readonly TargetInputValue[]>({
    get: () => sortByReferenceOrder(getTargetValues(node.id, port), storedOrder()[port]),
    set: ordered =>
      (node.data.referenceOrder = { ...storedOrder(), [port]: ordered.map(encodeReferenceKey) }),
  })
  const storedOrder = () => (node.data.referenceOrder ?? {}) as Record<string, string[] | undefined>

  const sources = () => references.value.map(({ source }) => graph.findNode(source)!)

  const mentions = computed(() =>
    promptReferenceItems(references.value, key => pictures.get(key)).map((item): ReferenceMention => {
      const { source } = references.value.find(value => encodeReferenceKey(value) === item.id)!
      return { ...item, label: ownLabel(graph.findNode(source)) || item.name }
    }),
  )

  const input = () => findPort(node, 'target', port)
  const kinds = computed(() => referenceKinds.filter(kind => isDataTypeCompatible(input()?.dataType, kind)))

  const candidates = computed(() => {
    const connected = new Set(references.value.map(encodeReferenceKey))
    return graph.nodes.value
      .filter(({ id, connectable }) => id !== node.id && connectable !== false)
      .flatMap(outputsOf)
      .filter(({ id, kind }) => kinds.value.includes(kind) && !connected.has(id))
  })

  /** Wires an output into the node, and gives it as the prompt knows it. */
  function connect(key: string) {
    const mentioned = () => mentions.value.find(({ id }) => id === key)
    const candidate = mentioned() ? undefined : candidates.value.find(({ id }) => id === key)
    if (candidate) {
      const { source, sourceHandle } = candidate
      if (!connectPorts(graph, { source, sourceHandle, target: node.id, targetHandle: port }))
        throw failure('当前节点不支持引用这个素材')
    }
    const reference = mentioned()
    if (!reference) throw failure('素材已变化，请重新选择', 409)
    return reference
  }

  function remove({ source, sourceHandle }: TargetInputValue) {
    const isMeant = (edge: {
      source: string
      target: string
      sourceHandle?: string | null
      targetHandle?: string | null
    }) =>
      edge.source === source &&
      edge.sourceHandle === sourceHandle &&
      edge.target === node.id &&
      edge.targetHandle === port
    graph.removeEdges(graph.edges.value.filter(isMeant))
  }

  function setPrompt(model: PromptModel) {
    node.data.promptModel = model
    node.data.prompt = promptModelToText(model)
  }

  /** Texts far from the view are read some time after the canvas opens. Fails where one can't be. */
  const readAll = () => readTexts(graph, sources())

  /** What goes out with an order is whole: texts are read, and no model is still writing one. */
  async function completeAll() {
    await readAll()
    const waitsForThis = ({ id }: GraphNode) => isBeingWritten(graph, node) && feeds(node.id, id)
    await finishTexts(
      graph,
      sources().filter(source => !waitsForThis(source)),
    )
  }

  /** Comes before a generation: brings the prompt's tags up to date with the references, and fails where one is gone. */
  async function preparePrompt() {
    await completeAll()
    const model = storedPrompt(node)
    assertPromptReferencesConnected(model, mentions.value)
    setPrompt(promptModelWithReferences(model, mentions.value))
  }

  const isMentioned = (key: string) => JSON.stringify(storedPrompt(node)).includes(key)

  /** Speaks of a reference on a line of its own, the last unless another is named. Gives whether it wasn't there yet. */
  function mention(key: string, at = Infinity) {
    const reference = mentions.value.find(({ id }) => id === key)
    const model = storedPrompt(node)
    if (!reference || isMentioned(key)) return false
    const tag = { type: 'Mention' as const, id: reference.id, name: reference.name }
    const line = [tag, { type: 'Write' as const, text: ' ' }]
    const written = promptModelToText(model).trim() ? model : []
    setPrompt(promptModelWithReferences(written.toSpliced(at, 0, line), mentions.value))
    return true
  }

  /** Takes away a line that still says only this, and gives its place; -1 where there is none. */
  function unmention(key: string) {
    const model = storedPrompt(node)
    const place = model.findIndex(line => saysOnly(line, key))
    if (place >= 0) setPrompt(promptModelWithReferences(model.toSpliced(place, 1), mentions.value))
    return place
  }

  nodeTools.register({
    ...getReferencesTool,
    execute(page) {
      const listed = references.value.map(({ source, sourceHandle, dataType, value }, index) => ({
        index: index + 1,
        source,
        sourceHandle,
        dataType,
        available: value !== undefined,
      }))
      const { items, ...more } = pageOf(listed, page)
      return { handleId: port, references: items, ...more }
    },
  })
  nodeTools.register({
    ...setReferenceOrderTool,
    execute({ references: given, mode, before }) {
      const [current, keys] = [references.value, given].map(list => list.map(encodeReferenceKey))
      const order = reorderReferences(current!, keys!, mode, before && encodeReferenceKey(before))
      references.value = sortByReferenceOrder(references.value, order)
      return { handleId: port, references: given }
    },
  })

  nodeEvent.on('copy', () => {
    const order = { ...storedOrder(), [port]: references.value.map(encodeReferenceKey) }
    const promptModel = promptModelWithReferences(storedPrompt(node), mentions.value)
    return { referenceOrder: order, promptModel, prompt: promptModelToText(promptModel) }
  })

  return {
    references,
    mentions,
    candidates,
    kinds,
    connect,
    remove,
    isMentioned,
    mention,
    unmention,
    readAll,
    completeAll,
    preparePrompt,
    /** For the history of generations: what the prompt's markers stood for. */
    history: (): ReferenceHistoryEntry[] =>
      mentions.value.map(({ id, kind }) => {
        const index = references.value.findIndex(value => encodeReferenceKey(value) === id)
        return { index: index + 1, name: ownLabel(graph.findNode(references.value[index]!.source)), kind }
      }),
    /** A small picture for the reference's tag. */
    setPicture: (reference: TargetInputValue, url: string) =>
      void pictures.set(encodeReferenceKey(reference), url),
  }
}

export function storedPrompt({ data: { promptModel, prompt } }: GraphNode) {
  if (isPromptModel(promptModel) && promptModel.length) return promptModel
  return typeof prompt === 'string' && prompt ? promptModelFromText(prompt) : []
}

/** Empty for names that tell a reader nothing. */
function ownLabel(node: GraphNode | undefined) {
  const label = node?.data.label ?? ''
  return isPlaceholderLabel(label) ? '' : label
}

function outputsOf(node: GraphNode): Candidate[] {
  return nodePorts(node, 'source').flatMap(({ id: sourceHandle }) => {
    const output = node.data.outputs?.[sourceHandle]
    const kind = referenceKinds.find(known => known === output?.dataType)
    if (!kind || !isTypedValue(output) || output.value === '') return []
    const from = { source: node.id, sourceHandle }
    const kindLabel = referenceKindLabel(kind)
    const label = ownLabel(node) || kindLabel
    const media = typeof output.value === 'object' ? (output.value as MediaValue) : undefined
    return [{ ...from, id: encodeReferenceKey(from), name: `${kindLabel} · ${label}`, label, kind, media }]
  })
}
