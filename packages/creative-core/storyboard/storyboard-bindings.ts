import { isRecord, type JsonRecord } from '#contracts/json'
import type { OutputKind } from './storyboard-clips.ts'
import type { StoryboardDocument, StoryboardOutputBinding } from './storyboard-document.ts'

/** A generating node's half of the bond with a board, and the mark on connections that the board has made for it. */
export type StoryboardBinding = { owner: string; kind: OutputKind; key: string }

/** How the latest generation of a bound node stands. */
export type StoryboardAttempt = {
  id: string
  /** What the node showed when it began. */
  baseline?: string
  status: 'idle' | 'running' | 'pending' | 'succeeded' | 'failed'
  phase?: string
  error?: string
  /** What was ordered. */
  prompt?: string
  /**
   * What the numbers in that prompt stood for, as JSON: a file that is only remembered may be removed. Earlier versions
   * don't say it.
   */
  sent?: string
}

/** Where a model can't make a shot's very length, its node notes what it took instead. */
export type FittedDuration = { wanted: number; given: number }

/** What marks the connection that brings a video its first frame. */
export const KEYFRAME_RELATION = 'storyboard-keyframe'

export const outputKinds = ['image', 'video'] as const
export const outputNodeTypes = { image: 'remote-imageGenerationNode', video: 'remote-videoGenerationNode' }
export const outputMaps = { image: 'images', video: 'videos' } as const

type Bindable = { id: string; type?: string; data?: JsonRecord }

export const bindingOf = ({ data }: Pick<Bindable, 'data'>) =>
  isRecord(data?.storyboardBinding) ? (data.storyboardBinding as StoryboardBinding) : undefined

export function outputEntry(
  board: Partial<StoryboardDocument> | undefined,
  kind: OutputKind,
  key: string,
): StoryboardOutputBinding | undefined {
  const entries = board?.[outputMaps[kind]]
  return entries && Object.hasOwn(entries, key) ? entries[key] : undefined
}

/** A bond counts only while both halves agree. */
export function findStoryboardBoundNode<Node extends Bindable>(
  findNode: (id?: string) => Node | undefined,
  board: StoryboardDocument,
  binding: StoryboardBinding,
) {
  const node = findNode(outputEntry(board, binding.kind, binding.key)?.nodeId)
  return isBoundAs(node, binding) ? node : undefined
}

export function isBoundAs(node: Bindable | undefined, { owner, kind, key }: StoryboardBinding) {
  const binding = node?.type === outputNodeTypes[kind] ? bindingOf(node) : undefined
  return binding?.owner === owner && binding.kind === kind && binding.key === key
}

/** The prompt's field writes it anew when it is shown, with other spaces and its tags renumbered. That is no edit. */
export function isSyncedPrompt(prompt: unknown, synced = '') {
  const words = (text: string) =>
    text
      .replace(/\{\{ref [^}]*\}\}/g, '{{ref}}')
      .replace(/\s+/g, ' ')
      .trim()
  return words(String(prompt ?? '')) === words(synced)
}

/** A length that only gave way to the model is no edit. */
export function isSyncedDuration({ duration, fittedDuration }: JsonRecord, synced?: number) {
  const { wanted, given } = (fittedDuration ?? {}) as Partial<FittedDuration>
  return synced !== undefined && (duration === synced || (duration === given && wanted === synced))
}
