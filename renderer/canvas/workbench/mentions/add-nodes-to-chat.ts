/*
 * Turns the outputs of the selected nodes into mentions and hands them to the chat in one go.
 * Outputs are read side by side, and those that are empty, too long or unreadable drop out. A
 * notice appears only when nothing is left.
 */
import { ElMessage } from 'element-plus'
import { failure } from '#contracts/errors'
import { canvasTree } from '#creative-core/canvas-groups'
import { addAgentContext } from '#renderer/agent-chat'
import type { CanvasCommand, OpenCanvas } from '#renderer/canvas/core/commands/canvas-command'
import { createWorkspaceFileClient } from '#renderer/files'
import { translateUi } from '#renderer/i18n'
import { buildOutputMention, MENTIONED_TEXT_BYTES, nodeOutputPorts } from './node-outputs.ts'

export const addToChatCommand: CanvasCommand = {
  id: 'addToChat',
  label: '添加到 Chat',
  alone: true,
  run: addNodesToChat,
}

/** Opens the chat with all that the selected nodes hold, those inside selected groups included. */
async function addNodesToChat({ id, graph, directory, signal }: OpenCanvas) {
  if (!id()) throw failure('画布尚未就绪', 409)
  const readText = (path: string) =>
    createWorkspaceFileClient(directory()).readText(path, MENTIONED_TEXT_BYTES, signal())
  const nodes = canvasTree(graph.nodes.value).withMembers(graph.getSelectedNodes.value)
  // Building rejects for an output without content, so one such port must not cost the others
  // their mention.
  const built = await Promise.allSettled(
    nodes.flatMap(node =>
      nodeOutputPorts(node).map(port => buildOutputMention(node, id(), port.id, readText)),
    ),
  )
  // An aborted read has merely settled as rejected above. Without this check it would end in the
  // notice that there is nothing to mention.
  signal().throwIfAborted()
  const mentions = built.flatMap(each => (each.status === 'fulfilled' ? each.value : []))
  if (mentions.length) addAgentContext({ mentions })
  else ElMessage.info(translateUi('画布中暂无可引用素材'))
}
