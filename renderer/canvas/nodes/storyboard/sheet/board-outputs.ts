import { msg } from '#contracts/i18n/message'
import { listOf, parseJson } from '#contracts/json'
import { matchStoryboardAssets, type MediaIndex } from '#creative-core/storyboard/storyboard-assets'
import {
  findStoryboardBoundNode,
  isSyncedPrompt,
  outputEntry,
  type StoryboardAttempt,
} from '#creative-core/storyboard/storyboard-bindings'
import type { OutputKind, StoryboardClip } from '#creative-core/storyboard/storyboard-clips'
import type { StoryboardDocument, StoryboardReference } from '#creative-core/storyboard/storyboard-document'
import { buildStoryboardPrompt } from '#creative-core/storyboard/storyboard-prompts'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { numberedMedia, outputMedia, type NumberedMedia } from '#renderer/canvas/core/ports/media-sources'
import { openJobOf } from '#renderer/canvas/node-kit/generation/job/open-job'
import { listText, translateUi } from '#renderer/i18n'

/** "waiting" is for the first frame, "pending" for the user to fetch a result. */
export type OutputState =
  'waiting' | 'missing' | 'idle' | 'running' | 'saving' | 'pending' | 'failed' | 'done'
/** `changed`: what is done shows the shot as it was before. */
export type OutputProgress = { state: OutputState; error?: string; changed?: true }

/** What the canvas says of a board: the nodes that are bound to it, and how far each is. */
export function boardOutputs(graph: CanvasGraph, owner: string, board: StoryboardDocument) {
  const slot = (key: string, kind: OutputKind) =>
    findStoryboardBoundNode(graph.findNode, board, { owner, kind, key })
  const made = (key: string, kind: OutputKind) => outputMedia(slot(key, kind), kind)
  /** By which way the clip's video is made. */
  const routeOf = (key: string) => outputEntry(board, 'video', key)?.route ?? board.settings.route
  const lacksFirstFrame = (key: string, kind: OutputKind) =>
    kind === 'video' && routeOf(key) === 'keyframe' && !made(key, 'image')

  /** For all shots: the board's own, and what is connected to it. */
  const references = (): StoryboardReference[] => [
    ...board.references,
    ...graph.edges.value
      .filter(({ target, targetHandle }) => target === owner && targetHandle === 'refs')
      .map(({ source, sourceHandle }) => ({
        nodeId: source,
        handle: sourceHandle ?? undefined,
        role: 'other' as const,
      })),
  ]

  function progress(key: string, kind: OutputKind): OutputProgress {
    const url = made(key, kind)?.url
    const node = slot(key, kind)
    const job = node && openJobOf(node)
    if (!url && !job && lacksFirstFrame(key, kind)) return { state: 'waiting' }
    if (!node) return { state: 'missing' }
    const { status, phase, error, baseline } = attemptOf(node)
    if (job && status !== 'pending') return { state: phase === 'saving' ? 'saving' : 'running', error }
    // a result that has come since, by whatever way, outdates the attempt
    const isOpen = status === 'failed' || status === 'pending' || status === 'running'
    if (isOpen && url === baseline) return { state: status, error }
    if (!url) return { state: 'idle' }
    return { state: 'done', ...(formerOrder(key, kind) && { changed: true }) }
  }

  /** What was sent for the result that the node shows, where it would send something else now. */
  function formerOrder(key: string, kind: OutputKind) {
    const node = slot(key, kind)
    if (!node || !made(key, kind)) return
    const { status, prompt, sent } = attemptOf(node)
    if (status !== 'succeeded' || prompt === undefined) return
    const present = numberedMedia(graph, node)
    // earlier versions kept only the words
    const references = sent ? (listOf(parseJson(sent)) as NumberedMedia[]) : present
    const known = new Set(references.map(({ media }) => media?.url))
    // one that has gone since changes nothing: who tidies up needn't make the film anew
    const isNew = ({ media }: NumberedMedia) => media !== undefined && !known.has(media.url)
    const isSame = isSyncedPrompt(node.data.prompt, prompt)
    return isSame && !present.some(isNew) ? undefined : { prompt, references }
  }

  function boundPrompt(key: string, kind: OutputKind) {
    const node = slot(key, kind)
    if (!node) return null
    const text = String(node.data.prompt ?? '')
    return {
      nodeId: node.id,
      text,
      edited: !isSyncedPrompt(text, outputEntry(board, kind, key)!.syncedPrompt),
    }
  }

  /** What keeps a clip from being generated, in the reader's language. */
  function problems({ key, shots }: StoryboardClip, kind: OutputKind, media: MediaIndex) {
    const prompt = boundPrompt(key, kind)?.text ?? buildStoryboardPrompt(shots, kind, board.settings)
    const missing = new Set(shots.flatMap(({ assets }) => matchStoryboardAssets(assets, media).missing))
    const isLacking = (reference: StoryboardReference) => {
      const source = media.find(reference)
      if (source && kind === 'image' && source.type !== 'IMAGE') return false
      return !source || !outputMedia(graph.findNode(source.nodeId), source.handle)
    }
    const lacks =
      missing.size > 0 || [...references(), ...shots.flatMap(shot => shot.references)].some(isLacking)
    return [
      !prompt.trim() && translateUi('请输入生成提示词'),
      lacksFirstFrame(key, kind) && translateUi('等待首帧'),
      lacks && missingAssetsText([...missing]),
    ].filter(text => text !== false)
  }

  return { slot, made, routeOf, references, progress, formerOrder, boundPrompt, problems }
}

const attemptOf = ({ data }: GraphNode) => (data.storyboardAttempt ?? {}) as Partial<StoryboardAttempt>

export const missingAssetsText = (names: readonly string[]) =>
  [translateUi('待补充素材'), listText(names)].filter(Boolean).join(' · ')

export const unusedAssetsText = (names: readonly string[]) =>
  names.length ? translateUi(msg`生成节点还没有用到：${listText(names)}。点“建节点”即可更新。`) : ''
