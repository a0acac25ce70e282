import { ElMessage } from 'element-plus'
import { computed, shallowRef } from 'vue'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import type { Size } from '#renderer/canvas/core/graph/box'
import { useCanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { canAddNode, findNodeKind } from '#renderer/canvas/core/kinds/node-kinds'
import { nodeAssetFolder } from '#renderer/canvas/core/node/node-asset-paths'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { useCanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import {
  nodeBox,
  occupiedBoxes,
  placeBeside,
  type PlaceOptions,
} from '#renderer/canvas/editing/placing/place-beside'
import { nodeTypeOf } from '#renderer/canvas/node-kit/intake/import-files'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import type { WorkspaceFileClient } from '#renderer/files'
import { translateUi } from '#renderer/i18n'

type Kind = 'image' | 'video' | 'audio'

/** A file that a run has made, and the node that is to hold it. */
export type MadeNode = {
  id: string
  kind: Kind
  media: MediaValue
  label: string
  size: Size
  data?: JsonRecord
}

export type RunTools = {
  signal: AbortSignal
  files: WorkspaceFileClient
  /** A new node's id, and the path of a file in its folder. */
  newFile: (name: string) => { id: string; path: string }
}

export type MediaRunPlan<Made> = {
  /** Path of the file that is worked on. */
  source: string
  /** Its revision when the user chose the settings, and what to say if it is another now. */
  seen?: { revision: string; changed: string }
  kinds: readonly Kind[]
  place?: PlaceOptions
  /** An agent's. */
  signal?: AbortSignal
  make: (tools: RunTools) => Promise<Made>
}

/** Translation keys. */
export type MediaRunWords = {
  kindMissing: string
  sourceChanged: string
  nodeChanged: string
  notCleaned: string
}

/** Between the new nodes. */
const GAP = 40

/**
 * Work that makes new nodes out of a node's file, one run at a time. They come in a column beside it, as one undo
 * step, and only if the file is still the same; else nothing is left of them.
 */
export function useMediaRun({ node, nodeEvent }: NodeContext, words: MediaRunWords) {
  const graph = useCanvasGraph()
  const beginWork = useCanvasWork()
  const arrive = useCanvasService('arriveOnCanvas')
  const workspaceFiles = useCanvasService('workspaceFiles')
  const current = shallowRef<{ stop: AbortController; ended: Promise<unknown> }>()
  const cancelling = shallowRef(false)
  nodeEvent.on('leave', () => (current.value ? 'free' : undefined))
  nodeEvent.on('save', reason => {
    if (reason === 'close' && current.value)
      throw failure('节点正在处理任务，请等它完成或先取消。', 409, { isUnfinished: true })
  })

  async function run<Made extends { nodes: MadeNode[] }>(plan: MediaRunPlan<Made>, signal: AbortSignal) {
    const kindsAreOn = () => plan.kinds.every(kind => canAddNode(nodeTypeOf(kind)))
    if (!kindsAreOn()) throw failure(words.kindMissing)
    const work = beginWork({ nodes: [node], unchanged: kindsAreOn, message: words.nodeChanged, signal })
    const files = workspaceFiles()
    const readRevision = async () => (await work.step(files.stat(plan.source, work.signal))).revision
    const outputs = JSON.stringify(node.data.outputs)
    const folders: string[] = []
    const newFile = (name: string) => {
      const id = crypto.randomUUID()
      folders.push(nodeAssetFolder(id))
      return { id, path: `${nodeAssetFolder(id)}/${name}` }
    }
    try {
      const revision = await readRevision()
      if (plan.seen && plan.seen.revision !== revision) throw failure(plan.seen.changed, 409)
      const made = await work.step(plan.make({ signal: work.signal, files, newFile }))
      const isSameFile = (await readRevision()) === revision
      arrive(() => {
        work.check()
        if (!isSameFile || JSON.stringify(node.data.outputs) !== outputs)
          throw failure(words.sourceChanged, 409)
        addColumn(made.nodes, plan.place)
        folders.length = 0
      })
      return made
    } finally {
      await removeFolders(files, folders, words.notCleaned)
    }
  }

  function addColumn(nodes: MadeNode[], place?: PlaceOptions) {
    const tops = nodes.reduce((tops, { size }) => [...tops, tops.at(-1)! + size.height + GAP], [0])
    const column = { width: Math.max(...nodes.map(({ size }) => size.width)), height: tops.at(-1)! - GAP }
    const { x, y } = placeBeside(nodeBox(node), column, occupiedBoxes(graph), place)
    graph.addNodes(
      nodes.map(({ id, kind, media, label, size, data }, index) => ({
        id,
        type: nodeTypeOf(kind),
        position: { x, y: y + tops[index]! },
        data: {
          ...data,
          label,
          handles: findNodeKind(nodeTypeOf(kind))?.ports,
          mediaExportSize: size,
          outputs: { [kind]: { dataType: kind.toUpperCase(), value: media } },
        },
      })),
    )
  }

  function cancel() {
    cancelling.value = current.value !== undefined
    current.value?.stop.abort()
  }

  return {
    running: computed(() => current.value !== undefined),
    cancelling,
    /** The caller sees to it that none is running. */
    start<Made extends { nodes: MadeNode[] }>(plan: MediaRunPlan<Made>) {
      const stop = new AbortController()
      const signal = plan.signal ? AbortSignal.any([stop.signal, plan.signal]) : stop.signal
      const result = run(plan, signal).finally(() => {
        current.value = undefined
        cancelling.value = false
      })
      current.value = { stop, ended: Promise.allSettled([result]) }
      return result
    },
    cancel,
    /** Answers when all is cleaned up. */
    async cancelAndWait() {
      cancel()
      await current.value?.ended
    },
  }
}

/** A folder comes to be with its first file, so most of a failed run's aren't there. */
async function removeFolders(files: WorkspaceFileClient, folders: string[], notCleaned: string) {
  const removals = await Promise.allSettled(folders.map(folder => files.discard(folder, true)))
  const isLeft = (removal: PromiseSettledResult<void>) =>
    removal.status === 'rejected' && removal.reason?.code !== 'ENOENT' && !removal.reason?.scopeChanged
  if (removals.some(isLeft)) ElMessage.error(translateUi(notCleaned))
}
