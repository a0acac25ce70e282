/*
 * Answers the chat's questions about what can be mentioned: canvases, their nodes, the nodes'
 * outputs and assets. Each question first looks for an open canvas in the page and reads its nodes
 * directly; outputs and selections on other canvases, and assets, go to the server. Requests and
 * the building of mentions are tied to the workspace that was open when they began.
 */
import { mentionsApi } from '#contracts/api/agent'
import { failure } from '#contracts/errors'
import type { MentionPicker } from '#renderer/agent-chat'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { withWholeText } from '#renderer/canvas/editing/texts/text-documents'
import { createWorkspaceFileClient } from '#renderer/files'
import { ask as askServer } from '#renderer/requests'
import { buildOutputMention, canvasNameOf, MENTIONED_TEXT_BYTES, nodeOutputPorts } from './node-outputs.ts'
import { searchMentionNodes } from './search-mention-nodes.ts'

type Asked = { signal?: AbortSignal; [parameter: string]: unknown }

/** What can be mentioned. Open canvases answer for themselves, as they are now; the server for all else. */
export function useMentionCanvas(directory: () => string | undefined): MentionPicker {
  const inPage = useCanvasService('mentionCanvas')
  const nodesOf = (canvasId: string) => inPage.graphOf(canvasId)?.nodes.value

  // Runs work for the workspace open at its start. If another is open by the end, the answer is
  // refused, since its ids and paths belong to the former one.
  async function inProject<Answer>(
    signal: AbortSignal | undefined,
    work: (opened: string) => Promise<Answer>,
  ) {
    const opened = directory()
    if (!opened) throw failure('请先打开工作区')
    signal?.throwIfAborted()
    const answer = await work(opened)
    // The work may have finished in spite of the abort.
    signal?.throwIfAborted()
    if (directory() !== opened) throw failure('工作区已切换，请重新选择', 409)
    return answer
  }

  const ask = <Answer>(operation: string, { signal, ...parameters }: Asked = {}) =>
    inProject(signal, async directory => {
      // Empty parameters aren't sent: '', 0 and undefined are all left out.
      const given = Object.fromEntries(Object.entries(parameters).filter(([, value]) => value))
      const { data } = await askServer(mentionsApi.ask, { directory, operation, ...given }, { signal })
      return data as Answer
    })

  /** Nothing where the canvas isn't open. */
  function findMentionNode({ canvasId, nodeId }: { canvasId: string; nodeId: string }) {
    const nodes = nodesOf(canvasId)
    const node = nodes?.find(({ id }) => id === nodeId)
    // Asking the server instead could bring back a deleted node from the saved file.
    if (nodes && !node) throw failure('节点已删除，请重新选择', 404)
    return node
  }

  return {
    currentCanvasId: () => inPage.currentCanvasId(),
    async canvases(asked) {
      // The server is asked only if no canvas is open; otherwise the list holds just the open
      // ones.
      const listed = inPage.canvases().map(({ id }) => ({ id, name: canvasNameOf(id) }))
      return listed.length ? listed : ask('canvases', asked)
    },
    async nodes(asked) {
      const nodes = nodesOf(asked.canvasId)
      if (!nodes) throw failure('先打开这张画布，再提及其中的节点', 409) // the server knows only files
      // Offsets shift when nodes come or go, so their number is part of the key: a cursor made
      // among 2,500 nodes is refused among 2,501.
      return searchMentionNodes(nodes, `${directory()}:${asked.canvasId}:${nodes.length}`, asked)
    },
    async outputs(asked) {
      const node = findMentionNode(asked)
      return node ? nodeOutputPorts(node) : ask('outputs', asked)
    },
    async selectCanvas(asked) {
      const { canvasId, outputId, signal } = asked
      const node = findMentionNode(asked)
      if (!node) return ask('selectCanvas', asked)
      const whole = withWholeText(inPage.graphOf(canvasId)!, node)
      // The file is read from the workspace that `inProject` compares afterwards, not from
      // whichever is open by then.
      return inProject(signal, opened =>
        buildOutputMention(whole, canvasId, outputId, path =>
          createWorkspaceFileClient(opened).readText(path, MENTIONED_TEXT_BYTES, signal),
        ),
      )
    },
    assets: asked => ask('assets', asked),
    selectAsset: asked => ask('selectAsset', asked),
  }
}
