import { nodeFolder } from '#contracts/workspace/project-layout'
import { isWorkspacePath } from '#contracts/workspace/workspace-path'
import { canvasFileReferences } from '#creative-core/canvas-references'
import type { ReferenceScope } from '#contracts/workspace/workspace-reference'
import type { CanvasLook } from '#renderer/canvas/core/graph/canvas-records'
import { pageFileScope } from '#renderer/canvas/editing/page-file-scope'

type FileUser = { id: string; data?: unknown }

/** The project's paths that nodes use: their own folders, and all files that they name. */
function collectNodeAssetPaths(nodes: readonly FileUser[], scope?: ReferenceScope) {
  const paths = nodes.flatMap(node => [
    nodeFolder(node.id),
    ...canvasFileReferences([node], scope).map(({ path }) => path),
  ])
  return [...new Set(paths)].filter(isWorkspacePath)
}

/** By a node's stored record, which stays the same object until it changes; or by a node that only undo holds. */
const ofNode = new WeakMap<object, string[]>()
const ofCanvas = new WeakMap<CanvasLook, string[]>()

/** The files that an open canvas and its undo hold. Asked at every call, it reads only nodes that have changed. */
export function retainedPathsOf(look: CanvasLook, retainedNodes: () => readonly FileUser[]) {
  const pathsOf = (key: object, node: FileUser) =>
    remembered(ofNode, key, () => collectNodeAssetPaths([node], pageFileScope()))
  return remembered(ofCanvas, look, () => {
    const shown = new Set(look.nodes.map(({ id }) => id))
    const gone = retainedNodes().filter(({ id }) => !shown.has(id))
    return [
      ...look.nodes.flatMap(record => pathsOf(record, record.value)),
      ...gone.flatMap(node => pathsOf(node, node)),
    ]
  })
}

function remembered<Key extends object>(memory: WeakMap<Key, string[]>, key: Key, find: () => string[]) {
  if (!memory.has(key)) memory.set(key, find())
  return memory.get(key)!
}
