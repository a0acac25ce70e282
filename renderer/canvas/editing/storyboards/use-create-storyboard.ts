import { failure } from '#contracts/errors'
import { bindingOf, outputNodeTypes } from '#creative-core/storyboard/storyboard-bindings'
import { fieldsOf } from '#creative-core/storyboard/list-changes'
import {
  normalizeStoryboard,
  STORYBOARD_TYPE,
  storyboardDefaultSettings,
} from '#creative-core/storyboard/storyboard-document'
import { importStoryboardText } from '#creative-core/storyboard/storyboard-import'
import { normalizeStoryboardShot, validateStoryboardShots } from '#creative-core/storyboard/storyboard-shots'
import { inReadingOrder } from '#renderer/canvas/core/graph/box'
import { useCanvasGraph, type GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { canvasMediaSources } from '#renderer/canvas/core/ports/media-sources'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { showMade, showNodes } from '#renderer/canvas/editing/placing/show-nodes'
import { translateUi } from '#renderer/i18n'
import { addBeside, assertStoryboardsEnabled, STORYBOARD_SIZE } from './add-beside.ts'

export type StoryboardOptions = {
  /** Descriptions of the shots, in place of what the text would give. */
  shots?: readonly string[]
  ratio?: string
  /** The members of the group that is turned into a storyboard. */
  group?: readonly GraphNode[]
  byAgent?: boolean
}

/** Makes a storyboard beside a text or a group, as one step. Nothing is generated. */
export function useCreateStoryboard() {
  const graph = useCanvasGraph()
  const batch = useCanvasService('batchCanvasHistory')

  /** The pictures that belong to a group, or lead into a text. */
  function referencesOf(source: GraphNode | undefined, members?: readonly GraphNode[]) {
    const arriving = graph.edges.value.filter(({ target }) => target === source?.id)
    return canvasMediaSources(members ?? graph.nodes.value)
      .filter(({ type }) => type === 'IMAGE')
      .map(({ nodeId, handle }) => ({ source: nodeId, sourceHandle: handle, targetHandle: 'refs' }))
      .filter(
        wire =>
          members ??
          arriving.some(edge => edge.source === wire.source && edge.sourceHandle === wire.sourceHandle),
      )
  }

  return async function createStoryboardFromNode(
    anchor: GraphNode,
    source: GraphNode | undefined,
    text: string,
    { shots, ratio, group, byAgent }: StoryboardOptions = {},
  ) {
    assertStoryboardsEnabled()
    const content = shots
      ? { shots: shots.map(description => normalizeStoryboardShot({ description })) }
      : importStoryboardText(text, storyboardDefaultSettings.duration)
    const frames = anchor.data.assetKind === 'storyboard' ? framesOf(group ?? []) : []
    const board = normalizeStoryboard({
      ...content,
      listed: fieldsOf(content.shots),
      ...(frames.length && shotsOfFrames(frames)),
      sourceNodeId: source?.id,
      settings: { ratio },
    })
    validateStoryboardShots(board.shots, board.columns)
    const references = referencesOf(
      source,
      group?.filter(member => !frames.includes(member)),
    )
    const script = source ? [{ source: source.id, sourceHandle: 'text', targetHandle: 'script' }] : []
    const label = [source?.data.label || anchor.data.label, translateUi('分镜')].filter(Boolean).join(' · ')

    const id = await batch(() => {
      const { copiedWith } = anchor.data // what was copied with the text is meant by its names
      const data = { label, storyboard: board, copiedWith }
      const node = { type: STORYBOARD_TYPE, size: STORYBOARD_SIZE, data }
      const owner = addBeside(graph, anchor, node, [...script, ...references])
      frames.forEach(
        ({ data }, index) => (data.storyboardBinding = { owner, kind: 'image', key: board.shots[index]!.id }),
      )
      return owner
    })
    void (byAgent ? showMade(graph, anchor.id, [id], { byAgent }) : showNodes(graph, [id]))
    return {
      storyboardNodeId: id,
      nodeIds: [id],
      shots: board.shots.length,
      shotIds: board.shots.map(shot => shot.id),
      ratio: board.settings.ratio,
      references: references.length,
      generationStarted: false,
    }
  }
}

/** The members that make pictures, as they are read: each is a shot already. */
function framesOf(members: readonly GraphNode[]) {
  const frames = members.filter(({ type }) => type === outputNodeTypes.image)
  if (frames.some(bindingOf)) throw failure('这些节点已绑定分镜')
  return frames.sort((one, other) => inReadingOrder(one.position, other.position))
}

function shotsOfFrames(frames: readonly GraphNode[]) {
  const shots = frames
    .map(({ data }) => String(data.prompt ?? ''))
    .map(prompt => normalizeStoryboardShot({ description: prompt, imagePrompt: prompt }))
  const images = shots.map(({ id, imagePrompt }, index) => [
    id,
    { nodeId: frames[index]!.id, syncedPrompt: imagePrompt },
  ])
  return { shots, columns: [], images: Object.fromEntries(images) }
}
