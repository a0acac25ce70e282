import { markRaw, nextTick } from 'vue'
import { failure, messageOf } from '#contracts/errors'
import { pause } from '#contracts/pause'
import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { declaredPorts, isPluginType, pluginKinds } from '#renderer/canvas/core/kinds/plugin-kinds'
import { pluginNameOf } from '#renderer/canvas/core/kinds/plugin-kinds'
import { nodeEventsOf } from '#renderer/canvas/core/node/node-events'
import type { NodePort } from '#renderer/canvas/core/ports/typed-values'
import { MOST_PASSES } from '#renderer/canvas/editing/saving/use-canvas-saving'
import { TEXT_ENTRY } from '#renderer/kit'
import { workInScope } from '#renderer/scope'
import { isPluginName, loadNodePluginScript } from './plugin-loader.ts'

/** The canvases that are open, in front or behind: a kind is replaced on all of them at once. */
export const openGraphs = new Set<CanvasGraph>()

/** Gives a kind its body, unless it has one that works. */
export async function loadPluginKind(type: string) {
  const { loads, bodies, errors } = pluginKinds
  if (loads.has(type) || !bodies.has(type) || errors.has(type))
    await (loads.get(type) ?? startLoad(type, false))
}

/** Runs a plug-in's script again, and builds its nodes anew. While one of them refuses, all stays as it is. */
export async function reloadRemoteNode(type: string) {
  if (!isPluginType(type)) return
  if (!isPluginName(pluginNameOf(type))) throw failure('节点类型无效')
  const { step } = workInScope()
  // what runs may have fetched the version before; its failure is told by its own caller
  await step(Promise.allSettled([pluginKinds.loads.get(type)]))
  while (isTypedInto(type)) await step(pause(LOOK_MS))
  await step(askNodes(type))
  await (pluginKinds.loads.get(type) ?? startLoad(type, true))
}

/** The new body would take the field away in the middle of a word, and the rest would go to the canvas as shortcuts. */
function isTypedInto(type: string) {
  const field = document.hasFocus() && document.activeElement?.closest(TEXT_ENTRY)
  return Boolean(field && field.closest(`.vue-flow__node-${type}`))
}
const LOOK_MS = 200

/** The nodes put into their data what they hold, until a round changes nothing: the user may be typing meanwhile. */
async function askNodes(type: string) {
  const nodes = () =>
    [...openGraphs].flatMap(graph =>
      graph.nodes.value.filter(node => node.type === type).map(node => ({ graph, node })),
    )
  const stored = () => JSON.stringify(nodes().map(({ node }) => node.data))
  for (let pass = 1; pass <= MOST_PASSES; pass++) {
    const before = stored()
    for (const { graph, node } of nodes()) await nodeEventsOf(graph, node.id).emit('save', 'reload')
    await nextTick()
    if (stored() === before) return
  }
  throw failure('节点内容仍在变化，请稍后再刷新', 409)
}

function startLoad(type: string, force: boolean) {
  const { loads, bodies, errors } = pluginKinds // those of this project, also when the page has left it by the end
  async function load() {
    const before = declaredPorts(type)
    try {
      bodies.set(type, markRaw(await loadNodePluginScript(pluginNameOf(type), force)))
      dropLostWires(type, before)
    } catch (error) {
      errors.set(type, messageOf(error))
      throw error
    } finally {
      loads.delete(type)
    }
  }
  errors.delete(type)
  const running = load()
  loads.set(type, running)
  return running
}

/** Wires to ports that the new version no longer declares go. Those of ports that a body adds by itself stay. */
function dropLostWires(type: string, before: readonly NodePort[]) {
  const key = (port: Pick<NodePort, 'id' | 'type'>) => `${port.type} ${port.id}`
  const lost = new Set(before.map(key)).difference(new Set(declaredPorts(type).map(key)))
  for (const graph of lost.size ? openGraphs : []) {
    const isLost = (end: NodePort['type'], nodeId: string, id?: string | null) =>
      graph.findNode(nodeId)?.type === type && lost.has(key({ type: end, id: id ?? '' }))
    graph.removeEdges(
      graph.edges.value.filter(
        ({ source, sourceHandle, target, targetHandle }) =>
          isLost('source', source, sourceHandle) || isLost('target', target, targetHandle),
      ),
    )
  }
}
