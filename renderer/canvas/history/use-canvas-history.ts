import { computed, nextTick, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import type { CanvasEdge, CanvasNode } from '#creative-core/canvas-document'
import { runNodeDeletionGuards } from '#renderer/canvas/editing/deletion-guards'
import { GROUP_TYPE } from '#renderer/canvas/editing/group-frames'
import {
  setGraphEdges,
  setGraphNodes,
  type CanvasGraph,
  type GraphEdge,
  type GraphNode,
} from '#renderer/canvas/graph/canvas-graph'
import {
  copyData,
  recordReader,
  restoreRecord,
  sameRecords,
  storedEdge,
  storedNode,
  type StoredRecord,
} from '#renderer/canvas/graph/stored-records'
import { nodeEventsOf } from '#renderer/canvas/node-kit/node-events'

/** The present state, and 100 to go back to. */
const MOST_STEPS = 101

/** Fields of a node's data that undo brings back. All others stay as they are: undo rolls back the graph, not prompts. */
const undoneData = ({ type }: Pick<GraphNode, 'type'>) =>
  type === GROUP_TYPE ? ['label', 'color', 'collapsed'] : ['label', 'rating']

type Step = { nodes: StoredRecord<CanvasNode>[]; edges: StoredRecord<CanvasEdge>[] }

export type CanvasHistory = ReturnType<typeof useCanvasHistory>

/**
 * Undo and redo for one canvas. Steps hold its structure, not the nodes' data; nodes that are gone keep theirs here
 * until no step knows them. The key names the canvas: another one starts anew, an empty one records nothing.
 */
export function useCanvasHistory(graph: CanvasGraph, key: () => string) {
  const steps = shallowRef<Step[]>([])
  const present = ref(-1)
  const restoring = ref(false)
  /** Batches and drags under way; what happens meanwhile joins their step. */
  const open = ref(0)
  const idle = computed(() => key() !== '' && !restoring.value && open.value === 0)
  const canUndo = computed(() => idle.value && present.value > 0)
  const canRedo = computed(() => idle.value && present.value < steps.value.length - 1)

  const kept = { nodes: new Map<string, GraphNode>(), edges: new Map<string, GraphEdge>() }
  const readNode = recordReader(structureOf)
  const readEdge = recordReader((edge: GraphEdge) => storedEdge(edge, {}))
  let recording: ReturnType<typeof setTimeout> | undefined
  let generation = 0
  let dragging = false

  function look(): Step {
    for (const node of graph.nodes.value) kept.nodes.set(node.id, node)
    for (const edge of graph.edges.value) kept.edges.set(edge.id, edge)
    return { nodes: graph.nodes.value.map(readNode), edges: graph.edges.value.map(readEdge) }
  }

  /** Several requests at once make one step. */
  function record() {
    recording ??= setTimeout(commit)
  }

  function commit() {
    clearTimeout(recording)
    recording = undefined
    if (!idle.value) return
    const now = look()
    const before = steps.value[present.value]
    if (before && sameStep(now, before)) return
    steps.value = [...steps.value.slice(0, present.value + 1), now].slice(-MOST_STEPS)
    present.value = steps.value.length - 1
    forget(kept.nodes, 'nodes')
    forget(kept.edges, 'edges')
  }

  function forget(map: Map<string, unknown>, list: keyof Step) {
    if (map.size === steps.value[present.value]![list].length) return
    const known = new Set(steps.value.flatMap(step => step[list].map(({ id }) => id)))
    for (const id of map.keys()) if (!known.has(id)) map.delete(id)
  }

  /** Starts a stretch that becomes one step; the answer ends it. */
  function hold() {
    commit()
    open.value++
    const started = generation
    return async () => {
      await nextTick()
      if (generation !== started) return
      open.value--
      commit()
    }
  }

  /** Makes one step of all that the work changes, also when it fails. */
  async function batch<T>(work: () => T | Promise<T>): Promise<T> {
    if (!key() || restoring.value) throw failure('画布尚未就绪', 409)
    const end = hold()
    try {
      return await work()
    } finally {
      await end()
    }
  }

  async function restore(target: number) {
    const step = steps.value[target]
    if (!step || !idle.value) return
    const started = generation
    const before = look()
    const ids = new Set(step.nodes.map(({ id }) => id))
    const leaving = graph.nodes.value.filter(({ id }) => !ids.has(id))
    restoring.value = true
    try {
      await askToLeave(graph, leaving)
      if (generation !== started) return
      const replaced = leaving.some(node => graph.findNode(node.id) !== node)
      if (replaced || !sameStep(look(), before)) throw failure('画布已发生变化，请重新撤销或重做', 409)
      show(step, before)
      await nextTick()
      if (generation !== started) return
      steps.value = steps.value.with(target, look())
      present.value = target
    } finally {
      if (generation === started) {
        restoring.value = false
        commit()
      }
    }
  }

  /** Leaves alone what is as it was. */
  function show(step: Step, now: Step) {
    const texts = new Map([...now.nodes, ...now.edges].map(({ id, text }) => [id, text]))
    const nodes = step.nodes.map(({ id, text, value }) => {
      const live = graph.findNode(id)
      return live && texts.get(id) === text ? live : restoreNode(value, live, kept.nodes.get(id))
    })
    const edges = step.edges.map(({ id, text, value }) => {
      const live = graph.findEdge(id)
      if (live && texts.get(id) !== text) restoreRecord('edge', live, value)
      return (
        live ??
        ({ ...copyData(value), data: copyData(kept.edges.get(id)?.data ?? {}) } as object as GraphEdge)
      )
    })
    setGraphNodes(graph, nodes)
    setGraphEdges(graph, edges)
  }

  /** Forgets all steps: the canvas as it is now can't be undone. */
  function adoptRemote() {
    generation++
    clearTimeout(recording)
    recording = undefined
    steps.value = []
    present.value = -1
    kept.nodes.clear()
    kept.edges.clear()
    restoring.value = false
    open.value = 0
    dragging = false
    commit()
  }

  /**
   * Shows a canvas that others have stored. What they have only added, such as finished pictures, becomes a step like
   * any other; after other changes, the earlier steps don't fit any more.
   */
  async function showRemote(show: () => void) {
    commit()
    const before = look()
    show()
    await nextTick()
    const after = look()
    const stays = (['nodes', 'edges'] as const).every(list => {
      const texts = new Set(after[list].map(({ text }) => text))
      return before[list].every(({ text }) => texts.has(text))
    })
    if (stays) commit()
    else adoptRemote()
  }

  watch(key, adoptRemote, { flush: 'sync', immediate: true })
  onScopeDispose(() => {
    generation++
    clearTimeout(recording)
  })

  let endDrag: (() => Promise<void>) | undefined
  const startDrag = () => {
    if (!key() || restoring.value || dragging) return
    endDrag = hold()
    dragging = true
  }
  const stopDrag = () => {
    if (!dragging) return
    dragging = false
    void endDrag?.()
  }
  graph.onNodeDragStart(startDrag)
  graph.onSelectionDragStart(startDrag)
  graph.onNodeDragStop(stopDrag)
  graph.onSelectionDragStop(stopDrag)

  return {
    canUndo,
    canRedo,
    record,
    commit,
    async undo() {
      commit()
      if (canUndo.value) await restore(present.value - 1)
    },
    async redo() {
      commit()
      if (canRedo.value) await restore(present.value + 1)
    },
    batch,
    showRemote,
    /** Every node that an undo could bring back, and those on the canvas: their files are in use. */
    getRetainedNodes: () => [...new Set([...kept.nodes.values(), ...graph.nodes.value])],
  }
}

function structureOf(node: GraphNode): CanvasNode {
  const { data } = node
  const fields = undoneData(node).filter(field => field !== 'rating' || isRating(data.rating))
  return storedNode(node, Object.fromEntries(fields.map(field => [field, data[field]])))
}

const isRating = (value: unknown) =>
  Number.isInteger(value) && (value as number) >= 1 && (value as number) <= 5

const sameStep = (one: Step, other: Step) =>
  sameRecords(one.nodes, other.nodes) && sameRecords(one.edges, other.edges)

/** Nodes that leave put away what they hold, or refuse. */
async function askToLeave(graph: CanvasGraph, nodes: GraphNode[]) {
  const ids = nodes.map(({ id }) => id)
  await runNodeDeletionGuards(graph, ids)
  for (const id of ids) await nodeEventsOf(graph, id).emit('delete')
  await runNodeDeletionGuards(graph, ids)
}

function restoreNode(stored: CanvasNode, live?: GraphNode, last?: GraphNode) {
  const node = live ?? ({ ...copyData(stored), data: copyData(last?.data ?? {}) } as GraphNode)
  if (live) restoreRecord('node', live, stored)
  const data: JsonRecord = node.data
  for (const field of undoneData(node)) {
    const value = stored.data?.[field]
    if (value === undefined) delete data[field]
    else if (data[field] !== value) data[field] = value
  }
  return node
}
