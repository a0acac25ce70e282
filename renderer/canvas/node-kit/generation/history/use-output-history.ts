import { failure } from '#contracts/errors'
import { isAppFile } from '#contracts/workspace/project-layout'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { useCanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import {
  getOutputHistoryTool,
  pageOf,
  setResultTools,
} from '#renderer/canvas/node-kit/generation/generation-functions'
import { classifyMediaFile } from '#renderer/canvas/node-kit/media/media-kinds'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import { listOutputs } from './list-outputs.ts'

export type OutputHistoryOptions = {
  mediaType: 'image' | 'video'
  current: () => MediaValue | undefined
  disabled: () => boolean
  /** Makes it the node's result. */
  select: (media: MediaValue) => void
}

export type OutputHistory = ReturnType<typeof useOutputHistory>

/** In a generating node's body: all results that it has had, for agents and for `MediaHistory`. */
export function useOutputHistory({ node, nodeTools }: NodeContext, options: OutputHistoryOptions) {
  const { mediaType, current, disabled, select } = options
  const workspaceFiles = useCanvasService('workspaceFiles')
  const beginWork = useCanvasWork()

  async function stored(signal?: AbortSignal) {
    const work = beginWork({ nodes: [node], signal })
    const { entries } = await work.step(workspaceFiles().list('', work.signal))
    return entries.filter(entry => entry.type === 'file' && !isAppFile(entry))
  }
  const list = async (signal?: AbortSignal) =>
    listOutputs(await stored(signal), { nodeId: node.id, mediaType, current: current() })

  function assertFree() {
    if (disabled()) throw failure('节点正在生成或处理', 409)
  }

  nodeTools.register({
    ...getOutputHistoryTool,
    execute: async (page, { signal }) => pageOf(await list(signal), page),
  })
  nodeTools.register({
    ...setResultTools[mediaType],
    async execute({ path }, { signal }) {
      assertFree()
      const { kind, mimeType } = classifyMediaFile({ name: path, type: '' })
      if (kind !== mediaType || !(await stored(signal)).some(file => file.path === path))
        throw failure('项目内不存在该类型媒体', 404)
      assertFree()
      select({ url: path, mimeType })
      return { url: path, mimeType }
    },
  })

  return { ...options, list }
}
