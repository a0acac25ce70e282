import type { CanvasMenu } from '#renderer/canvas/core/commands/canvas-command'
import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { useVideoActions } from '#renderer/canvas/node-kit/tool-actions/use-tool-action'
import { toolActionById } from '#renderer/canvas/tools/tool-action-table'
import { translateUi } from '#renderer/i18n'
import { showErrorToast, type MenuItem } from '#renderer/kit'

const actions = ['capture', 'extractAudio', 'separate', 'trim'] as const

/** What the menu of a wire that was drawn from a video offers to do with that video. */
export function useWireVideoItems(graph: CanvasGraph, menu: () => CanvasMenu) {
  const registry = useVideoActions()
  return (): MenuItem[] => {
    const { wire, sources } = menu()
    const node = wire?.port.type === 'source' && !sources ? graph.findNode(wire.nodeId) : undefined
    if (!node || node.data.outputs?.[wire!.port.id]?.dataType !== 'VIDEO' || !registry.available(node))
      return []
    return actions.map(action => {
      const { label, icon } = toolActionById(`video:${action}`)!
      const onSelect = () => registry.run(node, action).catch(error => showErrorToast(error, '视频处理失败'))
      return { key: `media:video:${action}`, label: translateUi(label), icon, onSelect }
    })
  }
}
