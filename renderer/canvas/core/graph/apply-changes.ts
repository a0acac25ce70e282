import { applyChanges, type EdgeChange, type NodeChange, type VueFlowStore } from '@vue-flow/core'

/**
 * By itself the graph holds each change against each node, and moves its whole list for each one that goes: to drag
 * 400 nodes takes 160,000 looks a frame. From here on, changes cost as much as there are of them.
 */
export function applyChangesDirectly(graph: VueFlowStore) {
  const { nodes, edges, findNode, applyEdgeChanges } = graph

  const changeNodes: VueFlowStore['applyNodeChanges'] = changes => {
    addAndRemove(nodes.value, changes)
    for (const change of changes.filter(staysInList)) {
      const node = findNode(change.id)
      const concerned = [node, findNode(node?.parentNode)].filter(each => each !== undefined)
      applyChanges([change], concerned)
    }
    return nodes.value
  }
  const changeEdges: VueFlowStore['applyEdgeChanges'] = changes => {
    if (!changes.length) return edges.value // told at every click on a node
    addAndRemove(edges.value, changes)
    return applyEdgeChanges(changes.filter(staysInList)) // also brings its index of connections up to date
  }
  Object.assign(graph, { applyNodeChanges: changeNodes, applyEdgeChanges: changeEdges })
}

function addAndRemove(list: { id: string }[], changes: readonly (NodeChange | EdgeChange)[]) {
  if (changes.every(staysInList)) return
  const byId = new Map(list.map(item => [item.id, item]))
  for (const change of changes) {
    if (change.type === 'remove') byId.delete(change.id)
    else if (change.type === 'add' && !byId.has(change.item.id)) byId.set(change.item.id, change.item)
  }
  list.splice(0, list.length, ...byId.values())
}

const staysInList = <Change extends NodeChange | EdgeChange>(
  change: Change,
): change is Exclude<Change, { type: 'add' | 'remove' }> => change.type !== 'add' && change.type !== 'remove'
