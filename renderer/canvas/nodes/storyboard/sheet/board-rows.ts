import {
  matchStoryboardAssets,
  type CanvasMediaSource,
  type MediaIndex,
} from '#creative-core/storyboard/storyboard-assets'
import { bindingOf, outputEntry } from '#creative-core/storyboard/storyboard-bindings'
import { isSameShotSetup, storyboardClips, type OutputKind } from '#creative-core/storyboard/storyboard-clips'
import {
  STORYBOARD_TYPE,
  type StoryboardDocument,
  type StoryboardShot,
} from '#creative-core/storyboard/storyboard-document'
import { estimateSpeechSeconds } from '#creative-core/storyboard/storyboard-prompts'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { boardOf } from '#renderer/canvas/editing/storyboards/unbind-outputs'
import { openJobOf } from '#renderer/canvas/node-kit/generation/job/open-job'
import { boardOutputs } from './board-outputs.ts'

export type StoryboardRow = ReturnType<typeof boardRows>[number]

/** Each shot, with what follows from its neighbours and from the canvas. */
export function boardRows(graph: CanvasGraph, owner: string, board: StoryboardDocument, media: MediaIndex) {
  const { progress, slot, made } = boardOutputs(graph, owner, board)
  const unusedBy = unusedAssets(graph, board, media)
  const yetToMake = (key: string, kind: OutputKind) => (made(key, kind) ? [] : (slot(key, kind) ?? []))
  return storyboardClips(board, 'video')
    .flatMap(({ key, shots }) => shots.map(shot => ({ shot, videoUnit: key })))
    .map(({ shot, videoUnit }, index) => ({
      shot,
      number: index + 1,
      videoUnit,
      image: progress(shot.id, 'image'),
      video: progress(videoUnit, 'video'),
      dialogueSeconds: estimateSpeechSeconds(shot.dialogue, board.settings),
      repeatsFraming: isSameShotSetup(board.shots[index - 1], shot),
      missingAssets: matchStoryboardAssets(shot.assets, media).missing,
      unusedAssets: unusedBy([yetToMake(shot.id, 'image'), yetToMake(videoUnit, 'video')].flat(), [shot]),
    }))
}

/** Names the pictures that came, or got their names, after the nodes of shots: orders would go out without them. */
export function unusedAssets(graph: CanvasGraph, board: StoryboardDocument, media: MediaIndex) {
  const arriving = Map.groupBy(graph.edges.value, ({ target }) => target)
  function unusedBy(node: GraphNode, meant: readonly CanvasMediaSource[]) {
    if (openJobOf(node)) return []
    const { kind, key } = bindingOf(node)!
    const sources = new Set(arriving.get(node.id)?.map(({ source }) => source))
    const { syncedPrompt, syncedReferences = [] } = outputEntry(board, kind, key)!
    const isUsed = ({ nodeId, label }: CanvasMediaSource) => {
      const mark = `{{ref ${syncedReferences.findIndex(({ source }) => source === nodeId) + 1}}} `
      return sources.has(nodeId) && (!syncedPrompt.includes(mark) || syncedPrompt.includes(mark + label))
    }
    return meant.filter(source => !isUsed(source) && (kind === 'video' || source.type === 'IMAGE'))
  }
  return (nodes: readonly GraphNode[], shots: readonly StoryboardShot[]) => {
    const meant = shots
      .flatMap(({ assets }) => matchStoryboardAssets(assets, media).matches)
      .map(reference => media.find(reference)!)
    return [...new Set(nodes.flatMap(node => unusedBy(node, meant)).map(({ label }) => label))]
  }
}

/** All that agents are told of a board. */
export function boardSnapshot(
  graph: CanvasGraph,
  owner: string,
  board: StoryboardDocument,
  media: MediaIndex,
) {
  const { references, progress, boundPrompt, problems } = boardOutputs(graph, owner, board)
  return {
    ...board,
    references: references(),
    shots: boardRows(graph, owner, board, media).map(({ shot, ...row }) => ({
      ...shot,
      ...row,
      finalImagePrompt: boundPrompt(shot.id, 'image'),
      finalVideoPrompt: boundPrompt(row.videoUnit, 'video'),
    })),
    videoUnits: storyboardClips(board, 'video').map(clip => ({
      key: clip.key,
      duration: clip.duration,
      shotIds: clip.shots.map(({ id }) => id),
      ...progress(clip.key, 'video'),
      issues: problems(clip, 'video', media),
      finalPrompt: boundPrompt(clip.key, 'video'),
    })),
  }
}

export const listBoards = (graph: CanvasGraph) =>
  graph.nodes.value
    .filter(({ type }) => type === STORYBOARD_TYPE)
    .map(node => {
      const board = boardOf(node)
      const { made } = boardOutputs(graph, node.id, board)
      return {
        nodeId: node.id,
        title: board.title || node.data.label,
        episode: board.episode,
        shots: board.shots.length,
        imagesReady: Object.keys(board.images).filter(key => made(key, 'image')).length,
        videosReady: Object.keys(board.videos).filter(key => made(key, 'video')).length,
      }
    })
