import { computed, nextTick, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { failure } from '#contracts/errors'
import { type JsonRecord, sameJson } from '#contracts/json'
import type { CanvasEdge, CanvasNode } from '#creative-core/canvas-document'
import {
  setGraphEdges,
  setGraphNodes,
  type CanvasGraph,
  type GraphEdge,
  type GraphNode,
} from '#renderer/canvas/core/graph/canvas-graph'
import type { CanvasLook, CanvasRecords } from '#renderer/canvas/core/graph/canvas-records'
import { copyData, restoreRecord, type StoredRecord } from '#renderer/canvas/core/graph/stored-records'
import { askToLeave } from '#renderer/canvas/core/node/leave-canvas'
import { undoneFields } from '#renderer/canvas/core/node/node-fields'
import { inUsersHands } from '#renderer/keys'
import { byId, changeBetween } from './arrivals.ts'
import {
  sameNode,
  sameStep,
  sameStructure,
  structureOf,
  undoneValue,
  type Aside,
  type AsideState,
  type Hand,
  type HistoryStep,
} from './history-step.ts'
import { mediaOf, restoreMedia, sameMedia } from './media-steps.ts'
import { watchPrompts } from './prompt-steps.ts'
import { withSyncedPrompts } from './storyboard-steps.ts'

/** The present state, and 100 to go back to. */
const MOST_STEPS = 101

export type CanvasHistory = ReturnType<typeof useCanvasHistory>

/**
 * Undo and redo for one canvas. Steps bring back its structure, not the nodes' data; nodes that are gone keep theirs here
 * until no step knows them. The key names the canvas: another one starts anew, an empty one records nothing.
 */
export function useCanvasHistory(graph: CanvasGraph, records: CanvasRecords, key: () => string) {
  const steps = shallowRef<HistoryStep[]>([])
  const present = ref(-1)
  /** How many steps were ever made. */
  const made = ref(0)
  const restoring = ref(false)
  /** How many pieces of others' work are under way. */
  let others = 0
  /** The user has been at work on the canvas meanwhile: what changes may be theirs. */
  let isShared = false
  const isOthers = () => others > 0 && !isShared
  /** Batches and drags under way; what happens meanwhile joins their step. */
  const open = ref(0)
  const idle = computed(() => key() !== '' && !restoring.value && open.value === 0)
  const canUndo = computed(() => idle.value && present.value > 0)
  const canRedo = computed(() => idle.value && present.value < steps.value.length - 1)

  const kept = { nodes: new Map<string, GraphNode>(), edges: new Map<string, GraphEdge>() }
  let recording: ReturnType<typeof setTimeout> | undefined
  /** Grows when the steps are forgotten: what began before has nothing to record any more. */
  let version = 0
  let dragging = false
  /** Steps that wait until a stretch has ended, or another step is shown. */
  let asides: (() => void)[] = []

  function look(): HistoryStep {
    for (const node of graph.nodes.value) kept.nodes.set(node.id, node)
    for (const edge of graph.edges.value) kept.edges.set(edge.id, edge)
    return records.read()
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
    if (!before) add(now)
    else if (sameStep(now, before))
      steps.value[present.value] = { ...before, ...now } // an empty node may have got its picture
    else if (others || sameStep(now, before, sameStructure)) takeIn(before, now, { isOthers: isOthers() })
    else add(now) // files arrive when they are ready; all else is the user's own
  }

  /**
   * Makes a step of something that changes now and isn't of the graph; after the stretch that is being held, unless that
   * has changed nothing yet. What `joins` goes back together with the stretch. The answer takes it back, unless others
   * have followed.
   */
  function recordAside(
    aside: Aside,
    { arrives = false, joins = false, ...state }: AsideState & { arrives?: boolean; joins?: boolean } = {},
  ) {
    if (!key()) return
    commit()
    const keepsRedo = arrives || others > 0 || restoring.value
    const isStretch = open.value > 0 && !keepsRedo && !sameStep(look(), steps.value[present.value]!)
    const isRest = state.isRest || (isStretch && joins)
    if (restoring.value || isStretch)
      return void asides.push(() => recordAside(aside, { arrives: keepsRedo, ...state, isRest }))
    const own = { aside, isOthers: isOthers() && !state.isGrowing, ...state }
    add(withAside(steps.value[present.value]!, own), keepsRedo ? later() : [])
    if (keepsRedo && !state.isGrowing) raiseGrowing()
    const isLast = () => present.value > 0 && steps.value[present.value]!.aside === aside
    return {
      isLast,
      takeBack() {
        if (isLast() && !restoring.value) steps.value = steps.value.toSpliced(present.value--, 1)
      },
    }
  }

  /** This step and the next change places, where what each has changed can be told from the other. */
  function exchange(at: number) {
    const [before, first, last] = steps.value.slice(at - 1, at + 2) as [HistoryStep, HistoryStep, HistoryStep]
    const between = changeBetween(first, last)(before)
    const isSame = sameStep(changeBetween(before, first)(between), last)
    if (isSame) steps.value = steps.value.toSpliced(at, 2, withAside(between, last), withAside(last, first))
    return isSame
  }
  const hasNode = (step: HistoryStep, { nodeId }: HistoryStep) => step.nodes.some(({ id }) => id === nodeId)

  /** What comes from elsewhere while the user writes is a step below that: undo takes back their own words first. */
  function raiseGrowing() {
    const arrived = steps.value[present.value]!
    for (let at = present.value - 1; at > 0; at--) {
      const growing = steps.value[at]!
      if (!growing.isGrowing?.() || !hasNode(arrived, growing) || !exchange(at)) return
    }
  }

  /**
   * What can't be undone now lets the step before it go first. For agents, so does a picture that was made anew, and what
   * the user has typed, unless it was over their own words.
   */
  function lowerLocked(by: Hand) {
    const made = steps.value.slice(0, present.value + 1)
    const free = made.findLastIndex(step => !step.isLocked?.() && mayUndo(step, by))
    const isBelow = (step: HistoryStep) => hasNode(made[free - 1]!, step)
    const isTypedBeside = ({ isGrowing, nodeId }: HistoryStep) => isGrowing && nodeId !== made[free]!.nodeId
    const stays = (step: HistoryStep) =>
      by === 'user' ? isBelow(step) : step.isResult || (isBelow(step) && isTypedBeside(step))
    if (free < 1 || !made.slice(free + 1).every(stays)) return
    for (let at = free; at < present.value; at++) if (!exchange(at)) break
    commit()
  }

  /** What can be redone. */
  const later = () => steps.value.slice(present.value + 1)

  /** Only the user's own edits end redo. */
  function add(step: HistoryStep, redone: readonly HistoryStep[] = []) {
    steps.value = [...steps.value.slice(0, present.value + 1), step, ...redone].slice(-MOST_STEPS)
    present.value = steps.value.length - redone.length - 1
    made.value++
    forget(kept.nodes, 'nodes')
    forget(kept.edges, 'edges')
  }

  /** For what comes by itself, such as finished pictures. */
  function arrive<Result>(change: () => Result): Result {
    commit()
    const before = look()
    try {
      return change()
    } finally {
      if (key()) takeIn(before, look(), { isResult: true })
    }
  }

  /** For the work of agents, also where that makes steps itself. */
  async function byOthers<Result>(work: () => Promise<Result>) {
    commit()
    if (!others++) isShared = open.value > 0
    try {
      return await work()
    } finally {
      await nextTick()
      commit()
      others--
    }
  }

  /** What others have changed is a step like any other, but all that can be redone gets it as well. */
  function takeIn(before: HistoryStep, now: HistoryStep, { isOthers, isResult }: AsideState = {}) {
    const withNews = changeBetween(before, now)
    const last = steps.value[present.value]!
    const next = idle.value ? { ...last, ...now } : withNews(last)
    const redone = later().map(withNews)
    // while another step is being shown, nothing may come between the two
    if (sameStep(next, last) || restoring.value)
      steps.value = [...steps.value.slice(0, present.value), next, ...redone]
    else {
      const known = byId(before.nodes)
      const added = now.nodes.flatMap(({ id }) => (known.has(id) ? [] : id))
      const made = { isOthers, isResult: isResult && !added.length, isWritten: watchPrompts(graph, added) }
      add(withAside(next, made), redone)
      raiseGrowing()
    }
  }

  function forget(map: Map<string, unknown>, list: keyof CanvasLook) {
    if (map.size === steps.value[present.value]![list].length) return
    const known = new Set(steps.value.flatMap(step => step[list].map(({ id }) => id)))
    for (const id of map.keys()) if (!known.has(id)) map.delete(id)
  }

  async function undo(by: Hand = 'user') {
    commit()
    if (!canUndo.value) return
    const before = steps.value
    lowerLocked(by)
    const lowered = steps.value
    const step = lowered[present.value]!
    try {
      if (!mayUndo(step, by)) throw step.isGrowing?.() ? inUsersHands() : notOthers()
      await restore(present.value - 1)
    } catch (error) {
      if (steps.value === lowered) steps.value = before // the user's own undo finds their steps in order
      throw error
    }
    if (step.isRest) await undo()
  }

  /** The step that was just made, for whoever offers to take back that one, and none that follows it. */
  function lastStep() {
    commit()
    const [place, count] = [present.value, made.value]
    const isLast = () => present.value === place && made.value === count
    return {
      /** Reactive. */
      isLast,
      async undo() {
        commit()
        if (isLast()) await undo()
      },
    }
  }

  /** Starts a stretch that becomes one step; the answer ends it. */
  function hold() {
    commit()
    open.value++
    const started = version
    return async () => {
      await nextTick()
      if (version !== started) return
      open.value--
      commit()
      if (!open.value) asides.splice(0).forEach(record => record())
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

  /**
   * Makes a step of what the user types in a field of a node. What `goesOn` is one with what they have typed just before,
   * and nothing is one if it reads as it did before that.
   */
  async function type(work: () => unknown, { goesOn, ...state }: AsideState & { goesOn: boolean }) {
    commit()
    const count = made.value
    await work()
    commit()
    if (made.value !== count + 1) return
    const typed = { ...steps.value[present.value]!, ...state, isOthers: false }
    const isOne = goesOn && steps.value[present.value - 1]!.isGrowing === state.isGrowing
    const earlier = steps.value.slice(0, present.value - (isOne ? 1 : 0))
    const isStep = !sameStep(typed, earlier.at(-1)!)
    steps.value = [...earlier, ...(isStep ? [typed] : []), ...later()]
    present.value = earlier.length - (isStep ? 0 : 1)
  }

  /**
   * Moves others because of the picture that a node has got. It is no step of its own: they stand so in each state that
   * shows the picture, and go back with it.
   */
  function moveForMedia(node: GraphNode, move: () => void) {
    if (open.value && !restoring.value) return move()
    commit()
    if (!idle.value) return
    const before = byId(look().nodes)
    move()
    const now = byId(look().nodes)
    const stand = (record: StoredRecord<CanvasNode>) => {
      const [last, next] = [before.get(record.id), now.get(record.id)]
      return next && next !== last && sameNode(record, last) ? next : record
    }
    const shows = steps.value.map(({ nodes }) =>
      nodes.some(record => record.id === node.id && sameMedia(record, now.get(node.id))),
    )
    const from = shows.lastIndexOf(false, present.value) + 1
    const to = shows.indexOf(false, present.value)
    steps.value = steps.value.map((step, at) =>
      at < from || (to >= 0 && at >= to) ? step : { ...step, nodes: step.nodes.map(stand) },
    )
  }

  async function restore(target: number) {
    const step = steps.value[target]
    if (!step || !idle.value) return
    const started = version
    const before = look()
    const ids = new Set(step.nodes.map(({ id }) => id))
    const leaving = graph.nodes.value.filter(({ id }) => !ids.has(id))
    restoring.value = true
    try {
      await askToLeave(
        graph,
        leaving.map(({ id }) => id),
        { ending: 'none' },
      )
      if (version !== started) return
      const replaced = leaving.some(node => graph.findNode(node.id) !== node)
      if (replaced || !sameStep(look(), before)) throw failure('画布已发生变化，请重新撤销或重做', 409)
      withSyncedPrompts(graph, () => show(step, before))
      await (target < present.value ? steps.value[present.value] : step)?.aside?.()
      await nextTick()
      if (version !== started) return
      steps.value = steps.value.with(target, { ...step, ...look() })
      present.value = target
    } finally {
      if (version === started) {
        restoring.value = false
        commit()
        asides.splice(0).forEach(record => record())
      }
    }
  }

  /** Leaves alone what is as it was. */
  function show(step: HistoryStep, now: HistoryStep) {
    const shown = { nodes: byId(now.nodes), edges: byId(now.edges) }
    const nodes = step.nodes.map(record => {
      const live = graph.findNode(record.id)
      if (live && sameNode(record, shown.nodes.get(record.id))) return live
      const node = restoreNode(structureOf(record).value, live, kept.nodes.get(record.id))
      restoreMedia(node, record)
      return node
    })
    const edges = step.edges.map(record => {
      const live = graph.findEdge(record.id)
      if (live && !sameStructure(record, shown.edges.get(record.id)))
        restoreRecord('edge', live, record.value)
      return live ?? restoreEdge(record.value, kept.edges.get(record.id))
    })
    setGraphNodes(graph, nodes)
    setGraphEdges(graph, edges)
  }

  /** Forgets all steps: the canvas as it is now can't be undone. */
  function adoptRemote() {
    version++
    clearTimeout(recording)
    recording = undefined
    steps.value = []
    present.value = -1
    kept.nodes.clear()
    kept.edges.clear()
    restoring.value = false
    open.value = 0
    dragging = false
    asides = []
    commit()
  }

  /**
   * Shows a canvas that others have stored. What they have only added, such as finished pictures, arrives; after other
   * changes, the earlier steps don't fit any more.
   */
  async function showRemote(show: () => void) {
    commit()
    const started = version
    const before = look()
    show()
    await nextTick()
    if (version !== started) return
    const after = look()
    const stays = (['nodes', 'edges'] as const).every(list => {
      const now = byId<StoredRecord>(after[list])
      return before[list].every(record => sameStructure(record, now.get(record.id)))
    })
    if (stays) takeIn(before, after)
    else adoptRemote()
  }

  watch(key, adoptRemote, { flush: 'sync', immediate: true })
  onScopeDispose(() => {
    version++
    clearTimeout(recording)
  })

  let endDrag: (() => Promise<void>) | undefined
  const startDrag = () => {
    if (!key() || restoring.value || dragging) return
    isShared = true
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
    recordAside,
    arrive,
    byOthers,
    commit,
    undo,
    lastStep,
    type,
    async redo(by: Hand = 'user') {
      commit()
      if (!canRedo.value) return
      if (!mayUndo(steps.value[present.value + 1]!, by)) throw notOthers()
      await restore(present.value + 1)
      if (steps.value[present.value + 1]?.isRest) await restore(present.value + 1)
      if (by === 'agent') raiseGrowing()
    },
    /**
     * The wires into a node that undo or redo would take away or bring back; none where the node itself would go, and
     * nothing if there is no such step.
     */
    nextWires(direction: 'undo' | 'redo', nodeId: string) {
      commit()
      const [now, next] = [0, direction === 'undo' ? -1 : 1].map(by => steps.value[present.value + by])
      if (!now || !next) return
      if (!next.nodes.some(({ id }) => id === nodeId)) return []
      const [shown, coming] = [byId(now.edges), byId(next.edges)]
      return [...now.edges, ...next.edges].flatMap(({ id, value }) =>
        value.target === nodeId && shown.has(id) !== coming.has(id) ? value : [],
      )
    },
    /** Tells that the user is at work on the canvas: agents at work at the same moment don't undo what comes of it. */
    share: () => void (isShared = true),
    batch,
    moveForMedia,
    showRemote,
    /** Every node that an undo could bring back, also with another picture, and those on the canvas: their files are in use. */
    getRetainedNodes(): { id: string; data?: unknown }[] {
      const records = [...new Set(steps.value.flatMap(step => step.nodes))]
      const shown = records.map(record => ({ id: record.id, data: { outputs: mediaOf(record) } }))
      return [...new Set([...kept.nodes.values(), ...graph.nodes.value]), ...shown]
    },
  }
}

/** The same state of the canvas, reached by this alone. */
const withAside = ({ nodes, edges }: HistoryStep, reached: AsideState & { aside?: Aside } = {}) => ({
  ...reached,
  nodes,
  edges,
})

const mayUndo = ({ isOthers, isWritten }: HistoryStep, by: Hand) =>
  by === 'user' || (isOthers === true && !isWritten?.())

const notOthers = () =>
  failure(
    '最近一步是用户的操作或自动出现的结果，智能体只能撤销和重做自己的改动；请用其他画布工具改回自己的改动',
    409,
  )

function restoreNode(stored: CanvasNode, live?: GraphNode, last?: GraphNode) {
  const node = live ?? ({ ...copyData(stored), data: copyData(last?.data ?? {}) } as GraphNode)
  if (live) restoreRecord('node', live, stored)
  const data: JsonRecord = node.data
  if (!live) delete data.batchStart // a node that comes back orders nothing
  for (const field of undoneFields(node.type)) {
    const value = stored.data?.[field]
    if (sameJson(undoneValue(field, data[field]), value)) continue
    if (value === undefined) delete data[field]
    else data[field] = copyData(field === 'storyboard' ? { revision: crypto.randomUUID(), ...value } : value)
  }
  return node
}

const restoreEdge = (stored: CanvasEdge, last?: GraphEdge) =>
  copyData({ ...stored, data: last?.data ?? {} }) as object as GraphEdge
