/*
 * Keeps the handlers that nodes register and runs an action only while its node, its canvas and
 * the view still fit together. A run looks up the node's entry, marks it as running and gives the
 * handler assertCurrent, to be called again after waiting. The canvas tools and the video actions
 * both build on this registry; the former add the loaded models and the recently used tools, which
 * are dropped when the scope changes.
 */
import { shallowReactive, shallowRef, watch } from 'vue'
import { failure } from '#contracts/errors'
import type { MediaModel } from '#contracts/models/media-models'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import type {
  CanvasToolActionRegistry,
  NodeActionHandler,
  NodeActionRegistry,
  VideoAction,
  VideoActionRegistry,
} from '#renderer/canvas/core/services/node-actions'
import { loadMediaModels } from '#renderer/models'
import { hasModelFor, type CanvasToolAction } from './tool-action.ts'

/** The view that a registry belongs to. It shows one canvas for as long as it lives. */
export type CanvasActionScope = {
  /** Names the canvas; empty while it isn't open. */
  scope: () => string
  /** The user works on it now. */
  active: () => boolean
  /**
   * Must give the very object that was registered: entries are compared by identity, not by id.
   */
  findNode: (id: string) => GraphNode | undefined
  /** Resolves once all nodes are there to tell what they can do. */
  allThere: () => Promise<unknown>
}

const MOST_RECENT = 6

export function createNodeActionRegistry<Action extends string>(
  { scope, active, findNode }: Omit<CanvasActionScope, 'allThere'>,
  actionNames: readonly Action[],
): NodeActionRegistry<Action> {
  type Entry = { node: GraphNode; handler: NodeActionHandler<Action> }
  // Shallow, since deep reactivity would hand out proxies, and the identity checks against the
  // plain nodes and entries would fail.
  const entries = shallowReactive(new Map<string, Entry>())
  const running = shallowReactive(new Set<Entry>())
  let disposed = false

  const isCurrent = (entry: Entry) =>
    scope() !== '' && entries.get(entry.node.id) === entry && findNode(entry.node.id) === entry.node

  function resolve(node: GraphNode, action: Action) {
    const entry = entries.get(node.id)
    // A running entry blocks all actions of its node, not just the same one.
    const isFree = entry?.node === node && isCurrent(entry) && active() && !running.has(entry)
    return isFree && actionNames.includes(action) && entry.handler.available(action) ? entry : undefined
  }

  return {
    available: (node, action) => resolve(node, action) !== undefined,
    candidates: action => [...entries.values()].map(({ node }) => node).filter(node => resolve(node, action)),
    register(node, handler) {
      const entry = { node, handler }
      if (!disposed) entries.set(node.id, entry)
      // Removes only its own entry: if a newer body has registered under the same id, a late
      // cleanup of the old one leaves it alone.
      return () => void (entries.get(node.id) === entry && entries.delete(node.id))
    },
    async run(node, action) {
      const entry = resolve(node, action)
      if (!entry) return false
      const assertCurrent = () => {
        if (!isCurrent(entry) || !active()) throw failure('原节点已变化，请重新操作', 409)
      }
      running.add(entry)
      try {
        await entry.handler.run(action, { assertCurrent })
      } finally {
        running.delete(entry)
      }
      // False also when the handler finished but its node was replaced or unregistered meanwhile;
      // what the handler throws reaches the caller.
      return isCurrent(entry)
    },
    dispose() {
      disposed = true
      entries.clear()
    },
  }
}

export function createCanvasToolActions(
  canvas: CanvasActionScope,
  actions: readonly CanvasToolAction[],
): CanvasToolActionRegistry {
  const byId = new Map(actions.map(action => [action.id, action]))
  const registry = createNodeActionRegistry(canvas, [...byId.keys()])
  const models = shallowRef<readonly MediaModel[]>([])
  const recent = shallowRef<readonly string[]>([])
  // Goes up with each scope change, so that refresh can tell that its models were requested for an
  // earlier canvas.
  let bindingVersion = 0
  function forget() {
    bindingVersion++
    models.value = []
    recent.value = []
  }
  const stop = watch(canvas.scope, forget, { flush: 'sync' })

  return {
    ...registry,
    models,
    recent,
    async refresh() {
      if (!canvas.active() || !canvas.scope()) return
      const version = bindingVersion
      // Started before the models load, so both waits overlap.
      const allThere = canvas.allThere()
      const loaded = await loadMediaModels(true)
      if (version === bindingVersion && canvas.active()) models.value = loaded
      await allThere
    },
    remember(id) {
      // The newest comes first without duplicates: c added to a, b, c gives c, a, b; a seventh id
      // pushes out the last.
      recent.value = [...new Set([id, ...recent.value])].slice(0, MOST_RECENT)
    },
    offers: id => byId.has(id) && hasModelFor(byId.get(id)!, models.value),
    dispose() {
      stop()
      forget()
      registry.dispose()
    },
  }
}

const videoActionNames: readonly VideoAction[] = ['capture', 'extractAudio', 'separate', 'trim']

export function createVideoActionRegistry(canvas: CanvasActionScope): VideoActionRegistry {
  const registry = createNodeActionRegistry(canvas, videoActionNames)
  // Capture answers for the whole menu here; run still checks the action it is given.
  return { ...registry, available: node => registry.available(node, 'capture') }
}
