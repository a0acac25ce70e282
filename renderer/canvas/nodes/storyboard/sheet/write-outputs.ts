import { msg } from '#contracts/i18n/message'
import {
  matchStoryboardAssets,
  type CanvasMediaSource,
  type MediaIndex,
} from '#creative-core/storyboard/storyboard-assets'
import {
  isBoundAs,
  isSyncedDuration,
  isSyncedPrompt,
  KEYFRAME_RELATION,
  outputEntry,
  outputMaps,
  outputNodeTypes,
} from '#creative-core/storyboard/storyboard-bindings'
import type { OutputKind, StoryboardClip } from '#creative-core/storyboard/storyboard-clips'
import type {
  StoryboardDocument,
  StoryboardOutputBinding,
  StoryboardRoute,
} from '#creative-core/storyboard/storyboard-document'
import { distinctReferences } from '#creative-core/storyboard/storyboard-edits'
import { buildStoryboardPrompt, type PromptReference } from '#creative-core/storyboard/storyboard-prompts'
import { matchVideos } from '#creative-core/storyboard/storyboard-videos'
import type { CanvasGraph, GraphEdge, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { findNodeKind } from '#renderer/canvas/core/kinds/node-kinds'
import { outputMedia } from '#renderer/canvas/core/ports/media-sources'
import { promptReferenceItems, tiedPrompt } from '#renderer/canvas/core/ports/prompt-references'
import { encodeReferenceKey } from '#renderer/canvas/core/ports/reference-keys'
import { nextNumberedLabel } from '#renderer/canvas/editing/add-node'
import { findPlacementsBeside } from '#renderer/canvas/editing/storyboards/add-beside'
import { unbindStoryboardOutputs } from '#renderer/canvas/editing/storyboards/unbind-outputs'
import { openJobOf } from '#renderer/canvas/node-kit/generation/job/open-job'
import { imageFrameSize, knownMediaSize } from '#renderer/canvas/node-kit/media/media-size'
import { translateUi } from '#renderer/i18n'
import { boardOutputs } from './board-outputs.ts'

/** A board that is being changed, and the canvas on which it lies. Its `images` and `videos` are its own to change. */
export type Draft = { graph: CanvasGraph; owner: GraphNode; board: StoryboardDocument; media: MediaIndex }

type Wanted = CanvasMediaSource & Pick<PromptReference, 'role'>

/** Lets go of the nodes whose shot is gone. Videos that show other shots than their clips do now are kept aside. */
export function pruneStoryboardOutputs({ graph, owner, board }: Draft, before: StoryboardDocument) {
  const held = () =>
    [board.images, board.videos, board.asideVideos].flatMap(Object.values<StoryboardOutputBinding>)
  const isBound = (kind: OutputKind, key: string, { nodeId }: StoryboardOutputBinding) =>
    isBoundAs(graph.findNode(nodeId), { owner: owner.id, kind, key })
  const staying = (kind: OutputKind) =>
    Object.fromEntries(
      Object.entries(board[outputMaps[kind]]).filter(([key, entry]) => isBound(kind, key, entry)),
    )
  const earlier = held()
  const shots = new Set(board.shots.map(({ id }) => id))
  board.images = Object.fromEntries(Object.entries(staying('image')).filter(([key]) => shots.has(key)))
  board.videos = staying('video')
  board.asideVideos = board.asideVideos.filter(video => isBound('video', video.shots[0]!, video))
  Object.assign(board, matchVideos(before, board))

  const { route } = board.settings
  if (route !== before.settings.route)
    for (const [key, entry] of Object.entries(board.videos)) {
      const node = graph.findNode(entry.nodeId)!
      // what is made stays as it was made
      if (!outputMedia(node, 'video') && !openJobOf(node)) board.videos[key] = { ...entry, route }
    }

  if (held().length === earlier.length) return
  const nodes = new Set(held().map(({ nodeId }) => nodeId))
  for (const { nodeId, syncedLabel } of earlier) {
    const node = nodes.has(nodeId) ? undefined : graph.findNode(nodeId)
    // another shot has that number by now
    if (node && syncedLabel && node.data.label === syncedLabel)
      node.data.label = nextNumberedLabel(graph.nodes.value, translateUi(findNodeKind(node.type)!.name))
  }
  unbindStoryboardOutputs(graph, (id, nodeId) => id === owner.id && !nodes.has(nodeId))
}

/** What is to be done to the clips, beside bringing them up to date. */
type Wishes = {
  /** Takes the place of prompts that the user has edited. */
  overwrite?: boolean
  /** How these videos are to be made, whatever the others are made from. */
  route?: StoryboardRoute
}

/**
 * Gives each clip a generating node with its name, length, prompt and references, or brings the one that it has up to
 * date, also while its job runs: that is made as it was ordered. What the user has edited there stays. Gives the nodes'
 * ids.
 */
export function ensureStoryboardGenerationNodes(
  draft: Draft,
  kind: OutputKind,
  clips: readonly StoryboardClip[],
  { overwrite = false, route }: Wishes = {},
) {
  if (!clips.length) return []
  const { graph, owner, board } = draft
  const { slot } = boardOutputs(graph, owner.id, board)
  const referencesOf = referenceFinder(draft, kind)
  const newNode = nodeMaker(draft, kind)
  const arriving = Map.groupBy(
    graph.edges.value.filter(({ targetHandle }) => targetHandle === 'in'),
    ({ target }) => target,
  )
  // the graph hears of it all at once
  const added = { nodes: [] as ReturnType<typeof newNode>[], edges: [] as object[] }
  const stale: GraphEdge[] = []

  const ids = clips.map(clip => {
    const { key } = clip
    const bound = slot(key, kind)
    const entry = outputEntry(board, kind, key)
    const syncedLabel = outputLabel(board, kind, clip)
    if (bound && entry!.syncedLabel === bound.data.label) bound.data.label = syncedLabel
    if (!bound) added.nodes.push(newNode(clip, syncedLabel))
    const { id, data } = bound ?? added.nodes.at(-1)!
    const way = route ?? entry?.route ?? board.settings.route
    const wanted = referencesOf(clip, id, way)
    const references = wanted.map(({ nodeId, handle, type }) => ({
      source: nodeId,
      sourceHandle: handle,
      dataType: type,
    }))
    const keys = references.map(encodeReferenceKey)

    const present = new Set<string>()
    for (const edge of arriving.get(id) ?? []) {
      const from = encodeReferenceKey({ source: edge.source, sourceHandle: edge.sourceHandle! })
      if (edge.data?.storyboardOwner === owner.id && !keys.includes(from)) stale.push(edge)
      else present.add(from)
    }
    wanted.forEach(({ nodeId: source, handle: sourceHandle, role }, index) => {
      if (present.has(keys[index]!)) return
      const relation = role === 'first frame' ? KEYFRAME_RELATION : 'storyboard-reference'
      const mark = { storyboardOwner: owner.id, kind, key, relation }
      added.edges.push({
        id: crypto.randomUUID(),
        source,
        sourceHandle,
        target: id,
        targetHandle: 'in',
        data: mark,
      })
    })
    data.referenceOrder = { ...(data.referenceOrder as object), in: [...new Set([...keys, ...present])] }

    const syncedDuration = Math.ceil(clip.duration)
    if (kind === 'video' && (!bound || overwrite || isSyncedDuration(data, entry!.syncedDuration)))
      data.duration = syncedDuration

    let { syncedPrompt = '', syncedReferences } = entry ?? {}
    if (!bound || overwrite || isSyncedPrompt(data.prompt, syncedPrompt)) {
      const numbered = wanted.map((reference, index) => ({ ...reference, index: index + 1 }))
      syncedPrompt = buildStoryboardPrompt(clip.shots, kind, board.settings, numbered)
      syncedReferences = references
      Object.assign(data, tiedPrompt(syncedPrompt, promptReferenceItems(references)))
    }
    board[outputMaps[kind]][key] = {
      nodeId: id,
      syncedPrompt,
      syncedReferences,
      syncedLabel,
      ...(kind === 'video' && { syncedDuration, route: way, shots: clip.shots.map(({ id }) => id) }),
    }
    return id
  })

  if (stale.length) graph.removeEdges(stale)
  if (added.nodes.length) graph.addNodes(added.nodes)
  if (added.edges.length) graph.addEdges(added.edges as GraphEdge[])
  return ids
}

/** What is to lead into a clip's node, in order. Nothing that the node itself feeds: that would be a circle. */
function referenceFinder({ graph, owner, board, media }: Draft, kind: OutputKind) {
  const { slot, references } = boardOutputs(graph, owner.id, board)
  const forAll = references()
  const leaving = Map.groupBy(graph.edges.value, ({ source }) => source)

  return ({ key, shots }: StoryboardClip, target: string, route: StoryboardRoute) => {
    const frame = kind === 'video' && route === 'keyframe' && slot(key, 'image')
    const first: Wanted[] = frame
      ? [
          {
            nodeId: frame.id,
            handle: 'image',
            type: 'IMAGE',
            label: translateUi('分镜图'),
            role: 'first frame',
          },
        ]
      : []
    const own = shots.flatMap(shot => [
      ...matchStoryboardAssets(shot.assets, media).matches,
      ...shot.references,
    ])
    const found = [...forAll, ...own].flatMap((reference): Wanted[] => {
      const source = media.find(reference)
      if (!source || (kind === 'image' && source.type !== 'IMAGE')) return []
      return [source.nodeId === first[0]?.nodeId ? first[0] : { ...source, role: reference.role }]
    })
    const downstream = new Set([target])
    for (const id of downstream) for (const edge of leaving.get(id) ?? []) downstream.add(edge.target)
    return distinctReferences([...first, ...found]).filter(({ nodeId }) => !downstream.has(nodeId))
  }
}

function outputLabel(board: StoryboardDocument, kind: OutputKind, { shots }: StoryboardClip) {
  const first = board.shots.indexOf(shots[0]!) + 1
  const numbers = shots.length > 1 ? `${first}–${first + shots.length - 1}` : String(first)
  return translateUi(kind === 'image' ? msg`分镜 ${numbers} · 分镜图` : msg`分镜 ${numbers} · 视频`)
}

/** New nodes stand in columns beside the board: in each row a picture, and its video, whichever comes first. */
function nodeMaker({ graph, owner, board }: Draft, kind: OutputKind) {
  const { ratio, [`${kind}Model` as const]: model } = board.settings
  const type = outputNodeTypes[kind]
  const frame = imageFrameSize(knownMediaSize({ ratio }) ?? { width: 16, height: 9 })
  const size = { width: Math.max(460, Math.ceil(frame.width)), height: 420 }
  const across = size.width + 120
  const { slot } = boardOutputs(graph, owner.id, board)
  const pair = { ...size, width: across + size.width }
  const [mate, toMate] = kind === 'video' ? (['image', across] as const) : (['video', -across] as const)
  const besideMate = (key: string) => {
    const node = slot(key, mate)
    return node && !node.parentNode && { x: node.position.x + toMate, y: node.position.y }
  }
  /** Places of videos that are yet to come. */
  const kept = () =>
    kind === 'image'
      ? []
      : Object.keys(board.images)
          .filter(key => !slot(key, kind))
          .flatMap(key => besideMate(key) || [])
          .map(place => ({ ...place, ...size }))
  let place: ReturnType<typeof findPlacementsBeside> | undefined

  return ({ key }: StoryboardClip, label: string) => {
    const data: GraphNode['data'] = {
      label,
      handles: findNodeKind(type)!.ports,
      storyboardBinding: { owner: owner.id, kind, key },
      ratio,
      model,
      ...(kind === 'video' && { videoCount: 1 }),
    }
    place ??= findPlacementsBeside(graph, owner, kept())
    const wanted = besideMate(key)
    const position = place(kind === 'image' && !wanted ? pair : size, {
      shift: kind === 'video' ? across : 0,
      step: 2 * across,
      wanted,
    })
    return { id: crypto.randomUUID() as string, type, position, data }
  }
}
